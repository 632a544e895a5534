import { broadcastLogout, clearServerUrl, getBaseUrl, getServerUrl, setServerUrl } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { User } from '@/api/records'
import { fetchSignedInUser } from '@/api/routes/signIn'
import { getAuthToken, isSessionOver, recordSessionEnd, tokenKey } from '@/api/session'
import { announce, on } from '@/lib/events'
import { readLocalStorage } from '@/lib/localStorage'
import { getDesktopBridge, getDesktopLocalAuth } from '@/platform/desktopBridge'
import { getNativePlatform, isNativeApp } from '@/platform/nativeApp'
import { buildAppPathUrl, readRedirect } from '@/shell/paths'
import { authCacheServerKey, cacheAuthUser, readCachedAuthUser } from './authCache'

export interface SignInState {
  /** null: not known yet. */
  isSignedIn: boolean | null
  user: User | null
}

export interface SignInTracker {
  /** Call after the login page has stored the token. */
  accept(token: string, user: User): void
  /** Signs out and forgets the server. */
  disconnect(): void
  stop(): void
}

interface PageLocation {
  reload(): void
  replace(address: string): void
}

const verifyTimeout = 8000
/** The user whose data this page has loaded. For another user, the page reloads. */
let loadedUserId: string | null = null

/** Determines the signed-in user, and follows changes from this page, the server and other tabs. */
export function followSignIn(onChange: (state: SignInState) => void, page: PageLocation = location): SignInTracker {
  let isActive = true
  let pageToken: string | null = null

  function applySignIn(token: string, user: User): void {
    if (loadedUserId !== null && loadedUserId !== user.id) {
      page.reload()
      return
    }
    loadedUserId = user.id
    pageToken = token
    onChange({ isSignedIn: true, user })
  }

  function applySignOut(): void {
    pageToken = null
    onChange({ isSignedIn: false, user: null })
  }

  async function verify(): Promise<void> {
    const token = getAuthToken()
    const serverUrl = getServerUrl()
    if (!token || (isNativeApp() && !serverUrl)) {
      applySignOut()
      return
    }
    pageToken = token
    const serverKey = authCacheServerKey(serverUrl)
    const cached = readCachedAuthUser(serverKey, token)
    if (cached) applySignIn(token, cached)
    const result = await verifyToken(token)
    // The response doesn't apply if the token was replaced meanwhile.
    if (!isActive || getAuthToken() !== token) return
    if (typeof result === 'object') {
      cacheAuthUser(serverKey, token, result)
      applySignIn(token, result)
    } else if (result === 'refused') {
      void broadcastLogout('verify_failed')
      applySignOut()
    } else if (result === 'away' && cached) {
      announce('sorna:cloud-degraded', { reason: 'verify_network_failure', serverUrl })
    } else applySignOut()
  }

  async function start(): Promise<void> {
    if (canSignInLocally()) {
      const auth = await getDesktopLocalAuth().then(parseLocalAuth, () => null)
      if (!isActive) return
      if (auth) {
        localStorage.setItem(tokenKey, auth.token)
        if (!getServerUrl() && location.origin.startsWith('http')) setServerUrl(location.origin)
        accept(auth.token, auth.user)
        return
      }
    }
    if (isClientMode() && !getServerUrl()) applySignOut()
    else await verify()
  }

  function accept(token: string, user: User): void {
    cacheAuthUser(authCacheServerKey(getServerUrl()), token, user)
    applySignIn(token, user)
    announce('sorna:token-changed')
  }

  function handleStorageEvent({ key, oldValue, newValue }: StorageEvent): void {
    if (key === tokenKey) {
      if (oldValue && newValue) page.reload()
      else if (newValue) void verify()
      else if (oldValue) signOutWithOtherTabs()
    } else if (key === 'sorna-logout-broadcast' && newValue) {
      // Removes only this page's token, since another tab may have signed in again.
      if (getAuthToken() === pageToken) localStorage.removeItem(tokenKey)
      if (!getAuthToken()) signOutWithOtherTabs()
    } else if (key === 'sorna-auth-changed' && newValue) {
      // A new password ends some sessions: asks the server whether this one is still valid.
      if (pageToken && getAuthToken() === pageToken) void verify()
    } else if (key === 'sorna-server-url' && pageToken) page.reload()
  }

  function signOutWithOtherTabs(): void {
    recordSessionEnd(false)
    applySignOut()
    announce('sorna:token-changed')
  }

  window.addEventListener('storage', handleStorageEvent)
  const unsubscribe = on('sorna:signed-out', applySignOut)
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
      applySignOut()
    },
    stop() {
      isActive = false
      window.removeEventListener('storage', handleStorageEvent)
      unsubscribe()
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

function canSignInLocally(): boolean {
  const bridge = getDesktopBridge()
  const wantsCloud = readLocalStorage('sorna-prefer-cloud') === '1'
  return !getAuthToken() && !wantsCloud && !!bridge?.isDesktop && bridge.getLocalAuth !== undefined
}

function parseLocalAuth(response: unknown): { token: string; user: User } | null {
  const { token, user } = (response ?? {}) as { token?: unknown; user?: User }
  return typeof token === 'string' && token && user?.id ? { token, user } : null
}

async function verifyToken(token: string): Promise<User | 'refused' | 'away' | 'failed'> {
  try {
    const { ok, status, body } = await fetchSignedInUser(getBaseUrl(), { token, timeout: verifyTimeout })
    // No JSON: the response comes from a captive portal or proxy.
    if (!body) return 'away'
    if (ok) return body.id ? (body as User) : 'failed'
    if (isSessionOver({ status, code: body.code })) return 'refused'
    return classifyFailure({ status }) === 'rejected' ? 'failed' : 'away'
  } catch {
    return 'away' // no network, or too slow
  }
}
