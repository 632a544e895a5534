import { broadcastLogout, clearServerUrl, getBaseUrl, getServerUrl, setServerUrl } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { User } from '@/api/records'
import { askWhoIsSignedIn } from '@/api/routes/signIn'
import { getAuthToken, isSessionOver, tokenKey } from '@/api/session'
import { announce, on } from '@/lib/events'
import { readLocalStorage } from '@/lib/localStorage'
import { getDesktopBridge, getDesktopLocalAuth } from '@/platform/desktopBridge'
import { getNativePlatform, isNativeApp } from '@/platform/nativeApp'
import { buildAppPathUrl, readRedirect } from '@/shell/paths'
import { authCacheServerKey, cacheAuthUser, readCachedAuthUser } from './authCache'

/** null: not known yet. */
export interface SignInState {
  isSignedIn: boolean | null
  user: User | null
}

export interface SignIn {
  /** Call after the login page has stored the token. */
  accept(token: string, user: User): void
  /** Signs out and forgets the server. */
  disconnect(): void
  stop(): void
}

interface Page {
  reload(): void
  replace(address: string): void
}

const verifyTimeout = 8000
/** The user whose data this page has loaded. For another user, the page reloads. */
let servedUserId: string | null = null

/** Determines the signed-in user, and follows changes from this page, the server and other tabs. */
export function followSignIn(show: (state: SignInState) => void, page: Page = location): SignIn {
  let isActive = true
  let usedToken: string | null = null

  function enter(token: string, user: User): void {
    if (servedUserId !== null && servedUserId !== user.id) {
      page.reload()
      return
    }
    servedUserId = user.id
    usedToken = token
    show({ isSignedIn: true, user })
  }

  function leave(): void {
    usedToken = null
    show({ isSignedIn: false, user: null })
  }

  async function verify(): Promise<void> {
    const token = getAuthToken()
    const serverUrl = getServerUrl()
    if (!token || (isNativeApp() && !serverUrl)) {
      leave()
      return
    }
    usedToken = token
    const serverKey = authCacheServerKey(serverUrl)
    const cached = readCachedAuthUser(serverKey, token)
    if (cached) enter(token, cached)
    const answer = await askServer(token)
    // The response doesn't apply if the token was replaced meanwhile.
    if (!isActive || getAuthToken() !== token) return
    if (typeof answer === 'object') {
      cacheAuthUser(serverKey, token, answer)
      enter(token, answer)
    } else if (answer === 'refused') {
      void broadcastLogout('verify_failed')
      leave()
    } else if (answer === 'away' && cached) {
      announce('sorna:cloud-degraded', { reason: 'verify_network_failure', serverUrl })
    } else leave()
  }

  async function start(): Promise<void> {
    if (offersDesktopSignIn()) {
      const auth = await getDesktopLocalAuth().then(asLocalAuth, () => null)
      if (!isActive) return
      if (auth) {
        localStorage.setItem(tokenKey, auth.token)
        if (!getServerUrl() && location.origin.startsWith('http')) setServerUrl(location.origin)
        accept(auth.token, auth.user)
        return
      }
    }
    if (isClientMode() && !getServerUrl()) leave()
    else await verify()
  }

  function accept(token: string, user: User): void {
    cacheAuthUser(authCacheServerKey(getServerUrl()), token, user)
    enter(token, user)
    announce('sorna:token-changed')
  }

  function followOtherTabs({ key, oldValue, newValue }: StorageEvent): void {
    if (key === tokenKey) {
      if (oldValue && newValue) page.reload()
      else if (newValue) void verify()
      else if (oldValue) leaveWithOthers()
    } else if (key === 'sorna-logout-broadcast' && newValue) {
      // Removes only this page's token, since another tab may have signed in again.
      if (getAuthToken() === usedToken) localStorage.removeItem(tokenKey)
      if (!getAuthToken()) leaveWithOthers()
    } else if (key === 'sorna-auth-changed' && newValue) {
      // A new password ends some sessions: asks the server whether this one is still valid.
      if (usedToken && getAuthToken() === usedToken) void verify()
    } else if (key === 'sorna-server-url' && usedToken) page.reload()
  }

  function leaveWithOthers(): void {
    leave()
    announce('sorna:token-changed')
  }

  window.addEventListener('storage', followOtherTabs)
  const stopHearing = on('sorna:signed-out', leave)
  void start()

  return {
    accept(token, user) {
      accept(token, user)
      const target = readRedirect(location.search)
      if (target) page.replace(buildAppPathUrl(target))
    },
    disconnect() {
      // Before the address is cleared, so that the sign-out reaches the server.
      void broadcastLogout('disconnect_server')
      clearServerUrl()
      leave()
    },
    stop() {
      isActive = false
      window.removeEventListener('storage', followOtherTabs)
      stopHearing()
    },
  }
}

/** The page runs in a shell or was opened from a file, so the user has to choose a server. */
export function isClientMode(): boolean {
  return ['file:', 'capacitor:'].includes(location.protocol) || isClientShell() || getServerUrl() !== ''
}

export function isClientShell(): boolean {
  const platform = getNativePlatform()
  return !!getDesktopBridge()?.isDesktop || isNativeApp() || (platform !== undefined && platform !== 'web')
}

function offersDesktopSignIn(): boolean {
  const bridge = getDesktopBridge()
  const wantsCloud = readLocalStorage('sorna-prefer-cloud') === '1'
  return !getAuthToken() && !wantsCloud && !!bridge?.isDesktop && bridge.getLocalAuth !== undefined
}

function asLocalAuth(answer: unknown): { token: string; user: User } | null {
  const { token, user } = (answer ?? {}) as { token?: unknown; user?: User }
  return typeof token === 'string' && token && user?.id ? { token, user } : null
}

async function askServer(token: string): Promise<User | 'refused' | 'away' | 'failed'> {
  try {
    const { ok, status, body } = await askWhoIsSignedIn(getBaseUrl(), { token, timeout: verifyTimeout })
    // No JSON: the response comes from a captive portal or proxy.
    if (!body) return 'away'
    if (ok) return body.id ? (body as User) : 'failed'
    if (isSessionOver({ status, code: body.code })) return 'refused'
    return classifyFailure({ status }) === 'rejected' ? 'failed' : 'away'
  } catch {
    return 'away' // no network, or too slow
  }
}
