/** Milliseconds until the next attempt, by the number of failures so far. The last one repeats. */
const retryDelays = [1000, 2000, 4000, 8000, 15_000, 30_000] as const

export const retryDelay = (failures: number): number => retryDelays[failures] ?? 30_000

/** Repeats what failed for as long as it takes: soon at first, then more and more rarely. */
export function createRetryBackoff() {
  let timer: ReturnType<typeof setTimeout> | undefined
  let failures = 0
  return {
    /** Returns the number of failures in a row. */
    tryLater(work: () => unknown): number {
      clearTimeout(timer)
      timer = setTimeout(work, retryDelay(failures))
      failures += 1
      return failures
    },
    /** Call after a success, or when nobody needs the work any more. */
    end(): void {
      clearTimeout(timer)
      failures = 0
    },
  }
}
