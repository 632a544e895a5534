import { announce } from '@/lib/events'
import { clearDesktopLocalAuth, getDesktopBridge } from '@/platform/desktopBridge'
import { callServer } from './callServer'
import { getBaseUrl } from './serverAddress'
import { apiServices } from './services'
import { getAuthToken, pingOtherTabs, recordSessionEnd, tokenKey } from './session'

const savedUserPrefix = 'sorna-auth-user:'

/** Signs out here and in every other tab. Settles when the shells have forgotten their sign-in, too. */
export async function broadcastLogout(reason = ''): Promise<void> {
  tellServer()
  recordSessionEnd(reason === 'session_revoked' || reason === 'verify_failed')
  forgetSignIn(reason)
  // Quick login may be absent or already off; the sign-out stands either way.
  const quickLogin = apiServices()
    .disableQuickLogin?.()
    .catch(() => {})
  // Callers load the page anew afterwards, and what the shells haven't heard by then never reaches them.
  await Promise.all([quickLogin, clearDesktopAuthOnLogout()])
}

function tellServer(): void {
  try {
    const token = getAuthToken()
    if (!token) return
    // Unheard, the server ends the session by its own expiry.
    callServer(`${getBaseUrl()}/auth/logout`, { method: 'POST', token, keepalive: true }, () => {}).catch(() => {})
  } catch {
    // Signing out here matters more.
  }
}

function forgetSignIn(reason: string): void {
  try {
    localStorage.removeItem(tokenKey)
    const savedUsers = Object.keys(localStorage).filter((key) => key.startsWith(savedUserPrefix))
    for (const key of savedUsers) localStorage.removeItem(key)
    pingOtherTabs('sorna-logout-broadcast', reason)
    announce('sorna:token-changed')
  } catch {
    // Without storage no token is kept.
  }
}

async function clearDesktopAuthOnLogout(): Promise<void> {
  if (getDesktopBridge()?.isDesktop !== true) return
  try {
    await clearDesktopLocalAuth()
  } catch {
    // The shell asks again at its next start.
  }
}
