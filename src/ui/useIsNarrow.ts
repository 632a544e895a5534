import { type RefObject, useLayoutEffect, useState } from 'react'

/** Whether the element is narrower than `width` pixels, whatever the width of the window. */
export function useIsNarrow(element: RefObject<HTMLElement | null>, width: number): boolean {
  const [isNarrow, setNarrow] = useState(false)
  useLayoutEffect(() => {
    const measured = element.current
    if (!measured) return
    const measure = () => setNarrow(measured.clientWidth > 0 && measured.clientWidth < width)
    measure()
    if (typeof ResizeObserver === 'undefined') return
    const resizeObserver = new ResizeObserver(measure)
    resizeObserver.observe(measured)
    return () => resizeObserver.disconnect()
  }, [element, width])

  return isNarrow
}
