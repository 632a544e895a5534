import { wait } from './wait'

/** `scheduler.yield` resumes without the delay of a timer. Not all browsers have it. */
const { scheduler } = globalThis as { scheduler?: { yield?(): Promise<void> } }

/**
 * Await the returned function between the steps of long work on the main thread. It lets the browser handle input once
 * `longestStretch` milliseconds have passed.
 */
export function createYieldToMain(longestStretch = 25): () => Promise<void> {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < longestStretch) return
    await (scheduler?.yield?.() ?? wait())
    since = performance.now()
  }
}
