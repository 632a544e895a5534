import type { User } from '@/api/records'
import { isLoopbackServerUrl } from '@/api/serverAddress'
import { decodeTokenPayload } from '@/api/session'
import { getDesktopBridge } from '@/platform/desktopBridge'

/*
 * The signed-in user as the server last described them, so that the application opens at once and without the server.
 * Signing out removes these records together with the token.
 */

const keyPrefix = 'sorna-auth-user:'

/** Names the server that a record belongs to. The desktop shell's own server may change its port. */
export function authCacheServerKey(serverUrl: string): string {
  const address = serverUrl || (location.origin.startsWith('http') ? location.origin : '')
  if (getDesktopBridge()?.isDesktop && isLoopbackServerUrl(address)) return 'local-desktop'
  return address.replace(/\/+$/, '').toLowerCase() || 'same-origin'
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
    // The next start asks the server first, then.
  }
}

/** The cached user when it is the token's, else what the token itself tells. */
export function readCachedAuthUser(serverKey: string, token: string): User | null {
  const fromToken = decodeTokenUser(token)
  try {
    const record = JSON.parse(localStorage.getItem(keyPrefix + serverKey) ?? 'null') as Partial<CachedUser> | null
    const user = record?.user
    if (user?.id && (record?.token === token || user.id === fromToken?.id)) return user
  } catch {
    // An unreadable record is as good as none.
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
