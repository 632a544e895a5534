/** Runs `work` when idle, after `maxWait` milliseconds at the latest. Returns a function that cancels it. */
export function whenIdle(work: () => void, maxWait: number, fallbackDelay = maxWait): () => void {
  if (!window.requestIdleCallback) {
    const timer = setTimeout(work, fallbackDelay)
    return () => clearTimeout(timer)
  }
  const request = window.requestIdleCallback(work, { timeout: maxWait })
  return () => window.cancelIdleCallback(request)
}
