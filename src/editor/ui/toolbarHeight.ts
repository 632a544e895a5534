import { createObservableValue } from '@/lib/observableValue'

/**
 * Last height of the toolbar in pixels. A notice shown instead of it, such as that of a locked note, uses the same
 * height, so that the text doesn't shift. Not a CSS variable of the page: changing one recalculates the styles of all
 * blocks.
 */
export const toolbarHeight = createObservableValue<number | undefined>(undefined)

/** Use as `ref` of the toolbar. */
export function trackToolbarHeight(toolbar: HTMLElement | null): (() => void) | undefined {
  if (!toolbar || typeof ResizeObserver === 'undefined') return undefined
  // The observer also reports the initial height.
  const observer = new ResizeObserver(() => {
    if (toolbar.offsetHeight > 0) toolbarHeight.set(toolbar.offsetHeight)
  })
  observer.observe(toolbar)
  return () => observer.disconnect()
}
