/** Gives a piece of work its turn. */
export type RunInTimeSlice = <T>(piece: () => T) => Promise<T>

export interface IncrementalReader<T> {
  (text: string): T
  /** Beforehand. Gives what forgets it again. */
  ahead(text: string, inTurn: RunInTimeSlice): Promise<() => void>
}

/**
 * What is read out of texts within a transaction, while everybody waits. `read` pauses after each stretch of a long one: so
 * it can be read ahead, in turns with others. Whoever asks for it until it is forgotten has it at once.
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

  async function ahead(text: string, inTurn: RunInTimeSlice): Promise<() => void> {
    const steps = read(text)
    for (;;) {
      const step = await inTurn(() => steps.next())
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
