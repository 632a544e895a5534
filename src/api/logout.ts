import { announce } from '@/lib/events'
import { clearDesktopLocalAuth, getDesktopBridge } from '@/platform/desktopBridge'
import { callServer } from './callServer'
import { getBaseUrl } from './serverAddress'
import { apiServices } from './services'
import { getAuthToken, pingOtherTabs, recordSessionEnd, tokenKey } from './session'

const savedUserPrefix = 'sorna-auth-user:'

/** Signs out in all tabs. Resolves when the desktop and phone shells have deleted their sign-in, too. */
export async function broadcastLogout(reason = ''): Promise<void> {
  revokeSession()
  recordSessionEnd(reason === 'session_revoked' || reason === 'verify_failed')
  clearStoredSignIn(reason)
  // Quick login may be unavailable or off already.
  const quickLogin = apiServices()
    .disableQuickLogin?.()
    .catch(() => {})
  // Callers reload the page next, which would cancel these calls.
  await Promise.all([quickLogin, clearDesktopAuthOnLogout()])
}

function revokeSession(): void {
  try {
    const token = getAuthToken()
    if (!token) return
    // If this request is lost, the session ends when it expires.
    callServer(`${getBaseUrl()}/auth/logout`, { method: 'POST', token, keepalive: true }, () => {}).catch(() => {})
  } catch {
    // The user is signed out on this device in any case.
  }
}

function clearStoredSignIn(reason: string): void {
  try {
    localStorage.removeItem(tokenKey)
    const savedUsers = Object.keys(localStorage).filter((key) => key.startsWith(savedUserPrefix))
    for (const key of savedUsers) localStorage.removeItem(key)
    pingOtherTabs('sorna-logout-broadcast', reason)
    announce('sorna:token-changed')
  } catch {
    // Without storage, no token is stored.
  }
}

async function clearDesktopAuthOnLogout(): Promise<void> {
  if (getDesktopBridge()?.isDesktop !== true) return
  try {
    await clearDesktopLocalAuth()
  } catch {
    // The shell asks for a new sign-in at its next start.
  }
}
