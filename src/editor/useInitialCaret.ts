import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'

/**
 * Places the caret in a new note. The title has the focus as soon as it is drawn, before the editor of the text is there
 * (`isTextReady`).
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
    if (startAt === 'title' && titleField.current) titleField.current.select()
    else focusText()
  })

  useLayoutEffect(() => {
    if (isEditable && !isPlaced.current && (isTextReady || startAt === 'title')) placeCaret()
  }, [startAt, isEditable, isTextReady])
}
