import { watchRemovedAttachments } from './attachmentAccess'
import { api } from './client'
import { installRealtimeClient } from './realtime'
import { getServerUrl } from './serverAddress'
import { apiServices } from './services'
import { getCurrentWorkspace, installNoteTransferRefreshBridge } from './session'

let hasStarted = false

/** Call it after `registerApiServices`. Middleware around `fetch` is listed in `src/app/startup/middleware.ts`. */
export function startApi(): void {
  if (hasStarted) return
  hasStarted = true
  // Stores the workspace for this window, so that other windows no longer change it.
  getCurrentWorkspace()
  watchRemovedAttachments()
  installNoteTransferRefreshBridge()
  installRealtimeClient()
  apiServices().installTaskOfflineApi?.(api, { getServerUrl, getWorkspaceId: getCurrentWorkspace })
}
