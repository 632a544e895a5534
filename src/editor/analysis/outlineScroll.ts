/*
 * Computes the offset that puts a target just below the visible top edge, and records the extra
 * space this needs in a CSS property on the container. Later scrolls can raise that value but not
 * lower it, until it's cleared.
 */
import { clamp } from '@/lib/clamp'

interface OutlineScroll {
  container: HTMLElement
  target: Element
  /** A bar that covers the container's upper edge. */
  topOverlay?: Element | null
  gap?: number
  behavior?: ScrollBehavior
}

const reserveProperty = '--outline-scroll-reserve'

/** Scrolls a heading to the top, with added space below the text for the last ones. Returns the requested offset. */
export function scrollToOutlineTarget({
  container,
  target,
  topOverlay = null,
  gap = 24,
  behavior = 'smooth',
}: OutlineScroll): number {
  const rect = container.getBoundingClientRect()
  const covered = topOverlay ? coveredHeight(rect, topOverlay.getBoundingClientRect()) : 0
  const desired = container.scrollTop + target.getBoundingClientRect().top - rect.top - covered - Math.max(0, gap)
  const reserve = Math.max(0, Number.parseFloat(container.style.getPropertyValue(reserveProperty)) || 0)
  // How far the text scrolls without the reserve: a height of 1000 with a reserve of 400 and a
  // visible height of 500 gives 100.
  const maxScrollTop = Math.max(0, Math.max(0, container.scrollHeight - reserve) - container.clientHeight)
  const neededReserve = Math.ceil(desired - maxScrollTop)
  if (neededReserve > reserve) container.style.setProperty(reserveProperty, `${neededReserve}px`)
  // Reads `scrollHeight` again, since a reserve set just above may have raised it.
  const top = clamp(desired, 0, container.scrollHeight - container.clientHeight)
  container.scrollTo({ top, behavior })
  return top
}

function coveredHeight(container: DOMRect, overlay: DOMRect): number {
  if (overlay.top > container.top + 1 || overlay.bottom <= container.top) return 0
  return Math.max(0, Math.min(overlay.bottom, container.bottom) - container.top)
}

export function clearOutlineScrollReserve(element: HTMLElement | null | undefined): void {
  element?.style.removeProperty(reserveProperty)
}
