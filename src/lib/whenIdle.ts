/**
 * Runs `work` when the browser is idle, at the latest after `longestWait` milliseconds. Browsers without
 * `requestIdleCallback` wait `otherwise` milliseconds. Returns the function that cancels it.
 */
export function whenIdle(work: () => void, longestWait: number, otherwise = longestWait): () => void {
  if (!window.requestIdleCallback) {
    const timer = setTimeout(work, otherwise)
    return () => clearTimeout(timer)
  }
  const request = window.requestIdleCallback(work, { timeout: longestWait })
  return () => window.cancelIdleCallback(request)
}
