import { createContext, type ReactNode, useContext, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { NamedSection } from '@/ui/NamedSection'
import { type AppActions, createAppActions } from './actions'
import { type AppStore, createAppStore } from './appStore'
import type { AppAction } from './reducer'
import type { AppState } from './state'

const reloadDelay = 250
const AppContext = createContext<{ store: AppStore; actions: AppActions } | null>(null)

/** Holds the state that several screens share, from sign-in to sign-out. */
export function AppProvider({ children }: { children: ReactNode }) {
  const [value] = useState(() => {
    const store = createAppStore()
    return { store, actions: createAppActions(store) }
  })

  useEffect(() => reloadInvalidatedNotebooks(value.actions), [value])
  return (
    <AppContext value={value}>
      <NamedSection id="AppProvider">{children}</NamedSection>
    </AppContext>
  )
}

/** The whole state; the component is drawn again on every change of any field. Prefer `useAppValue`. */
export function useApp(): { state: AppState; dispatch(action: AppAction): void } {
  const { store } = useAppContext()
  const state = useSyncExternalStore(store.subscribe, store.getState)
  return { state, dispatch: store.dispatch }
}

/**
 * What `select` picks from the state. The component is drawn again only when that changes: for a record or a list put
 * together by `select`, when one of its members does.
 */
export function useAppValue<T>(select: (state: AppState) => T): T {
  const { store } = useAppContext()
  const last = useRef<T | undefined>(undefined)
  const read = (): T => {
    const next = select(store.getState())
    if (last.current !== undefined && isSame(last.current, next)) return last.current
    last.current = next
    return next
  }

  return useSyncExternalStore(store.subscribe, read)
}

/** The same object for the provider's whole life. */
export function useAppActions(): AppActions {
  return useAppContext().actions
}

/** Reads the state at the moment of an event, without drawing anything. */
export function useAppSnapshot(): () => AppState {
  return useAppContext().store.getState
}

function useAppContext() {
  const context = useContext(AppContext)
  if (!context) throw new Error('useApp must be used within AppProvider')
  return context
}

function isSame<T>(a: T, b: T): boolean {
  if (Object.is(a, b)) return true
  // The list of notes may hold tens of thousands, and is compared after every save of anybody.
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((member, index) => Object.is(member, b[index]))
  }
  if (!isPlain(a) || !isPlain(b)) return false
  const keys = Object.keys(a)
  return keys.length === Object.keys(b).length && keys.every((key) => Object.is(a[key], b[key]))
}

function isPlain(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
}

function reloadInvalidatedNotebooks({ refreshNotebooks, refreshNotes }: AppActions): () => void {
  const ask = latest()
  let timer: ReturnType<typeof setTimeout> | undefined
  function invalidate(): void {
    const isLatest = ask()
    clearTimeout(timer)
    timer = setTimeout(async () => {
      if ((await refreshNotebooks()) && isLatest()) refreshNotes()
    }, reloadDelay)
  }
  const stop = on('sorna:notebooks-invalidated', invalidate)
  return () => {
    ask()
    clearTimeout(timer)
    stop()
  }
}
