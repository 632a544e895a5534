/*
 * Bundles what note commands need from the app into one object. Commands run after rendering,
 * often across awaits, so state and the tab preference are read through functions at the time of
 * use.
 */
import { useMemo } from 'react'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { useLatest } from '@/lib/useLatest'
import { type AppActions, type AppState, useAppActions, useAppSnapshot } from '@/shell/store'
import { type NoteLoader, useNoteLoader } from '../useNoteLoader'

export interface NoteContext {
  app: AppActions
  getState(): AppState
  loader: NoteLoader
  hasTabs(): boolean
}

/** Returns the same object on every render. */
export function useNoteContext(): NoteContext {
  const app = useAppActions()
  const getState = useAppSnapshot()
  const loader = useNoteLoader()
  const { prefs } = useUserPreferences()
  const enableNoteTabs = useLatest(prefs.enableNoteTabs)
  // The ref lets a changed preference take effect without a new object.
  return useMemo(() => ({ app, getState, loader, hasTabs: () => enableNoteTabs.current }), [app, getState, loader])
}
