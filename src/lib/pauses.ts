/** For long work on the page's one thread: to be awaited between its steps, so that clicks get their answer. */
export function createPauses(longestStretch = 40): () => Promise<void> {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < longestStretch) return
    await new Promise((resolve) => setTimeout(resolve))
    since = performance.now()
  }
}
