/*
 * Holds the shared state: passes each action through the reducer, then saves the layout and sets
 * the new state.
 */
import { createObservableValue } from '@/lib/observableValue'
import { type AppAction, appReducer } from './reducer'
import { type AppState, createInitialAppState, saveLayout } from './state'

export interface AppStore {
  getState(): AppState
  dispatch(action: AppAction): void
  subscribe(listener: () => void): () => void
}

export function createAppStore(): AppStore {
  const state = createObservableValue(createInitialAppState())
  return {
    getState: state.get,
    dispatch(action) {
      const before = state.get()
      const next = appReducer(before, action)
      // The reducer returns the same object for ignored actions, so nothing is saved or set.
      if (next === before) return
      saveLayout(before, next)
      state.set(next)
    },
    subscribe: state.subscribe,
  }
}
