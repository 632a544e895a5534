import { wait } from './wait'

/** Newer browsers go on right after the click; others make one wait a few milliseconds. */
const { scheduler } = globalThis as { scheduler?: { yield?(): Promise<void> } }

/** For long work on the page's one thread: to be awaited between its steps, so that clicks get their answer. */
export function createYieldToMain(longestStretch = 25): () => Promise<void> {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < longestStretch) return
    await (scheduler?.yield?.() ?? wait())
    since = performance.now()
  }
}
