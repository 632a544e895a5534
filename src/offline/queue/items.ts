import type { NoteWriteKind, OfflineWrite } from '@/api/services'
import { statusOf } from '@/lib/errors'
import { createListeners } from '@/lib/listeners'
import { getOfflineScope, isAnonymousScope } from '../device/scope'
import { readJson, removeKey, storeText } from '../device/storageQuota'
import { hasContentFields } from '../mergeBase/ancestry'
import type { Ancestry, NotePayload, TextFingerprints } from '../mergeBase/ancestryRecords'
import { countWaitingSharedNotes, onSharedNotesChange, sharedMarkerPrefix } from '../shared/sharedNotes'

export interface QueueFailure {
  /** The server refused the text because it has a newer one. Never sent again; it becomes a conflict copy. */
  conflict?: boolean
  /** Automatic replay has stopped for this item. */
  blocked?: boolean
  retryable?: boolean
  errorCode?: string
  serverVersion?: number
  failedAt?: number
  lastAttemptAt?: number
  lastHttpStatus?: number
  message?: string
}

export interface OfflineQueueItem extends Omit<OfflineWrite, 'body' | 'why'>, QueueFailure {
  /** Also the idempotency key of its requests. */
  id: string
  body: Record<string, unknown> | null
  enqueuedAt: number
  /** When the newest write was merged in. */
  writtenAt: number
  retryCount: number
  /** The page that wrote the text. */
  page?: string
  ancestry?: Ancestry
  /** A create request that later writes were merged into. */
  merged?: boolean
  /** The conflict copy of an earlier version of this text. */
  copy?: ConflictCopy
}

/** A conflict copy created on this device. Earlier clients stored the fingerprints of its only text on the copy. */
export interface ConflictCopy extends TextFingerprints {
  id: string
  /** Fingerprints of all texts that were sent to it, even if the response was lost. */
  made?: TextFingerprints[]
  /** Number of blocks kept from the author's earlier conflicts. Unknown before the first response. */
  kept?: number
}

const queueStorageKey = 'sorna-offline-queue'
const maxAge = 7 * 86_400_000
export const maxRetry = 10
const featureDisabledCode = 'FEATURE_DISABLED'
const seenNoteIds = new Set<string>()
const listeners = createListeners<[length: number]>()
type Items = readonly OfflineQueueItem[]
const localChangeListeners = createListeners<[before: Items, after: Items, scope: string]>()

export const queueKey = (scope = getOfflineScope()) => `${queueStorageKey}:v2:${scope}`

export const newQueueItemId = () => `oq_${Date.now()}_${Math.random().toString(36).slice(2, 10)}`

/** Text never expires: its version protects newer text. Other changes expire after a week, as they may be outdated. */
export function isExpired(item: OfflineQueueItem): boolean {
  if (hasContentFields(item.body)) return false
  return Date.now() - Math.max(item.enqueuedAt, item.writtenAt ?? 0) >= maxAge
}

export function isVersionConflictItem(item: QueueFailure): boolean {
  return !!item.conflict || item.errorCode === 'VERSION_CONFLICT'
}

/** Notes are disabled in its workspace. The item is retried like any other until they are enabled. */
export const isFeatureDisabledItem = ({ errorCode }: QueueFailure) => errorCode === featureDisabledCode

export function markFeatureDisabled(noteId: string, scope?: string): void {
  const isAffected = (item: OfflineQueueItem) =>
    item.noteId === noteId && !item.blocked && !isFeatureDisabledItem(item) && !isVersionConflictItem(item)
  changeQueue((items) => {
    if (!items.some(isAffected)) return null
    return items.map((item) => (isAffected(item) ? { ...item, errorCode: featureDisabledCode, retryCount: 0 } : item))
  }, scope)
}

export function queuedPayloadOf(item: OfflineQueueItem): Omit<NotePayload, 'version'> {
  const fields = ['title', 'content', 'contentText', 'contentFormat'] as const
  return Object.fromEntries(
    fields.flatMap((name) => (typeof item.body?.[name] === 'string' ? [[name, item.body[name]]] : [])),
  )
}

/** A key to check whether an item was changed since its request was sent. */
export const payloadKey = (item: OfflineQueueItem) => JSON.stringify(item.body ?? null)

export function stripQueueFailureFields(item: OfflineQueueItem): OfflineQueueItem {
  const {
    conflict: _conflict,
    blocked: _blocked,
    retryable: _retryable,
    errorCode: _errorCode,
    serverVersion: _serverVersion,
    failedAt: _failedAt,
    lastAttemptAt: _lastAttemptAt,
    lastHttpStatus: _lastHttpStatus,
    message: _message,
    ...fresh
  } = item
  return fresh
}

export function loadOfflineQueue(scope = getOfflineScope()): OfflineQueueItem[] {
  const stored = readQueue(queueKey(scope))
  const items = stored.length > 0 ? stored : adoptUnscopedQueue(scope)
  for (const { noteId } of items) seenNoteIds.add(noteId)
  return items
}

