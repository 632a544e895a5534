/* Brings the heading at a position of the source to the top of a preview. */

const headingTimeout = 2000
const pending = new WeakMap<Element, () => void>()

/** false: the preview has no heading to go to. */
export function scrollPreviewToPosition(container: HTMLElement, position: number): boolean {
  pending.get(container)?.()
  const headings = () => [...container.querySelectorAll(':is(h1,h2,h3,h4,h5,h6)[data-md-pos]')]
  const findExact = () => headings().find((heading) => positionOf(heading) === position)
  const exact = findExact()
  if (exact) {
    exact.scrollIntoView({ behavior: 'smooth', block: 'start' })
    return true
  }
  const segment = [...container.querySelectorAll<HTMLElement>('[data-markdown-segment]')].find(
    ({ dataset }) => Number(dataset.mdSegmentStart) <= position && position < Number(dataset.mdSegmentEnd),
  )
  if (!segment) {
    const sorted = headings().sort((a, b) => positionOf(a) - positionOf(b))
    const nearest = sorted.findLast((heading) => positionOf(heading) <= position) ?? sorted[0]
    nearest?.scrollIntoView({ behavior: 'smooth', block: 'start' })
    return nearest !== undefined
  }
  segment.scrollIntoView({ block: 'start' })
  // The segment is drawn once it is near: the heading follows then.
  const observer = new MutationObserver(() => {
    const heading = findExact()
    if (!heading) return
    stop()
    heading.scrollIntoView({ block: 'start' })
  })
  function stop(): void {
    observer.disconnect()
    clearTimeout(timer)
    pending.delete(container)
  }
  const timer = setTimeout(stop, headingTimeout)
  observer.observe(segment, { childList: true, subtree: true })
  pending.set(container, stop)
  return true
}

const positionOf = (element: Element) => Number((element as HTMLElement).dataset.mdPos)
