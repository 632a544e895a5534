import { wait } from './wait'

/** `scheduler.yield` resumes without the delay of a timer. Not all browsers have it. */
const { scheduler } = globalThis as { scheduler?: { yield?(): Promise<void> } }

/** Await the result between steps of long work: it lets the browser handle input every `maxBlockingTime` ms. */
export function createYieldToMain(maxBlockingTime = 25): () => Promise<void> {
  let lastYield = performance.now()
  return async () => {
    if (performance.now() - lastYield < maxBlockingTime) return
    await (scheduler?.yield?.() ?? wait())
    lastYield = performance.now()
  }
}
