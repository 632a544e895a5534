import { bearerRequest } from '@/api/bearerRequest'
import { realtimeClient } from '@/api/realtime'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import { listOnServer, listSharedIds } from '@/api/serverReads'
import type { LocalNote } from '@/api/services'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { createListeners } from '@/lib/listeners'
import { wait } from '@/lib/wait'
import { whenIdle } from '@/lib/whenIdle'
import { openNotes } from '@/shell/openNotes'
import { autoResolveVersionConflicts } from '../conflicts/resolve'
import { dropTaskCaches, getServerScope, listSignedOutAccounts, markAccountSignedOut } from '../device/scope'
import { hasDeferredOrphanedDraft, hasOrphanedDrafts, queueOrphanedDrafts } from '../drafts/orphanedDrafts'
import { notesWithUnsentChanges } from '../drafts/unsentText'
import {
  countQueuedWrites,
  isFeatureDisabledItem,
  isVersionConflictItem,
  listFailedQueueItems,
  loadOfflineQueue,
  type QueueFailure,
  subscribeOfflineQueue,
} from '../queue/items'
import { type QueueTransport, replayOfflineQueue } from '../queue/replay'
import { hasTextOfOtherWindows } from '../reading/notesWithUnsentText'
import { forgetOnDevice, readSpaceListing, storeListing } from '../reading/spaceListing'
import { isCompleteNoteResponse } from '../saveChain/response'
import { listOrphanedSharedNotes, listWaitingSharedNotes } from '../shared/sharedNotes'
import { getCurrentUserId, isReady, setCurrentUser } from '../store/db'
import { forgetListings, listCachedWorkspaceIds } from '../store/listings'
import { deleteRecords, getAllNotebooks, getAllTags, putNotebooks, putTags, setMeta } from '../store/lists'
import { deleteNotes, getAllNotes, putCompleteNoteUnlessOlder, putNoteListItems } from '../store/notes'
import { setOfflineSyncUser, startOfflineWorkspaceSync } from '../workspaceSync'

/* Sends queued changes, turns conflicts into copies, and pulls the lists. Has no timer: it runs when it is called. */

export type SyncEngineState = 'idle' | 'bootstrapping' | 'ready' | 'error'

export interface SyncSummary {
  state: SyncEngineState
  lastError: string | null
  /** Queued writes, conflicts included. */
  pending: number
  versionConflicts: number
  lastSyncAt: number | null
}

export interface SyncNowResult {
  ok: boolean
  pending: number
  versionConflicts: number
  lastSyncAt?: number
  error?: string
}

export const SYNC_SNAPSHOT_APPLIED_EVENT = 'sorna:sync-snapshot-applied'

// ---- state ----

const orphanedRetryDelay = 10_000
const maxDownloadDelay = 2000
const cleanupTimeout = 3000
const cleanupDelay = 60_000
let state: SyncEngineState = 'idle'
let lastError: string | null = null
let lastSyncAt: number | null = null
/** The last run was successful, except for writes that were still queued at its end. */
let hasOnlyUnsentWrites = false
const summaryListeners = createListeners<[summary: SyncSummary]>()
let isWatchingQueue = false
let memberships: readonly string[] | null = null
/** The device may still have data of a workspace that the user has left. */
let hasFormerSpaceData = false
let currentPull = Promise.resolve()
let nextPull: Promise<void> | null = null
let orphanedRetryTimer: ReturnType<typeof setTimeout> | undefined

export const getSyncSummary = (): SyncSummary => ({ state, lastError, ...countWork(), lastSyncAt })

function countWork(): { pending: number; versionConflicts: number } {
  return {
    pending: countQueuedWrites(),
    versionConflicts: countVersionConflicts(listFailedQueueItems()),
  }
}

const countVersionConflicts = (items: readonly QueueFailure[]) => items.filter(isVersionConflictItem).length

