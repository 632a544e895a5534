/*
 * Provides the user's preferences to the component tree and applies those that act outside of it:
 * folder auto-lock, the compact density class and the legacy copies. A single store holds the
 * values, and React subscribes to it, so a change from any source renders the provider again and
 * reruns only the effects whose settings differ. A separate sync function feeds the store from
 * account, window and editor events until the provider unmounts.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { realtimeClient } from '@/api/realtime'
import type { UserPreferences } from '@/api/records'
import { on } from '@/lib/events'
import { startFolderAutoLock } from './folderAutoLock'
import { DEFAULT_USER_PREFERENCES, mirrorLegacyPreferences, sanitizePreferencePatch } from './preferences'
import { createPreferencesStore, type PreferencesStore } from './preferencesStore'

export interface UserPreferencesAccess {
  prefs: UserPreferences
  setPref<T extends keyof UserPreferences>(key: T, value: UserPreferences[T]): void
}

/** Editors and lists change these settings by event. */
const preferencesByEvent = {
  'sorna:editor-mode-change': 'defaultEditorMode',
  'sorna:codeblock-theme-change': 'codeBlockTheme',
  'sorna:note-list-title-only-change': 'noteListTitleOnly',
} as const

/**
 * Without a provider, `setPref` does nothing, so components can call it without checking where
 * they are rendered.
 */
const defaultAccess: UserPreferencesAccess = { prefs: DEFAULT_USER_PREFERENCES, setPref() {} }
const PreferencesContext = createContext(defaultAccess)

/** Returns the defaults outside of a provider, as on shared pages. */
export const useUserPreferences = () => useContext(PreferencesContext)

export function UserPreferencesProvider({ children }: { children: ReactNode }) {
  // The function is passed uncalled, so React creates the store on the first render and keeps it
  // for the provider's lifetime.
  const [store] = useState(createPreferencesStore)
  const prefs = useSyncExternalStore(store.subscribe, store.getPrefs)
  // The context value keeps its identity until `prefs` changes, so a render of the parent alone
  // does not update the consumers.
  const value = useMemo(() => ({ prefs, setPref: store.setPref }), [prefs, store])

  useEffect(() => syncWithAccount(store), [store])

  const { folderAutoLockMinutes, folderLockOnBackground, readingDensity } = prefs
  useEffect(
    () => startFolderAutoLock({ idleMinutes: folderAutoLockMinutes, lockOnBackground: folderLockOnBackground }),
    [folderAutoLockMinutes, folderLockOnBackground],
  )

  useEffect(() => {
    document.body.classList.toggle('density-compact', readingDensity === 'compact')
  }, [readingDensity])

  const { defaultEditorMode, codeBlockTheme, noteListTitleOnly } = prefs
  // Only these three settings carry the user's values here. The rest are defaults, so a change to
  // `readingDensity`, for example, does not run this effect.
  useEffect(
    () =>
      mirrorLegacyPreferences({ ...DEFAULT_USER_PREFERENCES, defaultEditorMode, codeBlockTheme, noteListTitleOnly }),
    [defaultEditorMode, codeBlockTheme, noteListTitleOnly],
  )
  return <PreferencesContext value={value}>{children}</PreferencesContext>
}

function syncWithAccount(store: PreferencesStore): () => void {
  const controller = new AbortController()
  const { signal } = controller
  const refresh = () => void store.refresh()
  on('sorna:token-changed', refresh, signal)
  window.addEventListener('focus', refresh, { signal })
  window.addEventListener('storage', (event) => store.reloadStored(event.key), { signal })
  for (const event of Object.keys(preferencesByEvent) as (keyof typeof preferencesByEvent)[]) {
    const key = preferencesByEvent[event]
    function storeValue(detail: unknown): void {
      const value = sanitizePreferencePatch({ [key]: detail })[key]
      // Accepts an event only if the sanitizer returns its value unchanged. A value that it drops
      // or corrects is ignored, not stored in corrected form.
      if (value === detail && value !== undefined) store.setPref(key, value)
    }
    on(event, storeValue, signal)
  }
  refresh()
  const stop = realtimeClient.on('open', store.sendPending)
  // The realtime listener has its own stop function. The abort removes all the listeners that were
  // registered with the signal.
  return () => {
    stop()
    controller.abort()
  }
}
