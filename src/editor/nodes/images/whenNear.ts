/** How far outside the window a picture already counts as near: above, below, and inside the scrolled sheet. */
const margin = '900px 0px'
let observer: IntersectionObserver | null = null
const waiting = new Map<Element, () => void>()

/** Calls back once, when the element comes near the window. One observer serves all. */
export function whenNear(element: Element, callback: () => void): () => void {
  if (typeof IntersectionObserver === 'undefined') {
    callback()
    return () => {}
  }
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) if (isIntersecting) waiting.get(target)?.()
    },
    { rootMargin: margin, scrollMargin: margin },
  )
  waiting.set(element, callback)
  observer.observe(element)
  return () => {
    waiting.delete(element)
    observer?.unobserve(element)
  }
}

/** Somebody needs it now, wherever it is: once it has its place, and once more for what it loads there. */
export function treatAsNear(element: Element): void {
  for (let times = 0; times < 2; times += 1) waiting.get(element)?.()
}