/** Calls the listener at once, and after every change. */
export function subscribeSyncSummary(listener: (summary: SyncSummary) => void): () => void {
  if (!isWatchingQueue) {
    isWatchingQueue = true
    subscribeOfflineQueue((length) => {
      // The writes were sent outside of a run.
      if (hasOnlyUnsentWrites && length === 0) setSyncState('ready')
      else notifySummary()
    })
  }
  const unsubscribe = summaryListeners.add(listener)
  listener(getSyncSummary())
  return unsubscribe
}

function setSyncState(next: SyncEngineState, error: string | null = null): void {
  state = next
  lastError = error
  hasOnlyUnsentWrites = false
  notifySummary()
}

const notifySummary = () => summaryListeners.notify(getSyncSummary())

// ---- complete notes ----

/** Stores a complete note on the device. An older version never replaces a newer one. */
export async function cacheNoteContent(note: Note): Promise<void> {
  // The local copy must not contain unsent text: that is merged in each time the note is read.
  if (!isReady() || hasTextOfOtherWindows(note)) return
  if (!isCompleteNoteDetail(note)) {
    const { id, version, userId, notebookId, content, contentText } = (note ?? {}) as Partial<Note>
    const found = { hasContent: typeof content === 'string', hasContentText: typeof contentText === 'string' }
    const details = { id, version, userId, notebookId, ...found }
    console.warn('[syncEngine] refused incomplete note detail cache write', details)
    return
  }
  try {
    await putCompleteNoteUnlessOlder(note)
  } catch (error) {
    console.error('[syncEngine] cacheNoteContent failed:', error)
  }
}

const isCompleteNoteDetail = (value: unknown): value is Note => isCompleteNoteResponse(value)

// ---- one run ----

/** `before`: the previous workspaces. Local data of workspaces that the user has left is deleted. */
export function setMemberships(workspaceIds: readonly string[], before: readonly string[] = []): void {
  const hasLeft = (memberships ?? before).some((id) => !workspaceIds.includes(id))
  memberships = workspaceIds
  if (!hasLeft) return
  hasFormerSpaceData = true
  syncNow().catch((error) => console.error('[syncEngine] sync after leaving a workspace failed:', error))
}

/** Starts the offline download of whole workspaces when the browser is idle, so that it doesn't slow down the start. */
export function requestOfflineWorkspaceSync(force = false): void {
  const fail = (error: unknown) => console.error('[syncEngine] offline download failed:', error)
  whenIdle(() => startOfflineWorkspaceSync({ force }).catch(fail), maxDownloadDelay, 0)
}

/** The first run after a user has signed in. */
export async function bootstrap(user: { id: string }): Promise<void> {
  setOfflineSyncUser(user.id)
  setCurrentUser(user.id)
  if (navigator.onLine === false) {
    setSyncState('ready')
    return
  }
  setSyncState('bootstrapping')
  try {
    await deliverSharedNotes()
    if (countQueuedWrites() > 0) {
      await replayOfflineQueue(replayTransport).catch((error) =>
        console.error('[syncEngine] flush offline queue before pull failed:', error),
      )
    }
    await resolveConflicts()
    await schedulePull()
    if (getCurrentUserId() !== user.id) return
    requestOfflineWorkspaceSync()
    concludeRun()
  } catch (error) {
    console.error('[syncEngine] bootstrap failed:', error)
    if (getCurrentUserId() === user.id) setSyncState('error', messageOf(error))
  }
}

const replayTransport: QueueTransport = async (path, method, body) => {
  const answer = await bearerRequest(path, method, body)
  // Store the note before the text is removed from the queue, so that it is available offline at any time.
  if (answer.ok && isCompleteNoteDetail(answer.data)) await cacheNoteContent(answer.data)
  return answer
}

/** Runs before the queue is sent: text that a shared document doesn't accept is added to the queue. */
async function deliverSharedNotes(): Promise<void> {
  if (listOrphanedSharedNotes().size === 0) return
  try {
    await (await import('../shared/deliver')).deliverSharedNotes()
  } catch (error) {
    console.warn('[syncEngine] shared notes not delivered:', error)
  }
}

