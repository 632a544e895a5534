const drawingTimeout = 30_000
const readersMoves = ['wheel', 'touchstart', 'pointerdown', 'keydown']
let release = () => {}

/**
 * Scrolls to an element of a note's text, and keeps it there while diagrams and formulas above it are still being drawn.
 * That ends as soon as the reader does anything.
 */
export function showAtTop(element: Element, behavior?: ScrollBehavior): void {
  release()
  element.scrollIntoView({ behavior, block: 'start' })
  const text = element.closest('.note-text')
  if (!text || typeof ResizeObserver === 'undefined') return
  let height = text.clientHeight
  const observer = new ResizeObserver(() => {
    if (text.clientHeight === height) return
    height = text.clientHeight
    if (element.isConnected) element.scrollIntoView({ block: 'start' })
  })
  const stop = () => {
    observer.disconnect()
    clearTimeout(timer)
    for (const move of readersMoves) window.removeEventListener(move, stop, true)
  }
  const timer = setTimeout(stop, drawingTimeout)
  for (const move of readersMoves) window.addEventListener(move, stop, { capture: true, passive: true })
  observer.observe(text)
  release = stop
}
