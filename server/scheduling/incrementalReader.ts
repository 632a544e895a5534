/** Runs a piece of work when the scheduler lets this client continue. */
export type RunTask = <T>(piece: () => T) => Promise<T>

export interface IncrementalReader<T> {
  (text: string): T
  /** Reads the text ahead of time. Resolves with the function that drops the result. */
  readAhead(text: string, runTask: RunTask): Promise<() => void>
}

/** Long texts must not be parsed in transactions. After `readAhead`, a call within one returns the finished result. */
export function createIncrementalReader<T>(read: (text: string) => Generator<undefined, T>): IncrementalReader<T> {
  const finishedReads = new Map<string, { result: T }>()

  function readNow(text: string): T {
    const cached = finishedReads.get(text)
    if (cached) return cached.result
    const steps = read(text)
    for (;;) {
      const step = steps.next()
      if (step.done) return step.value
    }
  }

  async function readAhead(text: string, runTask: RunTask): Promise<() => void> {
    const steps = read(text)
    for (;;) {
      const step = await runTask(() => steps.next())
      if (!step.done) continue
      const entry = { result: step.value }
      finishedReads.set(text, entry)
      return () => {
        if (finishedReads.get(text) === entry) finishedReads.delete(text)
      }
    }
  }

  return Object.assign(readNow, { readAhead })
}
