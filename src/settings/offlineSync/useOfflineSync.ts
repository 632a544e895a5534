/*
 * Connects React components to the offline sync controls: one hook follows the running state, the
 * other holds the settings and stores changes. A timer shared by the whole module joins quick
 * changes into one sync.
 */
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

const syncDelay = 700
let syncTimer: ReturnType<typeof setTimeout> | undefined

export function useOfflineSyncProgress(): OfflineSyncState {
  // Refreshes the storage figures once per mount; a failure is only logged.
  useEffect(() => {
    refreshOfflineStorageStats().catch((error) => console.error('[offline-sync-settings] figures failed', error))
  }, [])

  return useSyncExternalStore(subscribeOfflineSyncState, getOfflineSyncState)
}

/** The stored settings. Changes start the download after a moment. */
export function useOfflineSyncSettings() {
  const [settings, setSettings] = useState(loadOfflineSyncSettings)
  return {
    settings,
    setSettings,
    change: (changes: Partial<OfflineWorkspaceSettings>): void => {
      setSettings(updateOfflineSyncSettings(changes))
      scheduleSync()
    },
  }
}

/** Several changes start one download, even if the settings are closed at once. */
function scheduleSync(): void {
  clearTimeout(syncTimer)
  // Changes at 0 and 500 ms lead to one start at 1200 ms.
  syncTimer = setTimeout(() => void startOfflineWorkspaceSync({ force: true }), syncDelay)
}
