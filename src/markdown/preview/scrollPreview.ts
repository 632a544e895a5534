import { showAtTop } from './showAtTop'

const renderTimeout = 2000
const highlightDuration = 2000
const pendingScrolls = new WeakMap<Element, () => void>()

/** Scrolls to a source position and calls `onFound` with its element. Returns `false` if the preview is empty. */
export function scrollPreviewToPosition(
  container: HTMLElement,
  position: number,
  onFound?: (element: Element) => void,
  behavior: ScrollBehavior = 'smooth',
): boolean {
  pendingScrolls.get(container)?.()
  const elements = () => [...container.querySelectorAll('[data-md-pos]:not([data-markdown-segment])')]
  // A list starts at the same position as its first item, which is the target.
  const findExact = () => elements().findLast((element) => positionOf(element) === position)
  function show(element: Element, behavior?: ScrollBehavior): void {
    showAtTop(element, behavior)
    onFound?.(element)
  }

  const exact = findExact()
  if (exact) {
    show(exact, behavior)
    return true
  }
  const segment = [...container.querySelectorAll<HTMLElement>('[data-markdown-segment]')].find(
    ({ dataset }) => Number(dataset.mdSegmentStart) <= position && position < Number(dataset.mdSegmentEnd),
  )
  if (!segment) {
    const sorted = elements().sort((a, b) => positionOf(a) - positionOf(b))
    const nearest = sorted.findLast((element) => positionOf(element) <= position) ?? sorted[0]
    if (nearest) show(nearest, behavior)
    return nearest !== undefined
  }
  segment.scrollIntoView({ block: 'start' })
  // The segment is rendered when it is near. Then the exact element is available.
  const observer = new MutationObserver(() => {
    const element = findExact()
    if (!element) return
    stop()
    show(element)
  })
  function stop(): void {
    observer.disconnect()
    clearTimeout(timer)
    pendingScrolls.delete(container)
  }
  const timer = setTimeout(stop, renderTimeout)
  observer.observe(segment, { childList: true, subtree: true })
  pendingScrolls.set(container, stop)
  return true
}

/** Returns the position of the last block that begins above `top`, a height in the window. 0 if there is none. */
export function findPositionAbove(container: HTMLElement, top: number): number {
  const blocks = [...container.querySelectorAll('[data-md-pos]')]
  const block = blocks.findLast((element) => element.getBoundingClientRect().top <= top)
  return block ? positionOf(block) : 0
}

const positionOf = (element: Element) => Number((element as HTMLElement).dataset.mdPos)

/** Highlights a block briefly, like in rich text. */
export function highlightPreviewBlock({ classList }: Element): void {
  classList.add('block-link-highlight')
  setTimeout(() => classList.remove('block-link-highlight'), highlightDuration)
}