async function resolveConflicts(): Promise<void> {
  if (countQueuedWrites() === 0) return
  const { attempted, resolved, failed, failures } = await autoResolveVersionConflicts()
  if (failed === 0) return
  const outcome = { attempted, resolved, failures }
  console.warn('[syncEngine] automatic server-version conflict resolution incomplete', outcome)
}

/** One pull at a time, since several would load the same lists. Calls made before the next one has started share it. */
function schedulePull(): Promise<void> {
  async function runNextPull(): Promise<void> {
    await Promise.allSettled([currentPull])
    nextPull = null
    currentPull = pullServerLists()
    return currentPull
  }
  nextPull ??= runNextPull()
  return nextPull
}

/** Sets the state at the end of a run. Returns an error message if writes other than conflicts are still queued. */
function concludeRun(): string | null {
  const { pending, versionConflicts } = countWork()
  const error = pending > versionConflicts ? describePendingWrites(pending) : null
  const hasFailed = pending > versionConflicts + loadOfflineQueue().filter(isFeatureDisabledItem).length
  setSyncState(hasFailed ? 'error' : 'ready', hasFailed ? error : null)
  hasOnlyUnsentWrites = hasFailed
  return error
}

function describePendingWrites(pending: number): string {
  const flagged = listFailedQueueItems()
  const paused = flagged.filter((item) => item.blocked && !item.conflict).length
  const count = Math.max(0, pending - countVersionConflicts(flagged))
  return paused > 0 ? t('offline.sync.paused', { count, paused }) : t('offline.sync.pending', { count })
}

interface WorkspaceRecord {
  id: string
  workspaceId?: string | null
}

/** Uses only lists from the server: with a local one, notes that it lacks would be deleted. */
async function pullServerLists(): Promise<void> {
  const userId = getCurrentUserId()
  const workspace = getCurrentWorkspace()
  const isInWorkspace = (record: WorkspaceRecord) => (record.workspaceId || personalWorkspace) === workspace
  const [listing, tags] = await Promise.allSettled([readSpaceListing(workspace), listOnServer('tags', workspace)])
  if (getCurrentUserId() !== userId) throw new Error('offline')
  // Older servers have separate lists for folders and notes.
  const hasSeparateLists = listing.status === 'fulfilled' && listing.value === null
  const [notebooks, notes] = hasSeparateLists ? await pullSeparateLists(workspace, isInWorkspace) : [listing, listing]
  if (listing.status === 'fulfilled' && listing.value) await storeListing(workspace, listing.value)
  if (tags.status === 'fulfilled') {
    await deleteRecords('tags', findMissing(await getAllTags(), tags.value, isInWorkspace))
    await putTags(tags.value)
  }
  await dropFormerWorkspaces()
  const reasons = [notebooks, notes, tags].map((list) => (list.status === 'rejected' ? list.reason : null))
  // Without a connection, all requests have failed for the same reason.
  if (reasons.every((reason) => reason instanceof TypeError)) throw reasons[0]
  const failures = [
    ['offline.sync.notebooks', 'notebooks', notebooks],
    ['offline.sync.notes', 'notes list', notes],
    ['offline.sync.tags', 'tags', tags],
  ] as const
  const parts = failures.flatMap(([key, name, { status, ...outcome }]) => {
    if (status === 'fulfilled') return []
    const { reason } = outcome as { reason: unknown }
    // Notes are disabled in this workspace: there is nothing to pull.
    if (codeOf(reason) === 'FEATURE_DISABLED') return []
    console.warn(`[syncEngine] pull ${name} failed:`, reason)
    return [t(key, { error: messageOf(reason) })]
  })
  if (parts.length > 0) throw new Error(t('offline.sync.incomplete', { parts: parts.join(t('offline.sync.between')) }))
  lastSyncAt = Date.now()
  await setMeta({ lastSyncAt })
  notifySummary()
  announce(SYNC_SNAPSHOT_APPLIED_EVENT, { lastSyncAt, notesPulled: true, notebooksPulled: true, tagsPulled: true })
}

