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
import { dropMirrors, getServerScope, listSignedOutAccounts, markAccountSignedOut } from '../device/scope'
import { hasDeferredOrphanedDraft, hasOrphanedDrafts, queueOrphanedDrafts } from '../drafts/orphanedDrafts'
import { notesWithUnsentChanges } from '../drafts/unsent'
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
import { hasUnsentTextOfOthers } from '../reading/notesWithUnsentText'
import { forgetOnDevice, readSpaceListing, storeListing } from '../reading/spaceListing'
import { isCompleteNoteResponse } from '../saveChain/response'
import { listOrphanedSharedNotes, listWaitingSharedNotes } from '../shared/sharedNotes'
import { getCurrentUserId, isReady, setCurrentUser } from '../store/db'
import { forgetListings, listCachedWorkspaceIds } from '../store/listings'
import { deleteAllOf, getAllNotebooks, getAllTags, putNotebooks, putTags, setMeta } from '../store/lists'
import { deleteNotes, getAllNotes, putCompleteNoteUnlessOlder, putNoteListItems } from '../store/notes'
import { setOfflineSyncUser, startOfflineWorkspaceSync } from '../workspaceSync'

/*
 * Syncs this device with the server: sends queued changes, turns conflicts into copies, and pulls the lists. The engine
 * has no timer; it runs when it is called.
 */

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

const leftAgainDelay = 10_000
const maxCopyDelay = 2000
const forgettingTimeout = 3000
const forgettingDelay = 60_000
let state: SyncEngineState = 'idle'
let lastError: string | null = null
let lastSyncAt: number | null = null
/** The last run was successful, except for writes that were still queued at its end. */
let lacksWritesAlone = false
const summaryListeners = createListeners<[summary: SyncSummary]>()
let followsQueue = false
let memberships: readonly string[] | null = null
/** The device may still have data of a workspace that the user has left. */
let hasLeftSome = false
let pulling = Promise.resolve()
let nextPull: Promise<void> | null = null
let leftTimer: ReturnType<typeof setTimeout> | undefined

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
  if (!followsQueue) {
    followsQueue = true
    subscribeOfflineQueue((length) => {
      // The writes were sent outside of a run.
      if (lacksWritesAlone && length === 0) setSyncState('ready')
      else notifySummary()
    })
  }
  const leave = summaryListeners.add(listener)
  listener(getSyncSummary())
  return leave
}

function setSyncState(next: SyncEngineState, error: string | null = null): void {
  state = next
  lastError = error
  lacksWritesAlone = false
  notifySummary()
}

const notifySummary = () => summaryListeners.notify(getSyncSummary())

// ---- complete notes ----

