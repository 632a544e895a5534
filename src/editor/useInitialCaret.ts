import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { canTakeEarlyTyping, hasEarlyTyping, takeEarlyTyping } from '@/notes/newNote'
import { replayInput, splitFirstLine } from '@/ui/hiddenTextField'

/** Milliseconds. */
const checkDelay = 50

/**
 * Places the caret in a new note, and inserts what was typed until then. If that is nothing, the title has the focus as
 * soon as it is drawn, before the editor of the text is there.
 */
export function useInitialCaret(
  startAt: 'title' | 'text' | undefined,
  isEditable: boolean,
  isTextReady: boolean,
  titleField: RefObject<HTMLTextAreaElement | null>,
  focusText: () => void,
): void {
  const isPlaced = useRef(startAt === undefined)
  const placeCaret = useEffectEvent(() => {
    isPlaced.current = true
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

  useLayoutEffect(() => {
    const isReady = isTextReady || (startAt === 'title' && !hasEarlyTyping())
    if (!isEditable || !isReady || isPlaced.current) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const placeCaretSoon = () => {
      if (canTakeEarlyTyping()) placeCaret()
      else timer = setTimeout(placeCaretSoon, checkDelay)
    }
    placeCaretSoon()
    return () => clearTimeout(timer)
  }, [startAt, isEditable, isTextReady])
}

/** Like typing, in any field or editor that has the focus. */
const insertText = (text: string) => void document.execCommand('insertText', false, text)
