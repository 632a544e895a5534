import { type RefObject, useEffect, useEffectEvent } from 'react'

/** Puts the caret where the writer of a new note goes on, once the editor is there. */
export function useWritingStart(
  startAt: 'title' | 'text' | undefined,
  isReady: boolean,
  title: RefObject<HTMLInputElement | null>,
  focusText: () => void,
): void {
  const start = useEffectEvent(() => {
    if (startAt === 'text') focusText()
    if (startAt === 'title') title.current?.select()
  })
  useEffect(() => {
    if (isReady) start()
  }, [isReady])
}
