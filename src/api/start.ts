import { watchRemovedAttachments } from './attachmentAccess'
import { api } from './client'
import { installRealtimeClient } from './realtime'
import { getServerUrl } from './serverAddress'
import { apiServices } from './services'
import { getCurrentWorkspace, installNoteTransferRefreshBridge } from './session'

let hasStarted = false

/**
 * Installs the listeners and window values of the line to the server, once per page. Start-up calls it after
 * `provideApiServices`. The layers around `fetch` have their own list.
 */
export function startApi(): void {
  if (hasStarted) return
  hasStarted = true
  // Kept for this window from here on, wherever the others go.
  getCurrentWorkspace()
  watchRemovedAttachments()
  installNoteTransferRefreshBridge()
  installRealtimeClient()
  apiServices().installTaskOfflineApi?.(api, { getServerUrl, getWorkspaceId: getCurrentWorkspace })
}
