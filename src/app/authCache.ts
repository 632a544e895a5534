import type { User } from '@/api/records'
import { isLoopbackServerUrl } from '@/api/serverAddress'
import { decodeTokenPayload } from '@/api/session'
import { getDesktopBridge } from '@/platform/desktopBridge'

/* Caches the signed-in user, so that the application opens at once, even offline. */

const keyPrefix = 'sorna-auth-user:'

/** Identifies the server of a record. The desktop shell's own server has a fixed key, since its port may change. */
export function authCacheServerKey(serverUrl: string): string {
  const url = serverUrl || (location.origin.startsWith('http') ? location.origin : '')
  if (getDesktopBridge()?.isDesktop && isLoopbackServerUrl(url)) return 'local-desktop'
  return url.replace(/\/+$/, '').toLowerCase() || 'same-origin'
}

interface CachedUser {
  token: string
  user: User
  cachedAt: number
}

export function cacheAuthUser(serverKey: string, token: string, user: User): void {
  try {
    const record: CachedUser = { token, user, cachedAt: Date.now() }
    localStorage.setItem(keyPrefix + serverKey, JSON.stringify(record))
  } catch {
    // Storage is full: the next start waits for the server.
  }
}

/** The cached user if it belongs to the token, otherwise the user in the token itself. */
export function readCachedAuthUser(serverKey: string, token: string): User | null {
  const fromToken = decodeTokenUser(token)
  try {
    const record = JSON.parse(localStorage.getItem(keyPrefix + serverKey) ?? 'null') as Partial<CachedUser> | null
    const user = record?.user
    if (user?.id && (record?.token === token || user.id === fromToken?.id)) return user
  } catch {
    // Unreadable records are ignored.
  }
  return fromToken
}

function decodeTokenUser(token: string): User | null {
  const payload = decodeTokenPayload(token)
  if (!payload?.userId || !payload.username) return null
  return {
    id: payload.userId,
    username: payload.username,
    email: null,
    displayName: payload.username,
    avatarUrl: null,
    role: 'user',
    createdAt: new Date(0).toISOString(),
  }
}
