import { useEffect } from 'react'
import { isInternalDrag } from '@/lib/isInternalDrag'

/**
 * Refuses drops that nothing on the page handles. The browser would open a dropped file instead of the application, and
 * write the id of a dragged tab or note into the text.
 */
export function usePreventStrayDrops(): void {
  useEffect(() => {
    const refuse = (event: DragEvent) => {
      const { defaultPrevented, dataTransfer } = event
      if (defaultPrevented || !dataTransfer) return
      if (!dataTransfer.types.includes('Files') && !isInternalDrag(dataTransfer)) return
      event.preventDefault()
      dataTransfer.dropEffect = 'none'
    }
    const abortController = new AbortController()
    // A drop right after `dragenter` may come without a `dragover`.
    for (const type of ['dragenter', 'dragover', 'drop'] as const) {
      window.addEventListener(type, refuse, { signal: abortController.signal })
    }
    return () => abortController.abort()
  }, [])
}
