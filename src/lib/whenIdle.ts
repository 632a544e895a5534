/**
 * Does something while nothing else is to be done, and after `longestWait` milliseconds all the same. Not every
 * browser can tell; there it comes after `otherwise`. Gives what calls it off.
 */
export function whenIdle(work: () => void, longestWait: number, otherwise = longestWait): () => void {
  if (!window.requestIdleCallback) {
    const timer = setTimeout(work, otherwise)
    return () => clearTimeout(timer)
  }
  const request = window.requestIdleCallback(work, { timeout: longestWait })
  return () => window.cancelIdleCallback(request)
}
