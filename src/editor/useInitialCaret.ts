import { type RefObject, useEffect, useEffectEvent } from 'react'
import { takeCapturedTyping, whenCaptureCanEnd } from '@/notes/newNoteTyping'
import { replayInput, splitFirstLine } from '@/ui/hiddenTextField'

/**
 * Places the caret in a new note when the editor is ready, and inserts what was typed and pasted until then.
 * `insertText` also focuses the editor.
 */
export function useInitialCaret(
  startAt: 'title' | 'text' | undefined,
  isReady: boolean,
  titleField: RefObject<HTMLTextAreaElement | null>,
  insertText: (typed: string) => void,
): void {
  const insert = (typed: string) => {
    insertText('')
    replayInput(typed, document.activeElement, insertText)
  }
  const placeCaret = useEffectEvent(() => {
    if (!startAt) return
    const typed = takeCapturedTyping()
    const field = titleField.current
    if (startAt === 'text' || !field) {
      insert(typed)
      return
    }
    field.select()
    const { line, rest } = splitFirstLine(typed)
    if (line) {
      field.setRangeText(line, 0, field.value.length, 'end')
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }
    if (rest !== null) insert(rest)
  })

  useEffect(() => (isReady ? whenCaptureCanEnd(placeCaret) : undefined), [isReady])
}
