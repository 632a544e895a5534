/** Ignores calls while `work` is running, such as a second click. */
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