async function pullSeparateLists(
  workspace: string,
  isInWorkspace: (record: WorkspaceRecord) => boolean,
): Promise<[PromiseSettledResult<Notebook[]>, PromiseSettledResult<NoteListItem[]>]> {
  const userId = getCurrentUserId()
  const isShared = (note: LocalNote) => !note.workspaceId && !!note.userId && note.userId !== userId
  // Notes created after this point may be missing from the server's response.
  const [localNotes, waitingBefore] = [(await getAllNotes()).filter(isInWorkspace), notesWithUnsentChanges()]
  const [notebooks, notes] = await Promise.allSettled([
    listOnServer('notebooks', workspace),
    listOnServer('notes', workspace),
  ])
  if (getCurrentUserId() !== userId) throw new Error('offline')
  if (notebooks.status === 'fulfilled') {
    await deleteRecords('notebooks', findMissing(await getAllNotebooks(), notebooks.value, isInWorkspace))
    await putNotebooks(notebooks.value)
  }
  if (notes.status === 'fulfilled') {
    const waiting = notesWithUnsentChanges()
    const ownNotes = localNotes.filter((note) => !isShared(note) && !isInFormerWorkspace(note))
    const unlisted = [
      ...findMissing(ownNotes, notes.value, isInWorkspace),
      ...(await findUnshared(localNotes.filter(isShared))),
    ]
    const deleted = unlisted.filter((id) => !waiting.has(id) && !waitingBefore.has(id))
    await deleteNotes(deleted)
    if (deleted.length > 0) void forgetOnDevice(deleted)
    await putNoteListItems(notes.value)
  }
  return [notebooks, notes]
}

function isInFormerWorkspace({ workspaceId }: WorkspaceRecord): boolean {
  return (
    !!workspaceId && workspaceId !== personalWorkspace && memberships !== null && !memberships.includes(workspaceId!)
  )
}

/** Ids of notes that are no longer shared with the user. The user's lists don't contain notes shared by others. */
async function findUnshared(notes: readonly LocalNote[]): Promise<string[]> {
  if (notes.length === 0) return []
  const shared = await listSharedIds()
  // Without a response, all of them may still be shared.
  return shared ? notes.filter(({ id }) => !shared.has(id)).map(({ id }) => id) : []
}

function findMissing(
  local: readonly WorkspaceRecord[],
  listed: readonly WorkspaceRecord[],
  isInWorkspace: (record: WorkspaceRecord) => boolean,
): string[] {
  const ids = new Set(listed.map(({ id }) => id))
  return local
    .filter((record) => isInFormerWorkspace(record) || (isInWorkspace(record) && !ids.has(record.id)))
    .map(({ id }) => id)
}

/** Deletes the data of workspaces that the user has left, except notes that are still shared or have unsent changes. */
async function dropFormerWorkspaces(): Promise<void> {
  const workspaceIds = await listCachedWorkspaceIds()
  if (!hasFormerSpaceData && !workspaceIds.some((workspaceId) => isInFormerWorkspace({ id: '', workspaceId }))) return
  const waiting = notesWithUnsentChanges()
  const notes = (await getAllNotes()).filter(isInFormerWorkspace)
  const deleted = (await findUnshared(notes)).filter((id) => !waiting.has(id))
  await deleteNotes(deleted)
  await deleteRecords(
    'notebooks',
    (await getAllNotebooks()).filter(isInFormerWorkspace).map(({ id }) => id),
  )
  await forgetOnDevice(deleted)
  const userId = getCurrentUserId()
  if (userId) dropTaskCaches(userId, (workspaceId) => isInFormerWorkspace({ id: '', workspaceId }))
  hasFormerSpaceData = notes.some(({ id }) => waiting.has(id))
  if (!hasFormerSpaceData) await forgetListings((workspaceId) => isInFormerWorkspace({ id: '', workspaceId }))
}