function readQueue(key: string): OfflineQueueItem[] {
  const items = readJson<unknown>(key)
  if (!Array.isArray(items)) return []
  // Earlier clients stored the text of a failed write twice, and no `writtenAt`.
  return items.map(({ localPayload: _copy, ...item }: OfflineQueueItem & { localPayload?: unknown }) => ({
    ...item,
    writtenAt: item.writtenAt ?? item.enqueuedAt,
  }))
}

/** Whether queued changes of the note were sent since the last call: copies read before are outdated. */
export function hasLeftQueue(noteId: string): boolean {
  return !loadOfflineQueue().some((item) => item.noteId === noteId) && seenNoteIds.delete(noteId)
}

/** Earlier clients had one queue for all users. The first user to sign in takes it over, so that it is sent. */
function adoptUnscopedQueue(scope: string): OfflineQueueItem[] {
  if (isAnonymousScope(scope)) return []
  const items = readQueue(queueStorageKey)
  if (items.length === 0 || !persistQueue(items, scope)) return []
  removeKey(queueStorageKey)
  return items
}

/** Returns false if storage is full; the previous queue is kept then. */
export function persistQueue(items: readonly OfflineQueueItem[], scope = getOfflineScope()): boolean {
  if (items.length === 0) {
    removeKey(queueKey(scope))
    return true
  }
  try {
    storeText(queueKey(scope), JSON.stringify(items), items)
    return true
  } catch (error) {
    console.error('[offlineQueue] persistQueue failed:', error)
    return false
  }
}

/** Includes collaboratively edited notes with unsent text, which aren't in the queue: each counts as one. */
export const countQueuedWrites = () => loadOfflineQueue().length + countWaitingSharedNotes()

/** Whether the server doesn't know the note yet. */
export const isCreationQueued = (noteId: string) =>
  loadOfflineQueue().some((item) => item.noteId === noteId && item.type === 'createNote')

export function listFailedQueueItems(): OfflineQueueItem[] {
  return loadOfflineQueue().filter(
    (item) => isVersionConflictItem(item) || item.blocked || !!item.errorCode || item.retryCount > 0,
  )
}

// ---- listeners ----

export function notifyQueueListeners(): void {
  const length = countQueuedWrites()
  listeners.notify(length)
}

/** Listeners are called after every change, including those of other windows. */
export const subscribeOfflineQueue = listeners.add

export function notifyOnChangesInOtherWindows(): void {
  onSharedNotesChange(notifyQueueListeners)
  window.addEventListener('storage', ({ key }) => {
    if (key === null || key === queueKey() || key.startsWith(sharedMarkerPrefix)) notifyQueueListeners()
  })
}

export const onLocalQueueChange = localChangeListeners.add

/** Atomic within this page; for other windows, see `lostChanges.ts`. Returns whether a change was made and stored. */
export function changeQueue(
  change: (items: readonly OfflineQueueItem[]) => OfflineQueueItem[] | null,
  scope = getOfflineScope(),
): boolean {
  const items = loadOfflineQueue(scope)
  const changed = change(items)
  if (!changed) return false
  const isStored = persistQueue(changed, scope)
  if (!isStored) return false
  localChangeListeners.notify(items, changed, scope)
  notifyQueueListeners()
  return true
}

export function patchQueueItem(id: string, fields: Partial<OfflineQueueItem>, scope?: string): boolean {
  return changeQueue((items) => {
    if (!items.some((item) => item.id === id)) return null
    return items.map((item) => (item.id === id ? { ...item, ...fields } : item))
  }, scope)
}

export function removeQueueItem(id: string, scope?: string): boolean {
  return changeQueue((items) => {
    const rest = items.filter((item) => item.id !== id)
    return rest.length === items.length ? null : rest
  }, scope)
}

export function removeQueuedWritesForNotes(noteIds: readonly string[]): number {
  let removed = 0
  changeQueue((items) => {
    const rest = items.filter(({ noteId }) => !noteIds.includes(noteId))
    removed = items.length - rest.length
    return removed > 0 ? rest : null
  })
  return removed
}

export function clearOfflineQueue(): void {
  changeQueue(() => [])
}

// ---- which requests are queued ----

export function classifyNoteWrite(path: string, method: string): NoteWriteKind | null {
  const verb = method.toUpperCase()
  if (verb === 'POST') return path === '/notes' ? 'createNote' : null
  if (!isNoteRoute(path)) return null
  return verb === 'PUT' ? 'updateNote' : verb === 'DELETE' ? 'deleteNote' : null
}

const isNoteRoute = (path: string) => /^\/notes\/[^/]+$/.test(path)

export function shouldQueueOffline(path: string, method: string, error: unknown): boolean {
  if (!['POST', 'PUT', 'DELETE'].includes(method.toUpperCase())) return false
  if (path !== '/notes' && !isNoteRoute(path)) return false
  if (statusOf(error) === 404) return isCreationQueued(path.slice(path.lastIndexOf('/') + 1))
  return isNetworkLikeError(error) || (statusOf(error) ?? 0) >= 500
}

function isNetworkLikeError(error: unknown): boolean {
  if (!error) return false
  const { name, message, status } = error as { name?: string; message?: string; status?: number }
  if (error instanceof TypeError || name === 'TypeError') return true
  if (name === 'AbortError' || status) return false
  return /fetch|network|err_/i.test(message ?? '')
}
