import { createContext, type ReactNode, useContext, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { on } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { NamedSection } from '@/ui/NamedSection'
import { type AppActions, createAppActions } from './actions'
import { type AppStore, createAppStore } from './appStore'
import type { AppAction } from './reducer'
import type { AppState } from './state'

const reloadDelay = 250
const AppContext = createContext<{ store: AppStore; actions: AppActions } | null>(null)

/** Provides the state that several screens share, from signing in to signing out. */
export function AppProvider({ children }: { children: ReactNode }) {
  const [value] = useState(() => {
    const store = createAppStore()
    return { store, actions: createAppActions(store) }
  })

  useEffect(() => reloadNotebooksWhenInvalidated(value.actions), [value])
  return (
    <AppContext value={value}>
      <NamedSection id="AppProvider">{children}</NamedSection>
    </AppContext>
  )
}

/** Returns the whole state and renders on every change. Prefer `useAppValue`. */
export function useApp(): { state: AppState; dispatch(action: AppAction): void } {
  const { store } = useAppContext()
  const state = useSyncExternalStore(store.subscribe, store.getState)
  return { state, dispatch: store.dispatch }
}

/** The component renders again only if the result changes. New objects and arrays are compared by their members. */
export function useAppValue<T>(select: (state: AppState) => T): T {
  const { store } = useAppContext()
  const lastValue = useRef<T | undefined>(undefined)
  const read = (): T => {
    const next = select(store.getState())
    if (lastValue.current !== undefined && isShallowEqual(lastValue.current, next)) return lastValue.current
    lastValue.current = next
    return next
  }

  return useSyncExternalStore(store.subscribe, read)
}

/** Returns the same object on every render. */
export function useAppActions(): AppActions {
  return useAppContext().actions
}

/** Returns a function that reads the current state, for event handlers. Never renders again. */
export function useAppSnapshot(): () => AppState {
  return useAppContext().store.getState
}

function useAppContext() {
  const context = useContext(AppContext)
  if (!context) throw new Error('useApp must be used within AppProvider')
  return context
}

function isShallowEqual<T>(a: T, b: T): boolean {
  if (Object.is(a, b)) return true
  // Compared by index: the note list can have tens of thousands of entries.
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((member, index) => Object.is(member, b[index]))
  }
  if (!isPlainObject(a) || !isPlainObject(b)) return false
  const keys = Object.keys(a)
  return keys.length === Object.keys(b).length && keys.every((key) => Object.is(a[key], b[key]))
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
}

function reloadNotebooksWhenInvalidated({ refreshNotebooks, refreshNotes }: AppActions): () => void {
  const startRequest = trackLatestRequest()
  let timer: ReturnType<typeof setTimeout> | undefined
  function invalidate(): void {
    const isLatest = startRequest()
    clearTimeout(timer)
    timer = setTimeout(async () => {
      if ((await refreshNotebooks()) && isLatest()) refreshNotes()
    }, reloadDelay)
  }
  const stop = on('sorna:notebooks-invalidated', invalidate)
  return () => {
    startRequest()
    clearTimeout(timer)
    stop()
  }
}
