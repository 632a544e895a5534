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

/*
 * The desktop program may have a server of its own, with an account that it signs in by itself. People can leave that
 * account for one on another server, and come back.
 */

/** Whoever is signed in has their notes on another server than the program's own. */
export async function isDesktopCloudAccount(): Promise<boolean> {
  const [appInfo, diagnostics] = await Promise.all([
    getDesktopAppInfo().catch(() => null),
    getDesktopDiagnostics().catch(() => null),
  ])
  const page = location.origin.startsWith('http') ? location.origin : ''
  return isElsewhere(getServerUrl(), page, { ...appInfo, ...diagnostics })
}

function isElsewhere(
  server: string,
  page: string,
  { mode, backendPort }: Pick<DesktopAppInfo, 'mode' | 'backendPort'>,
): boolean {
  if (mode === 'lite') return true
  if (!server || (backendPort && addressKey(server) === `http://127.0.0.1:${backendPort}`)) return false
  return !isLoopbackServerUrl(server) || (page !== '' && addressKey(page) !== addressKey(server))
}

/** An older shell has no account to go back to. */
export function hasLocalAccount(): boolean {
  const { getLocalAuth, mode } = getDesktopBridge() ?? {}
  return getLocalAuth !== undefined || mode?.switchToFull !== undefined
}

/** What has not reached the server waits on this device for the account's return. */
export const switchToLocal = oneAtATime(async () => {
  if (!(await saveBeforeLeaving())) return
  const { ok } = await switchDesktopToFullMode().catch(() => ({ ok: false }))
  // The shell starts its other edition.
  if (ok !== false) return
  await broadcastLogout('switch_to_local')
  clearServerUrl()
  clearCurrentWorkspace()
  removeFromLocalStorage('sorna-prefer-cloud')
  location.reload()
})

/** Or the shell would sign its own account in again at once. */
export async function leaveLocalAccount(): Promise<void> {
  await clearDesktopLocalAuth().catch(() => {})
  writeLocalStorage('sorna-prefer-cloud', '1')
  await broadcastLogout('desktop_logout_session')
}
