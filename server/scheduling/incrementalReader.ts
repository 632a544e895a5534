/** Runs a piece of work when the scheduler lets this client continue. */
export type RunInTimeSlice = <T>(piece: () => T) => Promise<T>

export interface IncrementalReader<T> {
  (text: string): T
  /** Reads the text ahead of time. Resolves with the function that drops the result. */
  ahead(text: string, runTask: RunInTimeSlice): Promise<() => void>
}

/**
 * Transactions block all other requests, so long texts must not be parsed within them. `read` is a generator that
 * pauses between parts: call `ahead` before the transaction, and the call within it returns the finished result.
 */
export function createIncrementalReader<T>(read: (text: string) => Generator<undefined, T>): IncrementalReader<T> {
  const known = new Map<string, { result: T }>()

  function readNow(text: string): T {
    const before = known.get(text)
    if (before) return before.result
    const steps = read(text)
    for (;;) {
      const step = steps.next()
      if (step.done) return step.value
    }
  }

  async function ahead(text: string, runTask: RunInTimeSlice): Promise<() => void> {
    const steps = read(text)
    for (;;) {
      const step = await runTask(() => steps.next())
      if (!step.done) continue
      const own = { result: step.value }
      known.set(text, own)
      return () => {
        if (known.get(text) === own) known.delete(text)
      }
    }
  }

  return Object.assign(readNow, { ahead })
}
