/**
 * Runs `work` when the browser is idle, at the latest after `maxWait` milliseconds. Browsers without
 * `requestIdleCallback` wait `fallbackDelay` milliseconds. Returns the function that cancels it.
 */
export function whenIdle(work: () => void, maxWait: number, fallbackDelay = maxWait): () => void {
  if (!window.requestIdleCallback) {
    const timer = setTimeout(work, fallbackDelay)
    return () => clearTimeout(timer)
  }
  const request = window.requestIdleCallback(work, { timeout: maxWait })
  return () => window.cancelIdleCallback(request)
}
