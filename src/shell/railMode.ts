/*
 * Keeps the display mode of the rail in local storage and shares it among the components that use
 * the hook. Setting a mode stores it and announces an event; subscribers then read the mode again.
 * If the write fails, the mode stays in a module variable, which takes precedence over storage
 * until a later write succeeds.
 */
import { useCallback, useSyncExternalStore } from 'react'
import { announce, on } from '@/lib/events'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

type RailMode = 'icon' | 'label' | 'hidden'

const railModes: readonly RailMode[] = ['icon', 'label', 'hidden']
const storageKey = 'sorna-rail-mode'
/** The mode for this page, if storage is unavailable. */
let unsavedMode: RailMode | null = null

/**
 * Wraps around: 'hidden' has index 2, and (2 + 1) % 3 gives 0, 'icon'.
 */
export const nextRailMode = (mode: RailMode) => railModes[(railModes.indexOf(mode) + 1) % railModes.length] ?? 'icon'

export function useRailMode(): [mode: RailMode, setMode: (mode: RailMode) => void] {
  const mode = useSyncExternalStore(subscribe, readRailMode)
  const setMode = useCallback((next: RailMode) => {
    unsavedMode = writeLocalStorage(storageKey, next) ? null : next
    announce('sorna:rail-mode-changed')
  }, [])

  return [mode, setMode]
}

function readRailMode(): RailMode {
  if (unsavedMode) return unsavedMode
  const stored = readLocalStorage(storageKey)
  // A missing or unknown stored value gives 'icon'.
  return railModes.find((mode) => mode === stored) ?? 'icon'
}

function subscribe(listener: () => void): () => void {
  // Browsers send 'storage' to the other windows of the site, not to the one that wrote, so both
  // subscriptions are needed.
  function onStorage(event: StorageEvent): void {
    if (event.key === storageKey) listener()
  }
  const stop = on('sorna:rail-mode-changed', listener)
  window.addEventListener('storage', onStorage)
  return () => {
    stop()
    window.removeEventListener('storage', onStorage)
  }
}
