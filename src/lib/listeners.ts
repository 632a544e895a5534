/** Who wants to hear of something, and whoever tells them. */
export interface Listeners<Told extends unknown[] = []> {
  /** Listens until the answer is called. */
  add(listener: (...told: Told) => void): () => void
  tell(...told: Told): void
  readonly size: number
}

export function createListeners<Told extends unknown[] = []>(): Listeners<Told> {
  const listeners = new Set<(...told: Told) => void>()
  return {
    add(listener) {
      listeners.add(listener)
      return () => {
        listeners.delete(listener)
      }
    },
    tell(...told) {
      for (const listener of [...listeners]) {
        try {
          listener(...told)
        } catch (error) {
          // The others still hear of it.
          console.error('[lib] a listener failed:', error)
        }
      }
    },
    get size() {
      return listeners.size
    },
  }
}
