/** Impatient people press twice: while the work is under way, another call does nothing. */
export function oneAtATime(work: () => Promise<void>): () => Promise<void> {
  let isCurrent = true
  return async () => {
    if (!isCurrent) return
    isCurrent = false
    try {
      await work()
    } finally {
      isCurrent = true
    }
  }
}
