export interface Listeners<T extends unknown[] = []> {
  /** Returns the function that removes the listener. */
  add(listener: (...told: T) => void): () => void
  tell(...told: T): void
  readonly size: number
}

export function createListeners<T extends unknown[] = []>(): Listeners<T> {
  const listeners = new Set<(...told: T) => void>()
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
          // The others are still called.
          console.error('[lib] a listener failed:', error)
        }
      }
    },
    get size() {
      return listeners.size
    },
  }
}