/** Stores a complete note on the device. An older version never replaces a newer one. */
export async function cacheNoteContent(note: Note): Promise<void> {
  // The local copy must not contain unsent text: that is merged in each time the note is read.
  if (!isReady() || hasUnsentTextOfOthers(note)) return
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

/**
 * Sets the user's workspaces. `before`: the previous ones. Local data of workspaces that the user has left is deleted.
 */
export function setMemberships(workspaceIds: readonly string[], before: readonly string[] = []): void {
  const hasLeft = (memberships ?? before).some((id) => !workspaceIds.includes(id))
  memberships = workspaceIds
  if (!hasLeft) return
  hasLeftSome = true
  syncNow().catch((error) => console.error('[syncEngine] sync after leaving a workspace failed:', error))
}

/** Starts the offline download of whole workspaces when the browser is idle, so that it doesn't slow down the start. */
export function requestOfflineWorkspaceSync(force = false): void {
  const fail = (error: unknown) => console.error('[syncEngine] offline download failed:', error)
  whenIdle(() => startOfflineWorkspaceSync({ force }).catch(fail), maxCopyDelay, 0)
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
    await pullInTurn()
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

/**
 * Runs one pull at a time: on a slow connection, several at once would all load the same lists. Calls made before the
 * next pull has started share it.
 */
function pullInTurn(): Promise<void> {
  async function take(): Promise<void> {
    await Promise.allSettled([pulling])
    nextPull = null
    pulling = pullServerLists()
    return pulling
  }
  nextPull ??= take()
  return nextPull
}

/** Sets the state at the end of a run. Returns an error message if writes other than conflicts are still queued. */
function concludeRun(): string | null {
  const { pending, versionConflicts } = countWork()
  const error = pending > versionConflicts ? describePendingWrites(pending) : null
  const hasFailed = pending > versionConflicts + loadOfflineQueue().filter(isFeatureDisabledItem).length
  setSyncState(hasFailed ? 'error' : 'ready', hasFailed ? error : null)
  lacksWritesAlone = hasFailed
  return error
}

function describePendingWrites(pending: number): string {
  const flagged = listFailedQueueItems()
  const paused = flagged.filter((item) => item.blocked && !item.conflict).length
  const left = Math.max(0, pending - countVersionConflicts(flagged))
  return paused > 0 ? t('offline.sync.paused', { count: left, paused }) : t('offline.sync.pending', { count: left })
}

interface Listed {
  id: string
  workspaceId?: string | null
}

/**
 * Pulls the lists of the current workspace. Uses only lists from the server: with a local one, notes that it lacks
 * would be deleted.
 */
async function pullServerLists(): Promise<void> {
  const userId = getCurrentUserId()
  const workspace = getCurrentWorkspace()
  const isHere = (record: Listed) => (record.workspaceId || personalWorkspace) === workspace
  const [listing, tags] = await Promise.allSettled([readSpaceListing(workspace), listOnServer('tags', workspace)])
  if (getCurrentUserId() !== userId) throw new Error('offline')
  // Older servers have separate lists for folders and notes.
  const isOneByOne = listing.status === 'fulfilled' && listing.value === null
  const [notebooks, notes] = isOneByOne ? await pullOneByOne(workspace, isHere) : [listing, listing]
  if (listing.status === 'fulfilled' && listing.value) await storeListing(workspace, listing.value)
  if (tags.status === 'fulfilled') {
    await deleteAllOf('tags', missing(await getAllTags(), tags.value, isHere))
    await putTags(tags.value)
  }
  await dropLeftWorkspaces()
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

async function pullOneByOne(
  workspace: string,
  isHere: (record: Listed) => boolean,
): Promise<[PromiseSettledResult<Notebook[]>, PromiseSettledResult<NoteListItem[]>]> {
  const userId = getCurrentUserId()
  const isShared = (note: LocalNote) => !note.workspaceId && !!note.userId && note.userId !== userId
  // Notes created after this point may be missing from the server's response.
  const [localNotes, waitingBefore] = [(await getAllNotes()).filter(isHere), notesWithUnsentChanges()]
  const [notebooks, notes] = await Promise.allSettled([
    listOnServer('notebooks', workspace),
    listOnServer('notes', workspace),
  ])
  if (getCurrentUserId() !== userId) throw new Error('offline')
  if (notebooks.status === 'fulfilled') {
    await deleteAllOf('notebooks', missing(await getAllNotebooks(), notebooks.value, isHere))
    await putNotebooks(notebooks.value)
  }
  if (notes.status === 'fulfilled') {
    const waiting = notesWithUnsentChanges()
    const own = localNotes.filter((note) => !isShared(note) && !isLeft(note))
    const unlisted = [...missing(own, notes.value, isHere), ...(await findUnshared(localNotes.filter(isShared)))]
    const deleted = unlisted.filter((id) => !waiting.has(id) && !waitingBefore.has(id))
    await deleteNotes(deleted)
    if (deleted.length > 0) void forgetOnDevice(deleted)
    await putNoteListItems(notes.value)
  }
  return [notebooks, notes]
}

function isLeft({ workspaceId }: Listed): boolean {
  return (
    !!workspaceId && workspaceId !== personalWorkspace && memberships !== null && !memberships.includes(workspaceId!)
  )
}

/**
 * Returns the ids of notes that are no longer shared with the user. Notes shared by others aren't in the user's lists.
 */
async function findUnshared(notes: readonly LocalNote[]): Promise<string[]> {
  if (notes.length === 0) return []
  const shared = await listSharedIds()
  // Without a response, all of them may still be shared.
  return shared ? notes.filter(({ id }) => !shared.has(id)).map(({ id }) => id) : []
}

function missing(local: readonly Listed[], listed: readonly Listed[], isHere: (record: Listed) => boolean): string[] {
  const ids = new Set(listed.map(({ id }) => id))
  return local.filter((record) => isLeft(record) || (isHere(record) && !ids.has(record.id))).map(({ id }) => id)
}

/** Deletes the data of workspaces that the user has left, except notes that are still shared or have unsent changes. */
async function dropLeftWorkspaces(): Promise<void> {
  const known = await listCachedWorkspaceIds()
  if (!hasLeftSome && !known.some((workspaceId) => isLeft({ id: '', workspaceId }))) return
  const waiting = notesWithUnsentChanges()
  const left = (await getAllNotes()).filter(isLeft)
  const deleted = (await findUnshared(left)).filter((id) => !waiting.has(id))
  await deleteNotes(deleted)
  await deleteAllOf(
    'notebooks',
    (await getAllNotebooks()).filter(isLeft).map(({ id }) => id),
  )
  await forgetOnDevice(deleted)
  const userId = getCurrentUserId()
  if (userId) dropMirrors(userId, (workspaceId) => isLeft({ id: '', workspaceId }))
  hasLeftSome = left.some(({ id }) => waiting.has(id))
  if (!hasLeftSome) await forgetListings((workspaceId) => isLeft({ id: '', workspaceId }))
}

/** `isWished`: started by the user; also waits until the notes of all offline workspaces are downloaded. */
export async function syncNow({ isWished: isManual = false } = {}): Promise<SyncNowResult> {
  function answer(error: string | null): SyncNowResult {
    return {
      ok: error === null,
      ...countWork(),
      ...(lastSyncAt !== null && { lastSyncAt }),
      ...(error !== null && { error }),
    }
  }
  if (navigator.onLine === false) {
    setSyncState('error', 'offline')
    return answer('offline')
  }
  setSyncState('bootstrapping')
  const userId = getCurrentUserId()
  try {
    await deliverSharedNotes()
    if (countQueuedWrites() > 0) await replayOfflineQueue(replayTransport)
    await resolveConflicts()
    await pullInTurn()
    if (isManual) {
      const { state, lastError } = await startOfflineWorkspaceSync({ force: true, until: 'notes' })
      if (state === 'error') throw new Error(lastError ?? t('offline.sync.copyFailed'))
    } else requestOfflineWorkspaceSync()
    return answer(concludeRun())
  } catch (error) {
    console.error('[syncEngine] syncNow failed:', error)
    if (getCurrentUserId() === userId) setSyncState('error', messageOf(error))
    return answer(messageOf(error))
  }
}

export const sendQueue = () => replayOfflineQueue(replayTransport)

/**
 * Sends all unsent text. Call before the server processes many notes, for example for an export. Returns the ids of
 * notes whose text couldn't be sent.
 */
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
  clearTimeout(leftTimer)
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
  clearTimeout(leftTimer)
  leftTimer = setTimeout(() => void sendOrphanedTexts(), leftAgainDelay)
}

/**
 * Signs out and deletes the user's local data, except unsent text and the notes that it belongs to. If the page is
 * closed before that is complete, the next start continues.
 */
export async function leaveDevice(signOut: () => Promise<unknown>): Promise<void> {
  const userId = getCurrentUserId()
  const unsent = [...notesWithUnsentChanges(), ...listOrphanedSharedNotes().keys()]
  if (userId) markAccountSignedOut({ server: getServerScope(), userId, unsent })
  await signOut()
  teardown()
  await Promise.race([cleanUpSignedOutAccounts(), wait(forgettingTimeout)])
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
export function planToForgetOldTexts(): void {
  setTimeout(async () => (await import('../device/forgetAccounts')).forgetOldTexts(), forgettingDelay)
}

/** Disconnects the user. Local data is kept for the next sign-in. */
export function teardown(): void {
  setOfflineSyncUser(null)
  setCurrentUser(null)
  setSyncState('idle')
}
