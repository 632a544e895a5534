import { useEffect, useState, useSyncExternalStore } from 'react'
import {
  getOfflineSyncState,
  loadOfflineSyncSettings,
  type OfflineSyncState,
  type OfflineWorkspaceSettings,
  refreshOfflineStorageStats,
  startOfflineWorkspaceSync,
  subscribeOfflineSyncState,
  updateOfflineSyncSettings,
} from '@/offline/workspaceSync/controls'

const startDelay = 700
let timer: ReturnType<typeof setTimeout> | undefined

export function useOfflineSyncProgress(): OfflineSyncState {
  useEffect(() => {
    refreshOfflineStorageStats().catch((error) => console.error('[offline-sync-settings] figures failed', error))
  }, [])

  return useSyncExternalStore(subscribeOfflineSyncState, getOfflineSyncState)
}

/** The settings as they are stored, and the ways to change them. What is to be kept comes a moment after each choice. */
export function useOfflineSyncSettings() {
  const [settings, setSettings] = useState(loadOfflineSyncSettings)
  return {
    settings,
    /** Shows what somebody else has stored. */
    setSettings,
    change: (changes: Partial<OfflineWorkspaceSettings>): void => {
      setSettings(updateOfflineSyncSettings(changes))
      startSoon()
    },
  }
}

/** Whoever tries out several choices starts one download, not several; whoever closes the settings at once gets it, too. */
function startSoon(): void {
  clearTimeout(timer)
  timer = setTimeout(() => void startOfflineWorkspaceSync({ force: true }), startDelay)
}
