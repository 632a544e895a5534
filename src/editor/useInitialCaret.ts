import { type RefObject, useEffect, useEffectEvent } from 'react'
import { takeCapturedTyping } from '@/notes/newNoteTyping'

/** Places the caret in a new note when the editor is ready, and inserts the text typed until then. */
export function useInitialCaret(
  startAt: 'title' | 'text' | undefined,
  isReady: boolean,
  titleField: RefObject<HTMLTextAreaElement | null>,
  insertText: (typed: string) => void,
): void {
  const placeCaret = useEffectEvent(() => {
    if (!startAt) return
    const typed = takeCapturedTyping()
    const field = titleField.current
    if (startAt === 'text' || !field) {
      insertText(typed)
      return
    }
    field.select()
    const lineEnd = typed.indexOf('\n')
    const titleText = lineEnd === -1 ? typed : typed.slice(0, lineEnd)
    if (titleText) {
      field.setRangeText(titleText, 0, field.value.length, 'end')
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }
    if (lineEnd !== -1) insertText(typed.slice(lineEnd + 1))
  })

  useEffect(() => {
    if (isReady) placeCaret()
  }, [isReady])
}
