import { broadcastLogout, clearServerUrl, getServerUrl } from '@/api'
import { isLoopbackServerUrl } from '@/api/serverAddress'
import { clearCurrentWorkspace } from '@/api/session'
import { removeFromLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { oneAtATime } from '@/lib/oneAtATime'
import { addressKey } from '@/lib/webOrigin'
import {
  clearDesktopLocalAuth,
  type DesktopAppInfo,
  getDesktopAppInfo,
  getDesktopBridge,
  getDesktopDiagnostics,
  switchDesktopToFullMode,
} from '@/platform/desktopBridge'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'

/* The desktop program can have a server of its own, whose account signs in automatically. */

/** The current account is on another server. */
export async function isDesktopCloudAccount(): Promise<boolean> {
  const [appInfo, diagnostics] = await Promise.all([
    getDesktopAppInfo().catch(() => null),
    getDesktopDiagnostics().catch(() => null),
  ])
  const pageOrigin = location.origin.startsWith('http') ? location.origin : ''
  return isOnOtherServer(getServerUrl(), pageOrigin, { ...appInfo, ...diagnostics })
}

function isOnOtherServer(
  server: string,
  pageOrigin: string,
  { mode, backendPort }: Pick<DesktopAppInfo, 'mode' | 'backendPort'>,
): boolean {
  if (mode === 'lite') return true
  if (!server || (backendPort && addressKey(server) === `http://127.0.0.1:${backendPort}`)) return false
  return !isLoopbackServerUrl(server) || (pageOrigin !== '' && addressKey(pageOrigin) !== addressKey(server))
}

/** false for older shells. */
export function hasLocalAccount(): boolean {
  const { getLocalAuth, mode } = getDesktopBridge() ?? {}
  return getLocalAuth !== undefined || mode?.switchToFull !== undefined
}

/** Unsent changes stay on the device until the account signs in again. */
export const switchToLocal = oneAtATime(async () => {
  if (!(await saveBeforeLeaving())) return
  const { ok } = await switchDesktopToFullMode().catch(() => ({ ok: false }))
  // After a success, the shell restarts with its own server.
  if (ok !== false) return
  await broadcastLogout('switch_to_local')
  clearServerUrl()
  clearCurrentWorkspace()
  removeFromLocalStorage('sorna-prefer-cloud')
  location.reload()
})

/** Signs out of the shell's own account, and keeps the shell from signing it in again. */
export async function leaveLocalAccount(): Promise<void> {
  await clearDesktopLocalAuth().catch(() => {})
  writeLocalStorage('sorna-prefer-cloud', '1')
  await broadcastLogout('desktop_logout_session')
}
