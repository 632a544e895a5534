/* Entry point for the settings screens, loaded with them. */

export { startOfflineWorkspaceSync } from '.'
export { getOfflineSyncState, type OfflineSyncState, subscribeOfflineSyncState } from './progress'
export {
  clearOfflineWorkspaceCopy,
  pauseOfflineWorkspaceSync,
  refreshOfflineStorageStats,
  resumeOfflineWorkspaceSync,
  switchOffOfflineWorkspaceSync,
} from './run'
export {
  attachmentModes,
  loadOfflineSyncSettings,
  type OfflineWorkspaceSettings,
  updateOfflineSyncSettings,
} from './settings'
