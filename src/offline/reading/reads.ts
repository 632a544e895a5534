import { exposeOfflineAttachments } from '@/api/attachmentAccess'
import type { Note } from '@/api/records'
import type { LocalNote, OfflineReadHooks } from '@/api/services'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { confirmDrafts, withConfirmedText } from '../drafts/drafts'
import { learnServerText } from '../origin/ancestry'
import { keepDueBase } from '../origin/grownFrom'
import { clearOfflineSnapshot, recordOfflineNoteSnapshot } from '../origin/snapshots'
import { isVersionConflictItem, loadOfflineQueue, type OfflineQueueItem } from '../queue/items'
import { isReady } from '../store/db'
import { getAllNotes, getNote, isNoteDetailCached, putTextUnlessOlder } from '../store/notes'
import { asWritten, withWaiting } from './asWritten'

/*
 * Reads ask the server first; the copy on this device answers when the server can't.
 */

let showsOfflineData = false

export function setOfflineDataMode(on: boolean): void {
  showsOfflineData = on
}

/** Whether the page shows data that came from this device. */
export const isOfflineDataMode = () => showsOfflineData || navigator.onLine === false

export async function readWithOfflineFallback<T>(
  network: () => Promise<T>,
  local: () => Promise<T>,
  { onOnline, onFallback }: OfflineReadHooks<T> = {},
): Promise<T> {
  if (navigator.onLine !== false || !isReady()) {
    try {
      const answer = await network()
      showsOfflineData = false
      onOnline?.(answer)
      return answer
    } catch (error) {
      if (isVerdict(error) || !isReady()) throw error
    }
  }
  showsOfflineData = true
  const answer = await local()
  onFallback?.(answer)
  return answer
}

/** The server answered, and the answer stands: a deleted or forbidden note is not to be shown from a copy. */
function isVerdict(error: unknown): boolean {
  const status = statusOf(error) ?? 0
  return status >= 400 && status < 500 && status !== 408 && status !== 429
}

/** The newest text of the note that the server is known to have held. */
export function keepConfirmed(copy: Note): Note {
  const newest = withConfirmedText(copy)
  if (newest !== copy) void putTextUnlessOlder(newest)
  return newest
}

/** The notes of this device as their writer knows them: what waits for the server counts as done. */
export async function getAllNotesAsWritten(): Promise<LocalNote[]> {
  const notes = await getAllNotes()
  const waiting = loadOfflineQueue().filter((item) => item.type !== 'deleteNote' && !isVersionConflictItem(item))
  if (waiting.length === 0) return notes
  function write(note: LocalNote, { body, writtenAt, enqueuedAt }: OfflineQueueItem): LocalNote {
    return {
      ...note,
      ...body,
      id: note.id,
      version: note.version,
      content: note.content,
      updatedAt: new Date(writtenAt ?? enqueuedAt).toISOString(),
    }
  }
  return notes.map((note) => waiting.filter(({ noteId }) => noteId === note.id).reduce(write, note))
}

export async function getNoteOfflineFirst(noteId: string, network: () => Promise<Note>): Promise<Note> {
  async function ask(): Promise<Note> {
    const answer = await network().catch((error) => {
      // The server can't know a note whose creation still waits here.
      if (statusOf(error) === 404 && isCreationWaiting(noteId)) throw new TypeError('offline')
      throw error
    })
    clearOfflineSnapshot(noteId)
    keepDueBase(noteId)
    learnServerText(answer)
    confirmDrafts(noteId, answer, undefined, answer)
    return withWaiting(answer)
  }
  const note = await readWithOfflineFallback<Note>(ask, async () => asWritten(await readLocalNote(noteId)), {
    onFallback: recordOfflineNoteSnapshot,
  })
  try {
    await exposeOfflineAttachments(noteId)
  } catch (error) {
    console.warn('[offlineRead] hydrate cached attachments failed', error)
  }
  return note
}

function isCreationWaiting(noteId: string): boolean {
  return loadOfflineQueue().some((item) => item.noteId === noteId && item.type === 'createNote')
}

async function readLocalNote(noteId: string): Promise<Note> {
  const note = await getNote(noteId)
  if (!note) throw new Error(t('offline.store.noteMissing'))
  if (isNoteDetailCached(note)) return keepConfirmed(note as Note)
  // What the device had before somebody else wrote on is better than nothing. It still says which version it is.
  const { __earlier, ...row } = note
  if (!__earlier) throw new Error(t('offline.store.noteIncomplete'))
  return keepConfirmed({ ...row, ...__earlier })
}
