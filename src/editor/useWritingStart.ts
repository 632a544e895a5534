import { type RefObject, useEffect, useEffectEvent } from 'react'
import { takeCapturedTyping } from '@/notes/newNoteTyping'

/** Places the caret in a new note when the editor is ready, and inserts the text typed until then. */
export function useWritingStart(
  startAt: 'title' | 'text' | undefined,
  isReady: boolean,
  title: RefObject<HTMLTextAreaElement | null>,
  writeText: (typed: string) => void,
): void {
  const start = useEffectEvent(() => {
    if (!startAt) return
    const typed = takeCapturedTyping()
    const field = title.current
    if (startAt === 'text' || !field) {
      writeText(typed)
      return
    }
    field.select()
    const end = typed.indexOf('\n')
    const name = end === -1 ? typed : typed.slice(0, end)
    if (name) {
      field.setRangeText(name, 0, field.value.length, 'end')
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }
    if (end !== -1) writeText(typed.slice(end + 1))
  })

  useEffect(() => {
    if (isReady) start()
  }, [isReady])
}
