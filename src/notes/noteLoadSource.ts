import { exposeOfflineAttachments } from '@/api/attachmentAccess'
import type { Note } from '@/api/records'
import {
  cacheNoteContent,
  getNote,
  hasOrphanedDraftOf,
  isServerSlow,
  keepConfirmed,
  localNoteWithUnsentText,
  rememberLocalText,
  toCompleteNote,
} from '@/offline'

interface CachedFirstOptions {
  noteId: string
  fetchRemote(): Promise<Note>
  /** Called when the server's copy arrives after the local one was used. */
  onRevalidated?(remote: Note, cached: Note): unknown
}

const comparedFields = ['version', 'title', 'content', 'contentText', 'updatedAt'] as const

/** Loads a note from this device if its copy is complete, and revalidates it with the server in the background. */
export async function loadNoteCachedFirst({ noteId, fetchRemote, onRevalidated }: CachedFirstOptions): Promise<Note> {
  let serverNote: Note | undefined
  const serverRequest = fetchRemote()
  serverRequest.then(
    (note) => {
      serverNote = note
    },
    () => {}, // handled where `serverRequest` is awaited
  )
  const storedNote = await getNote(noteId).catch(() => undefined)
  if (storedNote) rememberLocalText(storedNote)
  // A crash may have left a draft. Only the server's version tells whether it still applies, so wait a moment for it.
  if (!serverNote && hasOrphanedDraftOf(noteId)) await isServerSlow(serverRequest)
  const localNote = toCompleteNote(storedNote)
  // If `fetchRemote` has answered already, its note is newer than the local copy.
  if (!serverNote && localNote) {
    // Locally stored images can be shown immediately.
    await exposeOfflineAttachments(noteId).catch((error) => console.warn('[noteLoadSource] files not offered:', error))
    // Waiting text may have been sent in the meantime, so the local copy is read again.
    const newest = toCompleteNote(await getNote(noteId).catch(() => undefined)) ?? localNote
    const cached = await localNoteWithUnsentText(keepConfirmed(newest))
    void revalidate(serverRequest, cached, onRevalidated)
    return cached
  }
  const note = await serverRequest
  void cacheNoteDetail(note)
  return note
}

/** Stores a complete note on this device, unless a newer one is stored already. */
const cacheNoteDetail = (note: Note) => cacheNoteContent(note)

async function revalidate(
  request: Promise<Note>,
  cached: Note,
  onRevalidated: CachedFirstOptions['onRevalidated'],
): Promise<void> {
  try {
    const remote = await request
    await cacheNoteDetail(remote)
    await onRevalidated?.(remote, cached)
  } catch (error) {
    console.warn('[noteLoadSource] background revalidation failed:', error)
  }
}

interface RevalidatedNote {
  current: Note | null
  cached: Note
  remote: Note
  hasDraft: boolean
  pendingNoteId: string | null
}

/** Whether the server's copy may replace the shown note: it has to be newer, and the note must be unchanged here. */
export function shouldApplyRevalidatedNote({
  current,
  cached,
  remote,
  hasDraft,
  pendingNoteId,
}: RevalidatedNote): boolean {
  if (!current || hasDraft || pendingNoteId) return false
  if (current.id !== cached.id || remote.id !== cached.id || !(remote.version > cached.version)) return false
  return comparedFields.every((field) => current[field] === cached[field])
}
