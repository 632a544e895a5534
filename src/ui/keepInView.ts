const loadingTimeout = 30_000
const userActions = ['wheel', 'touchstart', 'pointerdown', 'keydown']

/**
 * Calls `scrollToTarget` whenever the height of the text changes, since images, diagrams and formulas load later.
 * Stops at the user's first action, after 30 seconds, or when the returned function is called.
 */
export function keepInView(text: Element, scrollToTarget: () => void): () => void {
  if (typeof ResizeObserver === 'undefined') return () => {}
  let height = text.clientHeight
  const observer = new ResizeObserver(() => {
    if (text.clientHeight === height) return
    height = text.clientHeight
    scrollToTarget()
  })
  const abortController = new AbortController()
  const stop = () => {
    observer.disconnect()
    clearTimeout(timer)
    abortController.abort()
  }
  const timer = setTimeout(stop, loadingTimeout)
  for (const action of userActions) {
    window.addEventListener(action, stop, { capture: true, passive: true, signal: abortController.signal })
  }
  observer.observe(text)
  return stop
}
