import { createListeners } from '@/lib/listeners'
import { type AppAction, appReducer } from './reducer'
import { type AppState, createInitialAppState, storeLayout } from './state'

export interface AppStore {
  getState(): AppState
  dispatch(action: AppAction): void
  subscribe(listener: () => void): () => void
}

export function createAppStore(): AppStore {
  let state = createInitialAppState()
  const listeners = createListeners()
  return {
    getState: () => state,
    dispatch(action) {
      const next = appReducer(state, action)
      if (next === state) return
      storeLayout(state, next)
      state = next
      listeners.tell()
    },
    subscribe(listener) {
      return listeners.add(listener)
    },
  }
}
