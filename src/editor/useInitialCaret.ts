import { type RefObject, useEffect, useEffectEvent } from 'react'
import { canTakeEarlyTyping, takeEarlyTyping } from '@/notes/newNote'
import { replayInput, splitFirstLine } from '@/ui/hiddenTextField'

/** Milliseconds. */
const checkDelay = 50

/** Places the caret in a new note when the editor is ready, and inserts what was typed until then. */
export function useInitialCaret(
  startAt: 'title' | 'text' | undefined,
  isReady: boolean,
  titleField: RefObject<HTMLTextAreaElement | null>,
  focusText: () => void,
): void {
  const placeCaret = useEffectEvent(() => {
    if (!startAt) return
    let typed: string | null = takeEarlyTyping()
    if (startAt === 'title' && titleField.current) {
      titleField.current.select()
      const { line, rest } = splitFirstLine(typed)
      if (line) insertText(line)
      typed = rest
    }
    if (typed === null) return
    focusText()
    replayInput(typed, document.activeElement, insertText)
  })

  useEffect(() => {
    if (!isReady) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const placeCaretSoon = () => {
      if (canTakeEarlyTyping()) placeCaret()
      else timer = setTimeout(placeCaretSoon, checkDelay)
    }
    placeCaretSoon()
    return () => clearTimeout(timer)
  }, [isReady])
}

/** Like typing, in any field or editor that has the focus. */
const insertText = (text: string) => void document.execCommand('insertText', false, text)
