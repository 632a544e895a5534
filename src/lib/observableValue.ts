import { useSyncExternalStore } from 'react'
import { createListeners } from './listeners'

/** One piece of state that lives outside the components: commands and plug-ins write it, components follow it. */
export interface ObservableValue<T> {
  get(): T
  /** Tells the followers only when the value differs. */
  set(next: T): void
  /** Of an object, what is named. */
  change(fields: Partial<T>): void
  subscribe(listener: () => void): () => void
}

export function createObservableValue<T>(initial: T): ObservableValue<T> {
  let current = initial
  const listeners = createListeners()
  function set(next: T): void {
    if (Object.is(next, current)) return
    current = next
    listeners.tell()
  }
  return {
    get: () => current,
    set,
    change(fields) {
      set({ ...current, ...fields })
    },
    subscribe: listeners.add,
  }
}

/** Whatever can be asked and followed. */
export function useObservableValue<T>(value: Pick<ObservableValue<T>, 'get' | 'subscribe'>): T {
  return useSyncExternalStore(value.subscribe, value.get)
}
