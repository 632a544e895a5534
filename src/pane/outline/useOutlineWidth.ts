/*
 * Keeps the outline width in state and storage while the user drags its edge. Listeners sit on the
 * window, so the drag continues when the pointer leaves the narrow handle.
 */
import { type PointerEvent, useCallback, useEffect, useRef, useState } from 'react'
import { defaultOutlineWidth, readOutlineWidth, writeOutlineWidth } from './outlineWidth'

export function useOutlineWidth() {
  const [width, setWidth] = useState(readOutlineWidth)
  const endDrag = useRef<(() => void) | null>(null)
  // Unmounting during a drag must also remove the listeners and reset the cursor of the page.
  useEffect(() => () => endDrag.current?.(), [])

  const startResize = useCallback(
    (event: PointerEvent) => {
      if (event.button !== 0) return
      event.preventDefault()
      endDrag.current?.()
      const startX = event.clientX
      const dragging = new AbortController()
      const { style } = document.body
      // The outline lies on the right, so moving left widens it: from 224, a move from x 1000 to
      // 960 gives 264. `width` stays the value at the start of the drag, which fits the total
      // distance from `startX`.
      const move = ({ clientX }: globalThis.PointerEvent) => setWidth(writeOutlineWidth(width - (clientX - startX)))
      const end = () => {
        dragging.abort()
        endDrag.current = null
        style.cursor = ''
        style.userSelect = ''
      }
      endDrag.current = end
      style.cursor = 'col-resize'
      style.userSelect = 'none'
      window.addEventListener('pointermove', move, dragging)
      window.addEventListener('pointerup', end, dragging)
      window.addEventListener('pointercancel', end, dragging)
    },
    [width],
  )

  const resetWidth = useCallback(() => setWidth(writeOutlineWidth(defaultOutlineWidth)), [])
  return { width, startResize, resetWidth }
}
