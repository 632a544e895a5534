import { announce, on } from '@/lib/events'

export const tokenKey = 'sorna-token'
export const personalWorkspace = 'personal'
/** The workspace that was last opened in any window. New windows start with it. */
const workspaceKey = 'sorna-current-workspace'
/** The same workspace, with the user who opened it. Older versions only write `workspaceKey`. */
const choiceKey = 'sorna-current-workspace-choice'
/** The workspace of this window, with the user who opened it. */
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

const sessionEndedKey = 'sorna-session-ended'
let workspaceOverride: string | null = null
/** This page has had a token, and nobody has signed out since. */
let hasSession = false

export function getAuthToken(): string | null {
  const token = localStorage.getItem(tokenKey) || null
  hasSession ||= token !== null
  return token
}

/** Whether the browser has deleted the site's data while the page was open. */
export const isTokenLost = () => getAuthToken() === null && hasSession

export function storeAuthToken(token: string): void {
  localStorage.setItem(tokenKey, token)
  recordSessionEnd(false)
  announce('sorna:token-changed')
}

/** Whether an error means that the session has ended, rather than that one action is forbidden. */
export function isSessionOver({ status, code }: { status?: number; code?: unknown }): boolean {
  return status === 401 || sessionOverCodes.includes(String(code))
}

/** Stores that the server has ended the session. The login page says so until the next sign-in, also after a reload. */
export function recordSessionEnd(isEnded: boolean): void {
  hasSession = false
  try {
    if (isEnded) sessionStorage.setItem(sessionEndedKey, '1')
    else sessionStorage.removeItem(sessionEndedKey)
  } catch {
    // The login page then gives no reason.
  }
}

export function wasSessionEnded(): boolean {
  try {
    return sessionStorage.getItem(sessionEndedKey) !== null
  } catch {
    return false
  }
}

/** The claims that the client reads. Only the server verifies them. */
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

/** Cached, since the user id is read very often and the token rarely changes. */
let lastRead: { token: string | null; userId: string | null } = { token: null, userId: null }

export function getTokenUserId(): string | null {
  const token = getAuthToken()
  if (lastRead.token !== token) lastRead = { token, userId: (token && decodeTokenPayload(token)?.userId) || null }
  return lastRead.userId
}

/** Asynchronous code reads it once at the beginning, since the user may switch meanwhile. */
export function getCurrentWorkspace(): string {
  if (workspaceOverride) return workspaceOverride
  const userId = getTokenUserId()
  const choice = readChoice(sessionStorage, windowKey)
  // Unsent text may still be saved after signing out.
  if (choice && (!userId || !choice.userId || choice.userId === userId)) return choice.workspaceId
  if (!userId) return personalWorkspace
  const workspaceId = getWorkspaceForNewWindow(userId)
  storeWindowChoice({ userId, workspaceId })
  return workspaceId
}

/**
 * Requests that `begin` starts synchronously use the given workspace instead of the window's. Requests that follow
 * later don't: read `getCurrentWorkspace()` within `begin` and pass it on.
 */
export function runInWorkspace<T>(workspaceId: string, begin: () => T): T {
  const before = workspaceOverride
  workspaceOverride = workspaceId
  try {
    return begin()
  } finally {
    workspaceOverride = before
  }
}

export function setCurrentWorkspace(workspaceId: string): void {
  const choice = { userId: getTokenUserId() ?? '', workspaceId }
  storeWindowChoice(choice)
  try {
    localStorage.setItem(workspaceKey, workspaceId)
    localStorage.setItem(choiceKey, JSON.stringify(choice))
  } catch {
    // If storage is full, new windows start with another workspace.
  }
}

export function clearCurrentWorkspace(): void {
  sessionStorage.removeItem(windowKey)
  localStorage.removeItem(workspaceKey)
  localStorage.removeItem(choiceKey)
}

function getWorkspaceForNewWindow(userId: string): string {
  const lastWorkspaceId = localStorage.getItem(workspaceKey) || personalWorkspace
  const choice = readChoice(localStorage, choiceKey)
  const isOfAnotherUser = choice?.workspaceId === lastWorkspaceId && choice.userId !== '' && choice.userId !== userId
  return isOfAnotherUser ? personalWorkspace : lastWorkspaceId
}

interface WorkspaceChoice {
  userId: string
  workspaceId: string
}

function storeWindowChoice(choice: WorkspaceChoice): void {
  sessionStorage.setItem(windowKey, JSON.stringify(choice))
}

function readChoice(storage: Storage, key: string): WorkspaceChoice | null {
  try {
    const choice = JSON.parse(storage.getItem(key) ?? 'null') as Partial<WorkspaceChoice> | null
    return choice?.workspaceId ? { userId: choice.userId ?? '', workspaceId: choice.workspaceId } : null
  } catch {
    return null
  }
}

/** Notifies other tabs by a storage event. The value is removed at once. */
export function pingOtherTabs(key: 'sorna-auth-changed' | 'sorna-logout-broadcast', reason = ''): void {
  localStorage.setItem(key, `${Date.now()}|${reason}`)
  localStorage.removeItem(key)
}

export function broadcastAuthChanged(reason?: string): void {
  try {
    pingOtherTabs('sorna-auth-changed', reason)
  } catch {
    // Without storage, other tabs can't be signed in.
  }
}

/** Reloads the current workspace after a note transfer. */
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
