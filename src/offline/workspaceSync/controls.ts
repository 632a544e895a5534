/* The door for the screens on which people decide about it. It is loaded with them. */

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
