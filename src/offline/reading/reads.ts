import { exposeOfflineAttachments } from '@/api/attachmentAccess'
import { getUnansweredDuration } from '@/api/callServer'
import { classifyFailure } from '@/api/failures'
import type { Note } from '@/api/records'
import type { LocalNote, OfflineReadHooks } from '@/api/services'
import { getCurrentWorkspace } from '@/api/session'
import { isTrashed, toNoteListItem } from '@/api/spaceListing'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { isServerOffline } from '@/lib/serverOffline'
import { confirmDrafts, withConfirmedText } from '../drafts/drafts'
import { rememberServerText } from '../mergeBase/ancestry'
import { flushMergeBase } from '../mergeBase/mergeBases'
import { clearOfflineSnapshot, recordOfflineNoteSnapshot } from '../mergeBase/snapshots'
import { isCreationQueued, isVersionConflictItem, loadOfflineQueue, type OfflineQueueItem } from '../queue/items'
import { isReady } from '../store/db'
import { getAllNotes, getNote, isNoteDetailCached, putTextUnlessOlder } from '../store/notes'
import { localNoteWithUnsentText, serverNoteWithUnsentText } from './notesWithUnsentText'
import { recallSpaceListing } from './spaceListing'

/* Reads ask the server first. The local copy is used if the server can't be reached or doesn't respond in time. */

let showsOfflineData = false
/** The local copy is shown after this time (ms) without a response. */
const responseTimeout = 1000
const minResponseTimeout = 200 // ms: the server may be busy with another long request

export function setOfflineDataMode(on: boolean): void {
  showsOfflineData = on
}

/** Whether the page shows data that came from this device. */
export const isOfflineDataMode = () => showsOfflineData || navigator.onLine === false

export async function readWithOfflineFallback<T>(
  network: () => Promise<T>,
  local: () => Promise<T>,
  { onOnline, onFallback, onSlowResponse }: OfflineReadHooks<T> = {},
): Promise<T> {
  async function sendRequest(): Promise<T> {
    const answer = await network()
    showsOfflineData = false
    isServerOffline.set(false)
    onOnline?.(answer)
    return answer
  }
  let copy: T | null = null
  let failure: unknown
  if (navigator.onLine !== false || !isReady()) {
    const response = sendRequest()
    try {
      copy = await readCopyIfLate(response, local, !!onSlowResponse)
      if (copy === null) return await response
      // Report the late response only after the caller has shown the copy.
      if (onSlowResponse) setTimeout(onSlowResponse, 0, response)
    } catch (error) {
      if (isFinalRefusal(error) || !isReady()) throw error
      failure = error
    }
  }
  showsOfflineData = true
  const answer =
    copy ??
    (await local().catch((error) => {
      // If the server responded with an error, report that, not the missing local copy.
      throw failure === undefined || failure instanceof TypeError ? error : failure
    }))
  onFallback?.(answer)
  return answer
}

/**
 * Returns the local copy if the server doesn't respond in time, or null if it has responded or failed, or if there is
 * no copy. A caller that can't use a late response waits for it, unless the server is considered offline.
 */
async function readCopyIfLate<T>(
  response: Promise<T>,
  local: () => Promise<T>,
  canUseLateResponse: boolean,
): Promise<T | null> {
  let isLate = await (canUseLateResponse ? isServerSlow(response) : isServerUnreachable(response))
  for (; isLate; isLate = await isResponseLate(response)) {
    const copy = isReady() ? await local().catch(() => null) : null
    // If there is no local data, a slow server may still have some.
    const isEmpty = copy === null || (Array.isArray(copy) && copy.length === 0)
    if (!isEmpty || isServerOffline.get()) return copy
  }
  return null
}

/** Resolves to whether the server hasn't responded in time, so that the local copy should be shown. */
export function isServerSlow(response: Promise<unknown>): Promise<boolean> {
  return isResponseLate(
    response,
    isServerOffline.get() ? 0 : Math.max(minResponseTimeout, responseTimeout - getUnansweredDuration()),
  )
}

/** Like `isServerSlow`, for callers that can't use a late response. */
function isServerUnreachable(response: Promise<unknown>): Promise<boolean> {
  return isResponseLate(response, isServerOffline.get() ? responseTimeout : undefined)
}

/** For features with their own local copies: rejects soon if the server is considered offline. */
export async function rejectIfServerOffline<T>(response: Promise<T>): Promise<T> {
  if (await isServerUnreachable(response)) throw new TypeError('offline')
  return response
}

