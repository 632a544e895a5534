/**
 * What takes the place of an editor's tools, such as the notice over a locked note, is as high as they were: the text
 * below stays where it is. A `ref` for the row of tools.
 */
export function rememberToolbarHeight(toolbar: HTMLElement | null) {
  if (!toolbar || typeof ResizeObserver === 'undefined') return undefined
  const measure = () => {
    if (toolbar.offsetHeight === 0) return
    document.documentElement.style.setProperty('--editor-toolbar-height', `${toolbar.offsetHeight}px`)
  }
  measure()
  const observer = new ResizeObserver(measure)
  observer.observe(toolbar)
  return () => observer.disconnect()
}
