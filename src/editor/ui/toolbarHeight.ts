import { createObservableValue } from '@/lib/observableValue'

/**
 * What takes the place of an editor's tools, such as the notice over a locked note, is as high as they were: the text
 * below stays where it is. No style of the whole page, for which the browser would go through every block of the text.
 */
export const toolbarHeight = createObservableValue<number | undefined>(undefined)

/** A `ref` for the row of tools. */
export function rememberToolbarHeight(toolbar: HTMLElement | null): (() => void) | undefined {
  if (!toolbar || typeof ResizeObserver === 'undefined') return undefined
  // It tells the first height, too.
  const observer = new ResizeObserver(() => {
    if (toolbar.offsetHeight > 0) toolbarHeight.set(toolbar.offsetHeight)
  })
  observer.observe(toolbar)
  return () => observer.disconnect()
}
