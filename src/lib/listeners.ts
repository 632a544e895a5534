/**
 * Keeps a set of callbacks and calls them in the order they were added, even if one throws.
 */
export interface Listeners<T extends unknown[] = []> {
  /** Returns the function that removes the listener. */
  add(listener: (...args: T) => void): () => void
  notify(...args: T): void
  readonly size: number
}

export function createListeners<T extends unknown[] = []>(): Listeners<T> {
  // A function added twice is held once, and either returned remover takes it out.
  const listeners = new Set<(...args: T) => void>()
  return {
    add(listener) {
      listeners.add(listener)
      return () => {
        listeners.delete(listener)
      }
    },
    notify(...args) {
      // The copy fixes who is called: listeners added meanwhile wait for the next round.
      for (const listener of [...listeners]) {
        try {
          listener(...args)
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
