import { useCallback, useSyncExternalStore } from 'react'
import { announce, on } from '@/lib/events'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

type RailMode = 'icon' | 'label' | 'hidden'

const cycle: readonly RailMode[] = ['icon', 'label', 'hidden']
const storageKey = 'sorna-rail-mode'
/** The mode for this page, if storage is unavailable. */
let unstored: RailMode | null = null

export const nextRailMode = (mode: RailMode) => cycle[(cycle.indexOf(mode) + 1) % cycle.length] ?? 'icon'

export function useRailMode(): [mode: RailMode, setMode: (mode: RailMode) => void] {
  const mode = useSyncExternalStore(subscribe, readRailMode)
  const setMode = useCallback((next: RailMode) => {
    unstored = writeLocalStorage(storageKey, next) ? null : next
    announce('sorna:rail-mode-changed')
  }, [])

  return [mode, setMode]
}

function readRailMode(): RailMode {
  if (unstored) return unstored
  const stored = readLocalStorage(storageKey)
  return cycle.find((mode) => mode === stored) ?? 'icon'
}

function subscribe(listener: () => void): () => void {
  function follow(event: StorageEvent): void {
    if (event.key === storageKey) listener()
  }
  const stop = on('sorna:rail-mode-changed', listener)
  window.addEventListener('storage', follow)
  return () => {
    stop()
    window.removeEventListener('storage', follow)
  }
}
