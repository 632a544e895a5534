import { useEffect, useState, useSyncExternalStore } from 'react'
import { startOfflineWorkspaceSync } from '@/offline/workspaceSync'
import { getOfflineSyncState, type OfflineSyncState, subscribeOfflineSyncState } from '@/offline/workspaceSync/progress'
import { refreshOfflineStorageStats } from '@/offline/workspaceSync/run'
import {
  loadOfflineSyncSettings,
  type OfflineWorkspaceSettings,
  updateOfflineSyncSettings,
} from '@/offline/workspaceSync/settings'

/** Whoever tries out several choices starts one download, not several. */
const startDelay = 700

export function useOfflineSyncProgress(): OfflineSyncState {
  useEffect(() => {
    refreshOfflineStorageStats().catch((error) => console.error('[offline-sync-settings] figures failed', error))
  }, [])
  return useSyncExternalStore(subscribeOfflineSyncState, getOfflineSyncState)
}

/** The settings as they are stored, and the ways to change them. What is to be kept comes a moment after each choice. */
export function useOfflineSyncSettings() {
  const [settings, setSettings] = useState(loadOfflineSyncSettings)
  const [choices, setChoices] = useState(0)
  const { enabled, paused } = settings
  useEffect(() => {
    if (choices === 0 || !enabled || paused) return
    const timer = window.setTimeout(() => void startOfflineWorkspaceSync({ force: true }), startDelay)
    return () => window.clearTimeout(timer)
  }, [choices, enabled, paused])

  return {
    settings,
    /** Shows what somebody else has stored. */
    setSettings,
    change(changes: Partial<OfflineWorkspaceSettings>): void {
      setSettings(updateOfflineSyncSettings(changes))
      setChoices((count) => count + 1)
    },
  }
}