/** Resolves to true after `timeout` ms without a response, or once the server is considered offline. */
function isResponseLate(response: Promise<unknown>, timeout?: number): Promise<boolean> {
  return new Promise((resolve) => {
    function end(isLate: boolean): void {
      clearTimeout(timer)
      stop()
      resolve(isLate)
    }
    const timer = timeout === undefined ? undefined : setTimeout(end, timeout, true)
    const stop = isServerOffline.subscribe(() => isServerOffline.get() && end(true))
    response.then(
      () => end(false),
      () => end(false),
    )
  })
}

/** Whether the server's refusal is final: a deleted or forbidden note must not be shown from a local copy. */
const isFinalRefusal = (error: unknown) => statusOf(error) === 401 || classifyFailure(error) === 'rejected'

/** Returns the newest text of the note that the server has confirmed, and stores it. */
export function keepConfirmed(copy: Note): Note {
  const newest = withConfirmedText(copy)
  if (newest !== copy) void putTextUnlessOlder(newest)
  return newest
}

export async function getLocalNotesWithUnsentText(): Promise<LocalNote[]> {
  const queue = loadOfflineQueue()
  const deleted = new Set(queue.flatMap(({ type, noteId }) => (type === 'deleteNote' ? noteId : [])))
  const stored = await getAllNotes()
  const storedIds = new Set(stored.map(({ id }) => id))
  const trashed = (await listTrash()).filter(({ id }) => !storedIds.has(id) && !deleted.has(id))
  const notes = [...stored, ...trashed]
  const waiting = queue.filter((item) => item.type !== 'deleteNote' && !isVersionConflictItem(item))
  if (waiting.length === 0) return notes
  function applyQueuedWrite(note: LocalNote, { body, writtenAt, enqueuedAt }: OfflineQueueItem): LocalNote {
    return {
      ...note,
      ...body,
      id: note.id,
      version: note.version,
      content: note.content,
      updatedAt: new Date(writtenAt ?? enqueuedAt).toISOString(),
    }
  }
  return notes.map((note) => waiting.filter(({ noteId }) => noteId === note.id).reduce(applyQueuedWrite, note))
}

export async function getNewNotes(): Promise<LocalNote[]> {
  const created = loadOfflineQueue().filter(({ type }) => type === 'createNote')
  const notes = await Promise.all(created.map(({ noteId }) => getNote(noteId)))
  return notes.filter((note) => !!note)
}

/** Lists trashed notes from the stored listing. Their texts aren't kept on the device. */
async function listTrash(): Promise<LocalNote[]> {
  const [workspacePart] = (await recallSpaceListing(getCurrentWorkspace()))?.parts ?? []
  if (!workspacePart) return []
  const notes = [...workspacePart.notes.values()].filter(isTrashed)
  return notes.map((note) => ({ ...toNoteListItem(workspacePart, note), content: '', __detailCached: false }))
}

/** Reads the note from the server, or from the local copy if that takes too long; both with all unsent text. */
export async function getNoteOfflineFirst(noteId: string, network: () => Promise<Note>): Promise<Note> {
  async function sendRequest(): Promise<Note> {
    const answer = await network()
    clearOfflineSnapshot(noteId)
    flushMergeBase(noteId)
    rememberServerText(answer)
    confirmDrafts(noteId, answer, undefined, answer)
    return serverNoteWithUnsentText(answer)
  }
  const readCopy = async () => localNoteWithUnsentText(await readLocalNote(noteId))
  // The server doesn't know a note whose creation is still queued.
  const newNote = isCreationQueued(noteId) ? await readCopy().catch(() => null) : null
  const note =
    newNote ?? (await readWithOfflineFallback<Note>(sendRequest, readCopy, { onFallback: recordOfflineNoteSnapshot }))
  try {
    await exposeOfflineAttachments(noteId)
  } catch (error) {
    console.warn('[offlineRead] hydrate cached attachments failed', error)
  }
  return note
}

async function readLocalNote(noteId: string): Promise<Note> {
  const note = await getNote(noteId)
  if (!note) throw new Error(t('offline.store.noteMissing'))
  if (isNoteDetailCached(note)) return keepConfirmed(note as Note)
  // The note was changed elsewhere: show the previous text, with its own version.
  const { __earlier, ...row } = note
  if (!__earlier) throw new Error(t('offline.store.noteIncomplete'))
  return keepConfirmed({ ...row, ...__earlier })
}
