import { wait } from './wait'

/** `scheduler.yield` resumes without the delay of a timer. Not all browsers have it. */
const { scheduler } = globalThis as { scheduler?: { yield?(): Promise<void> } }

/**
 * Await the returned function between the steps of long work on the main thread. It lets the browser handle input once
 * `maxBlockingTime` milliseconds have passed.
 */
export function createYieldToMain(maxBlockingTime = 25): () => Promise<void> {
  let lastYield = performance.now()
  return async () => {
    if (performance.now() - lastYield < maxBlockingTime) return
    await (scheduler?.yield?.() ?? wait())
    lastYield = performance.now()
  }
}
