/*
 * Holds one value in a closure and notifies listeners when `Object.is` tells the next one apart.
 * The hook hands `subscribe` and `get` to React, which renders the component again after a change.
 */
import { useSyncExternalStore } from 'react'
import { createListeners } from './listeners'

/** State outside of components. Components read it with `useObservableValue`. */
export interface ObservableValue<T> {
  get(): T
  /** Notifies subscribers if the value has changed. */
  set(next: T): void
  change(fields: Partial<T>): void
  subscribe(listener: () => void): () => void
}

export function createObservableValue<T>(initial: T): ObservableValue<T> {
  let current = initial
  const listeners = createListeners()
  function set(next: T): void {
    if (Object.is(next, current)) return
    current = next
    listeners.notify()
  }
  return {
    get: () => current,
    set,
    // The spread makes a new object, so subscribers are notified even if the fields are equal.
    change(fields) {
      set({ ...current, ...fields })
    },
    subscribe: listeners.add,
  }
}

export function useObservableValue<T>(value: Pick<ObservableValue<T>, 'get' | 'subscribe'>): T {
  return useSyncExternalStore(value.subscribe, value.get)
}
