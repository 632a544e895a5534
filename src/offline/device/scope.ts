import { decodeTokenPayload, getAuthToken } from '@/api/session'
import { addressKey } from '@/lib/webOrigin'

/* Everything stored on this device belongs to one server and one user, and is only read for that combination. */

export interface Account {
  /** The result of `getServerScope`. */
  server: string
  userId: string
}

export interface SignedOutAccount extends Account {
  /** Ids of notes with unsent changes. */
  unsent: string[]
}

const loopbackHosts = ['127.0.0.1', 'localhost', '[::1]']
const signedOutAccountsKey = 'sorna-left-accounts'
/** Keys of cached server data in local storage, followed by server, user and workspace. */
const taskCacheKey = /^sorna-task-(?:offline|plans):v\d+:[^:]*:([^:]*):([^:]*)$/
let lastSignedIn: string | null = null
const writerScopes = new Map<string, string>()
/** Kept in memory because local storage was full. */
let unstoredAccount: SignedOutAccount | null = null

export function getServerScope(): string {
  const stored = readStorage('sorna-server-url')
  const origin = location.origin.startsWith('http') ? location.origin : ''
  const bridge = (window as { sornaDesktop?: { isDesktop?: boolean } }).sornaDesktop
  if (bridge?.isDesktop && isLoopback(stored || origin)) return 'local-desktop'
  return addressKey(stored) || addressKey(origin) || 'same-origin'
}

function isLoopback(address: string): boolean {
  try {
    return loopbackHosts.includes(new URL(address).hostname)
  } catch {
    return false
  }
}

function readStorage(key: string): string {
  try {
    return localStorage.getItem(key) ?? ''
  } catch {
    return ''
  }
}

export const scopeOf = ({ server, userId }: Account) => `${segment(server)}:${segment(userId)}`

const segment = (value: string) => encodeURIComponent(addressKey(value) || 'unknown')

/** The storage segment of the current server and user: `<server>:<user>`. */
export function getOfflineScope(): string {
  const user = getUserOfToken()
  if (user) {
    lastSignedIn = scopeOf({ server: getServerScope(), userId: user })
    return lastSignedIn
  }
  // A forced sign-out removes the token before the last text is stored: it still belongs to the user who typed it.
  return lastSignedIn ?? getAnonymousScope()
}

function getUserOfToken(): string | null {
  try {
    const token = getAuthToken()
    const payload = token ? (decodeTokenPayload(token) as { userId?: unknown; sub?: unknown } | null) : null
    const id = payload?.userId || payload?.sub
    return id ? String(id) : null
  } catch {
    return null
  }
}

export const getAnonymousScope = () => `${segment(getServerScope())}:anonymous`

export const isAnonymousScope = (scope: string) => scope.endsWith(':anonymous')

/** The scope in which a write of this note is queued: a save may fail after its session has ended. */
export const getWriterScope = (noteId: string) => writerScopes.get(noteId) ?? getOfflineScope()

export async function withWriterScope<T>(noteId: string, save: () => Promise<T>): Promise<T> {
  const scope = getOfflineScope()
  writerScopes.set(noteId, scope)
  try {
    return await save()
  } finally {
    if (getOfflineScope() === scope) writerScopes.delete(noteId)
  }
}

// ---- signed-out accounts ----

export function listSignedOutAccounts(): SignedOutAccount[] {
  let stored: SignedOutAccount[] = []
  try {
    stored = JSON.parse(readStorage(signedOutAccountsKey) || '[]')
  } catch {
    // No account has signed out.
  }
  return unstoredAccount ? [...stored.filter(isOtherThan(unstoredAccount)), unstoredAccount] : stored
}

const isOtherThan = (account: Account) => (other: Account) => scopeOf(other) !== scopeOf(account)

/** Marks the account's local data for deletion, at the next start at the latest. Works even if storage is full. */
export function markAccountSignedOut(account: SignedOutAccount): void {
  const json = JSON.stringify([...listSignedOutAccounts().filter(isOtherThan(account)), account])
  try {
    localStorage.setItem(signedOutAccountsKey, json)
  } catch {
    unstoredAccount = account
    dropTaskCaches(account.userId, () => true)
  }
}

export function unmarkAccountSignedOut(account: Account): void {
  if (unstoredAccount && !isOtherThan(account)(unstoredAccount)) unstoredAccount = null
  const others = listSignedOutAccounts().filter(isOtherThan(account))
  if (others.length > 0) localStorage.setItem(signedOutAccountsKey, JSON.stringify(others))
  else localStorage.removeItem(signedOutAccountsKey)
}

export function dropTaskCaches(userId: string, isDropped: (workspaceId: string) => boolean): void {
  const owner = encodeURIComponent(userId.toLowerCase())
  for (const key of Object.keys(localStorage)) {
    const [, user, workspaceId = ''] = taskCacheKey.exec(key) ?? []
    if (user === owner && isDropped(decodeURIComponent(workspaceId))) localStorage.removeItem(key)
  }
}
