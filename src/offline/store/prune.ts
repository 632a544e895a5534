/*
 * Removes offline data, either to free room or because the server no longer lists it. Eviction
 * walks the cached files by age within one transaction. Reconciling first reads all notes,
 * notebooks and tags, works out which are gone, and then deletes them step by step, a note's files
 * and jobs before the note itself. Clearing a scope is the same reconciliation with empty sets.
 */
import {
  deleteOfflineAttachmentJobsByNote,
  deleteOfflineAttachmentsByNote,
  notifyOfflineAttachmentsRemoved,
} from './attachments'
import { type OfflineAttachment, softly } from './db'
import { deleteAllOf, getAllNotebooks, getAllTags } from './lists'
import { deleteNote, getAllNotes } from './notes'

export function clearAll(): Promise<void> {
  return softly('clearAll', undefined, async (db) => {
    const files = await db.getAllKeys('offlineAttachments')
    const { objectStore, done, objectStoreNames } = db.transaction(
      ['notebooks', 'notes', 'tags', 'offlineAttachments', 'offlineAttachmentJobs', 'meta'],
      'readwrite',
    )
    await Promise.all([...Array.from(objectStoreNames, (name) => objectStore(name).clear()), done])
    notifyOfflineAttachmentsRemoved(files)
  })
}

/**
 * A missing or zero `size` falls back to the size of the blob.
 */
export const attachmentSize = (file: OfflineAttachment) => file.size || file.blob?.size || 0

/** Frees room among the cached files, least recently used first, never touching `protectedIds`. */
export function evictOfflineAttachmentsToFit(
  bytes: number,
  protectedIds: Set<string> = new Set(),
): Promise<{ freedBytes: number; evictedIds: string[] }> {
  return softly('evictOfflineAttachmentsToFit', { freedBytes: 0, evictedIds: [] }, async (db) => {
    const evictedIds: string[] = []
    let freedBytes = 0
    if (bytes <= 0) return { freedBytes, evictedIds }
    const { store, done } = db.transaction('offlineAttachments', 'readwrite')
    // The index runs in ascending `cachedAt` order, so the oldest file comes first.
    let cursor = await store.index('by-cached').openCursor()
    // Whole files are deleted, so more may be freed than asked: for 6 bytes and files of 3, 4 and
    // 5, the first two go and 7 are freed. If protected files leave too little, `freedBytes` stays
    // below `bytes`.
    while (cursor && freedBytes < bytes) {
      if (!protectedIds.has(cursor.value.id)) {
        freedBytes += attachmentSize(cursor.value)
        evictedIds.push(cursor.value.id)
        await cursor.delete()
      }
      cursor = await cursor.continue()
    }
    await done
    // Sent after the commit, so that nobody is told of a deletion that was rolled back.
    notifyOfflineAttachmentsRemoved(evictedIds)
    return { freedBytes, evictedIds }
  })
}

interface ScopeOptions {
  noteIds?: Set<string>
  notebookIds?: Set<string>
  tagIds?: Set<string>
  /** Deleted whatever their workspace. */
  deleteNoteIds?: Iterable<string>
  /** Notes with writes that still wait: never deleted. */
  preserveNoteIds?: Set<string>
}

/**
 * Removes what the server no longer lists in a workspace (null: the personal space). An option left out leaves its kind
 * untouched, an empty set empties it.
 */
export async function reconcileOfflineScope(workspaceId: string | null, options: ScopeOptions): Promise<string[]> {
  const { noteIds, notebookIds, tagIds, deleteNoteIds = [], preserveNoteIds = new Set() } = options
  // A record without a `workspaceId` counts as personal, like one with null.
  const isHere = (record: { workspaceId?: string | null }) => (record.workspaceId ?? null) === workspaceId
  const gone = (records: { id: string; workspaceId?: string | null }[], kept: Set<string> | undefined) =>
    kept ? records.filter((record) => isHere(record) && !kept.has(record.id)).map(({ id }) => id) : []

  // A failed read yields an empty list, so nothing of that kind is taken for gone.
  const [notes, notebooks, tags] = await Promise.all([getAllNotes(), getAllNotebooks(), getAllTags()])
  const goneNotes = new Set([...deleteNoteIds, ...gone(notes, noteIds)])
  const files: string[] = []
  for (const id of goneNotes) {
    // Applies to `deleteNoteIds` as well: a note in both sets is kept with its files and jobs.
    if (preserveNoteIds.has(id)) continue
    files.push(...(await deleteOfflineAttachmentsByNote(id)))
    await deleteOfflineAttachmentJobsByNote(id)
    // The note goes last. If the run stops earlier, the note is still stored and a later run can
    // find it again.
    await deleteNote(id)
  }
  await deleteAllOf('notebooks', gone(notebooks, notebookIds))
  await deleteAllOf('tags', gone(tags, tagIds))
  return files
}

export async function clearOfflineScope(workspaceId: string | null, preserveNoteIds?: Set<string>): Promise<void> {
  // Empty sets rather than undefined: an option left out would leave its kind in place.
  const none = new Set<string>()
  await reconcileOfflineScope(workspaceId, { noteIds: none, notebookIds: none, tagIds: none, preserveNoteIds })
}
