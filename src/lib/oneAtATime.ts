/** Impatient people press twice: while the work is under way, another call does nothing. */
export function oneAtATime(work: () => Promise<void>): () => Promise<void> {
  let isFree = true
  return async () => {
    if (!isFree) return
    isFree = false
    try {
      await work()
    } finally {
      isFree = true
    }
  }
}