/** `isWished`: started by the user; also waits until the notes of all offline workspaces are downloaded. */
export async function syncNow({ isWished: isManual = false } = {}): Promise<SyncNowResult> {
  function createResult(error: string | null): SyncNowResult {
    return {
      ok: error === null,
      ...countWork(),
      ...(lastSyncAt !== null && { lastSyncAt }),
      ...(error !== null && { error }),
    }
  }
  if (navigator.onLine === false) {
    setSyncState('error', 'offline')
    return createResult('offline')
  }
  setSyncState('bootstrapping')
  const userId = getCurrentUserId()
  try {
    await deliverSharedNotes()
    if (countQueuedWrites() > 0) await replayOfflineQueue(replayTransport)
    await resolveConflicts()
    await schedulePull()
    if (isManual) {
      const { state, lastError } = await startOfflineWorkspaceSync({ force: true, until: 'notes' })
      if (state === 'error') throw new Error(lastError ?? t('offline.sync.copyFailed'))
    } else requestOfflineWorkspaceSync()
    return createResult(concludeRun())
  } catch (error) {
    console.error('[syncEngine] syncNow failed:', error)
    if (getCurrentUserId() === userId) setSyncState('error', messageOf(error))
    return createResult(messageOf(error))
  }
}

export const sendQueue = () => replayOfflineQueue(replayTransport)

/** Call before the server processes many notes, such as for an export. Returns the ids of notes that weren't sent. */
export async function sendWaitingNotes(): Promise<ReadonlySet<string>> {
  await openNotes.flushAllEdits()
  try {
    if (countQueuedWrites() > 0 && navigator.onLine !== false) {
      await deliverSharedNotes()
      await replayOfflineQueue(replayTransport)
    }
  } catch (error) {
    console.warn('[syncEngine] waiting notes not sent:', error)
  }
  const queued = loadOfflineQueue().flatMap(({ noteId, type }) => (type === 'deleteNote' ? [] : noteId))
  return new Set([...queued, ...listWaitingSharedNotes()])
}

/** Sends text that closed windows have left in drafts and in local documents of shared notes. */
export async function sendOrphanedTexts(): Promise<void> {
  clearTimeout(orphanedRetryTimer)
  // Without a WebSocket, the documents aren't sent now; the next sync uses requests.
  if (realtimeClient.isOpen()) await deliverSharedNotes()
  if (!hasOrphanedDrafts() || navigator.onLine === false) return
  try {
    if (hasDeferredOrphanedDraft()) await replayOfflineQueue(replayTransport)
    if (await queueOrphanedDrafts()) await replayOfflineQueue(replayTransport)
    if (!hasDeferredOrphanedDraft()) return
  } catch (error) {
    console.warn('[syncEngine] drafts of closed windows still wait:', error)
  }
  clearTimeout(orphanedRetryTimer)
  orphanedRetryTimer = setTimeout(() => void sendOrphanedTexts(), orphanedRetryDelay)
}

/**
 * Signs out and deletes the user's local data, except unsent text and the notes that it belongs to. If the page is
 * closed before that is complete, the next start continues.
 */
export async function signOutAndDeleteLocalData(signOut: () => Promise<unknown>): Promise<void> {
  const userId = getCurrentUserId()
  const unsent = [...notesWithUnsentChanges(), ...listOrphanedSharedNotes().keys()]
  if (userId) markAccountSignedOut({ server: getServerScope(), userId, unsent })
  await signOut()
  teardown()
  await Promise.race([cleanUpSignedOutAccounts(), wait(cleanupTimeout)])
}

export async function cleanUpSignedOutAccounts(): Promise<void> {
  if (listSignedOutAccounts().length === 0) return
  try {
    await (await import('../device/forgetAccounts')).forgetSignedOutAccounts()
  } catch (error) {
    console.warn('[syncEngine] copies of an account that has left stay until the next start:', error)
  }
}

/** Deletes old merge bases once per session, some time after the start. */
export function scheduleOldTextCleanup(): void {
  setTimeout(async () => (await import('../device/forgetAccounts')).forgetOldTexts(), cleanupDelay)
}

/** Disconnects the user. Local data is kept for the next sign-in. */
export function teardown(): void {
  setOfflineSyncUser(null)
  setCurrentUser(null)
  setSyncState('idle')
}
