import { exposeOfflineAttachments } from '@/api/attachmentAccess'
import type { Note } from '@/api/records'
import {
  asComplete,
  cacheNoteContent,
  getNote,
  hasOrphanedDraftOf,
  isServerSilent,
  keepConfirmed,
  localNoteWithUnsentText,
  rememberLocalText,
} from '@/offline'

interface CachedFirstOptions {
  noteId: string
  fetchRemote(): Promise<Note>
  /** The server's copy has arrived behind the local one. */
  onRevalidated?(remote: Note, cached: Note): unknown
}

const comparedFields = ['version', 'title', 'content', 'contentText', 'updatedAt'] as const

/** The copy on this device when it is complete, so that opening needs no network; the server's follows behind it. */
export async function loadNoteCachedFirst({ noteId, fetchRemote, onRevalidated }: CachedFirstOptions): Promise<Note> {
  let answered: Note | undefined
  const remote = fetchRemote()
  remote.then(
    (note) => {
      answered = note
    },
    () => {}, // told below
  )
  const row = await getNote(noteId).catch(() => undefined)
  if (row) rememberLocalText(row)
  // Whether the last words of a window that died still fit is for the server to say, if it is there.
  if (!answered && hasOrphanedDraftOf(noteId)) await isServerSilent(remote)
  const here = asComplete(row)
  // A note that the caller holds already answers sooner than the device, and is newer than its copy.
  if (!answered && here) {
    // Pictures that are here, too, are drawn from here at once.
    await exposeOfflineAttachments(noteId).catch((error) => console.warn('[noteLoadSource] files not offered:', error))
    // Words that waited here may have reached the server meanwhile: then nobody but this copy has them.
    const newest = asComplete(await getNote(noteId).catch(() => undefined)) ?? here
    const cached = await localNoteWithUnsentText(keepConfirmed(newest))
    void revalidate(remote, cached, onRevalidated)
    return cached
  }
  const note = await remote
  void cacheNoteDetail(note)
  return note
}

/** Keeps a complete note on this device, unless a newer one has landed here meanwhile. */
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
  /** The open note. */
  current: Note | null
  cached: Note
  remote: Note
  hasDraft: boolean
  pendingNoteId: string | null
}

/** Only a newer copy may replace what is on the screen, and only while nothing at all has happened to that. */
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
