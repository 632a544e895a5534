const drawingTimeout = 30_000
const readersMoves = ['wheel', 'touchstart', 'pointerdown', 'keydown']

/**
 * Shows a place of a text again whenever the text gets another height: pictures, diagrams and formulas above the place
 * arrive after it was shown. That ends as soon as the reader does anything, or with the function returned.
 */
export function keepInView(text: Element, show: () => void): () => void {
  if (typeof ResizeObserver === 'undefined') return () => {}
  let height = text.clientHeight
  const observer = new ResizeObserver(() => {
    if (text.clientHeight === height) return
    height = text.clientHeight
    show()
  })
  const listening = new AbortController()
  const stop = () => {
    observer.disconnect()
    clearTimeout(timer)
    listening.abort()
  }
  const timer = setTimeout(stop, drawingTimeout)
  for (const move of readersMoves) {
    window.addEventListener(move, stop, { capture: true, passive: true, signal: listening.signal })
  }
  observer.observe(text)
  return stop
}
