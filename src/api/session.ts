import { announce, on } from '@/lib/events'

export const tokenKey = 'sorna-token'
export const personalWorkspace = 'personal'
/** The space that any window chose last: new windows begin there. */
const workspaceKey = 'sorna-current-workspace'
/** That space once more, with whoever chose it. Older pages write the space alone. */
const choiceKey = 'sorna-current-workspace-choice'
/** The space of this window alone, with whoever chose it. */
const windowKey = 'sorna-window-workspace'
const transferBridgeFlag = '__SORNA_NOTE_TRANSFER_REFRESH_BRIDGE__'

const sessionOverCodes = [
  'ACCOUNT_DISABLED',
  'TOKEN_REVOKED',
  'USER_NOT_FOUND',
  'TOKEN_INVALID',
  'SESSION_REVOKED',
  'UNAUTHENTICATED',
]

const endedKey = 'sorna-session-ended'
let spaceOfCall: string | null = null

export const getAuthToken = () => localStorage.getItem(tokenKey) || null

export function storeAuthToken(token: string): void {
  localStorage.setItem(tokenKey, token)
  recordSessionEnd(false)
  announce('sorna:token-changed')
}

/** Whether a refusal means that the server no longer knows this session, rather than that it forbids one thing. */
export function isSessionOver({ status, code }: { status?: number; code?: unknown }): boolean {
  return status === 401 || sessionOverCodes.includes(String(code))
}

/** The server has ended the session: the login page says so until somebody signs in, also after reloads. */
export function recordSessionEnd(isEnded: boolean): void {
  try {
    if (isEnded) sessionStorage.setItem(endedKey, '1')
    else sessionStorage.removeItem(endedKey)
  } catch {
    // The login page then comes without a word.
  }
}

export function wasSessionEnded(): boolean {
  try {
    return sessionStorage.getItem(endedKey) !== null
  } catch {
    return false
  }
}

/** The claims the client reads. They are never verified here: that is the server's work. */
interface TokenPayload {
  userId?: string
  username?: string
  /** Seconds since the epoch. */
  exp?: number
}

export function decodeTokenPayload(token: string): TokenPayload | null {
  try {
    const part = token.split('.')[1]
    if (!part) return null
    const base64 = part.replaceAll('-', '+').replaceAll('_', '/')
    const bytes = Uint8Array.from(atob(base64.padEnd(Math.ceil(base64.length / 4) * 4, '=')), (c) => c.charCodeAt(0))
    const payload: unknown = JSON.parse(new TextDecoder().decode(bytes))
    return payload && typeof payload === 'object' && !Array.isArray(payload) ? payload : null
  } catch {
    return null
  }
}

/** Nearly everything on the page asks whose it is, and the token stays the same for days. */
let lastRead: { token: string | null; userId: string | null } = { token: null, userId: null }

/** The id of the signed-in user, as far as the stored token tells it. */
export function getTokenUserId(): string | null {
  const token = getAuthToken()
  if (lastRead.token !== token) lastRead = { token, userId: (token && decodeTokenPayload(token)?.userId) || null }
  return lastRead.userId
}

/**
 * The space that this window shows. Other windows have their own, and so has another account in the same window. What
 * takes longer than a call reads it once, at the beginning: people may switch meanwhile.
 */
export function getCurrentWorkspace(): string {
  if (spaceOfCall) return spaceOfCall
  const userId = getTokenUserId()
  const own = readChoice(sessionStorage, windowKey)
  // Last words may still be on their way while nobody is signed in any more.
  if (own && (!userId || !own.userId || own.userId === userId)) return own.workspaceId
  if (!userId) return personalWorkspace
  const workspaceId = findSpaceOfNewWindow(userId)
  keepForWindow({ userId, workspaceId })
  return workspaceId
}

/**
 * What `begin` asks the server for at once is asked for in that space, whatever the window shows by now. Each window is in a
 * space of its own, and people switch meanwhile: whoever asks several times, or later, reads `getCurrentWorkspace()` once, at
 * the beginning.
 */
export function runInWorkspace<T>(workspaceId: string, begin: () => T): T {
  const before = spaceOfCall
  spaceOfCall = workspaceId
  try {
    return begin()
  } finally {
    spaceOfCall = before
  }
}

export function setCurrentWorkspace(workspaceId: string): void {
  const choice = { userId: getTokenUserId() ?? '', workspaceId }
  keepForWindow(choice)
  try {
    localStorage.setItem(workspaceKey, workspaceId)
    localStorage.setItem(choiceKey, JSON.stringify(choice))
  } catch {
    // On a full device new windows begin elsewhere.
  }
}

export function clearCurrentWorkspace(): void {
  sessionStorage.removeItem(windowKey)
  localStorage.removeItem(workspaceKey)
  localStorage.removeItem(choiceKey)
}

function findSpaceOfNewWindow(userId: string): string {
  const last = localStorage.getItem(workspaceKey) || personalWorkspace
  const choice = readChoice(localStorage, choiceKey)
  const isOfAnother = choice?.workspaceId === last && choice.userId !== '' && choice.userId !== userId
  return isOfAnother ? personalWorkspace : last
}

interface SpaceChoice {
  userId: string
  workspaceId: string
}

function keepForWindow(choice: SpaceChoice): void {
  sessionStorage.setItem(windowKey, JSON.stringify(choice))
}

function readChoice(storage: Storage, key: string): SpaceChoice | null {
  try {
    const choice = JSON.parse(storage.getItem(key) ?? 'null') as Partial<SpaceChoice> | null
    return choice?.workspaceId ? { userId: choice.userId ?? '', workspaceId: choice.workspaceId } : null
  } catch {
    return null
  }
}

/** Tells the other tabs: they get a storage event, and nothing stays behind. */
export function pingOtherTabs(key: 'sorna-auth-changed' | 'sorna-logout-broadcast', reason = ''): void {
  localStorage.setItem(key, `${Date.now()}|${reason}`)
  localStorage.removeItem(key)
}

export function broadcastAuthChanged(reason?: string): void {
  try {
    pingOtherTabs('sorna-auth-changed', reason)
  } catch {
    // Without storage there are no other tabs to tell.
  }
}

/** Turns a finished note transfer into a refresh of the current workspace. */
export function installNoteTransferRefreshBridge(): void {
  const page = window as unknown as Record<string, unknown>
  if (page[transferBridgeFlag]) return
  function refresh(): void {
    const detail = { workspaceId: getCurrentWorkspace(), reason: 'note-transfer' }
    requestAnimationFrame(() => announce('sorna:workspace-changed', detail))
  }
  const stop = on('sorna:note-transfer-complete', refresh)
  page[transferBridgeFlag] = () => {
    stop()
    delete page[transferBridgeFlag]
  }
}
