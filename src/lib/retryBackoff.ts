const firstDelay = 1000
const maxDelay = 60_000

export type RetryBackoff = ReturnType<typeof createRetryBackoff>

/** For what has to be read however long the line is bad: soon once more, and then more and more rarely. */
export function createRetryBackoff() {
  let timer: ReturnType<typeof setTimeout> | undefined
  let failures = 0
  return {
    /** It has failed. Answers how often by now. */
    tryLater(work: () => unknown): number {
      clearTimeout(timer)
      timer = setTimeout(work, Math.min(firstDelay * 2 ** failures, maxDelay))
      failures += 1
      return failures
    },
    /** It has succeeded, or nobody needs it any more. */
    end(): void {
      clearTimeout(timer)
      failures = 0
    },
  }
}
