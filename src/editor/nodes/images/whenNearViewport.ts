/** Images within this distance above and below the visible area are loaded. */
const margin = '900px 0px'
let observer: IntersectionObserver | null = null
const callbacks = new Map<Element, () => void>()

/** Calls back once when the element comes near the viewport. All elements share one observer. */
export function whenNearViewport(element: Element, callback: () => void): () => void {
  if (typeof IntersectionObserver === 'undefined') {
    callback()
    return () => {}
  }
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) if (isIntersecting) callbacks.get(target)?.()
    },
    { rootMargin: margin, scrollMargin: margin },
  )
  callbacks.set(element, callback)
  observer.observe(element)
  return () => {
    callbacks.delete(element)
    observer?.unobserve(element)
  }
}

/** Runs the callback now, and another one that it may register for the same element. */
export function runNearCallbacks(element: Element): void {
  for (let times = 0; times < 2; times += 1) callbacks.get(element)?.()
}
