/** Images within this distance above and below the visible area are loaded. */
const margin = '900px 0px'
let observer: IntersectionObserver | null = null
const waiting = new Map<Element, () => void>()

/** Calls back once when the element comes near the viewport. All elements share one observer. */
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

/** Runs the callback now, and another one that it may register for the same element. */
export function treatAsNear(element: Element): void {
  for (let times = 0; times < 2; times += 1) waiting.get(element)?.()
}
