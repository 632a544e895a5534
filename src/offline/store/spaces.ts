import type { Note, Notebook, Tag } from '@/api/records'
import { dropUnneededFiles, isFileListKey, openFileStores, setNoteFiles, type WantedFile } from './attachments'
import { forEachRecord, getCurrentUserId, type LocalDb } from './db'
import { isNoteDetailCached } from './notes'

/*
 * Stores downloaded workspaces. All functions take the database that the download began with, since another user may
 * have signed in meanwhile, and throw if they fail. `listUnsentNotes` is called right before writing: notes with
 * unsent changes are left unchanged.
 */

export type ListUnsentNotes = () => ReadonlySet<string>

export interface DownloadedNote {
  note: Note
  /** The files to keep on this device. */
  files: WantedFile[]
}

/** Stores all notes in one transaction. An older version never replaces a newer one. */
export async function putDownloadedNotes(
  db: LocalDb,
  downloaded: readonly DownloadedNote[],
  listUnsentNotes: ListUnsentNotes,
): Promise<void> {
  const stores = openFileStores(db)
  const unsentIds = listUnsentNotes()
  async function put({ note, files }: DownloadedNote): Promise<void> {
    if (unsentIds.has(note.id)) return
    const notes = stores.objectStore('notes')
    const stored = await notes.get(note.id)
    const isOutdated = stored && isNoteDetailCached(stored) && stored.version > note.version
    if (!isOutdated) await notes.put({ ...note, __detailCached: true })
    await setNoteFiles(stores, note.id, files)
  }
  try {
    await Promise.all([...downloaded.map(put), stores.done])
  } catch (error) {
    // Report the transaction's own error: a single request may only say that it was aborted.
    throw stores.error ?? error
  }
}

/** null for the personal space. */
type WorkspaceId = string | null

interface WorkspaceRecord {
  id: string
  userId?: string
  workspaceId?: string | null
}

export async function putListsOfSpace(
  db: LocalDb,
  space: WorkspaceId,
  notebooks: readonly Notebook[],
  tags: readonly Tag[],
): Promise<void> {
  const stores = db.transaction(['notebooks', 'tags'], 'readwrite')
  async function replace(name: 'notebooks' | 'tags', records: readonly (Notebook | Tag)[]): Promise<void> {
    const store = stores.objectStore(name)
    const listed = new Set(records.map(({ id }) => id))
    const deleted = ((await store.getAll()) as WorkspaceRecord[]).filter(
      (one) => belongsToWorkspace(one, space) && !listed.has(one.id),
    )
    await Promise.all([
      ...deleted.map(({ id }) => store.delete(id)),
      ...records.map((record) => store.put(record as Notebook & Tag)),
    ])
  }
  await Promise.all([replace('notebooks', notebooks), replace('tags', tags), stores.done])
}

/** Whether a record belongs to the workspace. Notes shared by others have no workspace either, but aren't personal. */
function belongsToWorkspace({ userId, workspaceId = null }: WorkspaceRecord, space: WorkspaceId): boolean {
  return workspaceId === space && (space !== null || !userId || userId === getCurrentUserId())
}

/** Deletes notes of a workspace. Notes that were moved to another workspace are kept. */
export async function dropNotesOfSpace(
  db: LocalDb,
  space: WorkspaceId,
  noteIds: readonly string[],
  listUnsentNotes: ListUnsentNotes,
): Promise<void> {
  if (noteIds.length === 0) return
  const { store, done } = db.transaction('notes', 'readwrite')
  const unsentIds = listUnsentNotes()
  async function drop(id: string): Promise<void> {
    const note = unsentIds.has(id) ? undefined : await store.get(id)
    if (note && belongsToWorkspace(note, space)) await store.delete(id)
  }
  await Promise.all([...noteIds.map(drop), done])
}

/** Deletes the workspace's notes that aren't `listed` and whose ids are greater than `after` and at most `upTo`. */
export async function pruneSpace(
  db: LocalDb,
  space: WorkspaceId,
  listed: ReadonlySet<string>,
  listUnsentNotes: ListUnsentNotes,
  range: { after?: string; upTo?: string } = {},
): Promise<void> {
  const deleted: string[] = []
  function check(note: WorkspaceRecord): void {
    if (belongsToWorkspace(note, space) && !listed.has(note.id)) deleted.push(note.id)
  }
  await forEachRecord(db, 'notes', check, range)
  await dropNotesOfSpace(db, space, deleted, listUnsentNotes)
}

export async function clearSpace(db: LocalDb, space: WorkspaceId, listUnsentNotes: ListUnsentNotes): Promise<void> {
  await putListsOfSpace(db, space, [], [])
  await pruneSpace(db, space, new Set(), listUnsentNotes)
  await dropUnneededFiles(db)
}

/** Deletes everything except notes with unsent changes and their files. */
export async function clearAll(db: LocalDb, listUnsentNotes: ListUnsentNotes): Promise<void> {
  const stores = db.transaction(['notebooks', 'notes', 'tags', 'meta'], 'readwrite')
  const notes = stores.objectStore('notes')
  const meta = stores.objectStore('meta')
  const unsentIds = listUnsentNotes()
  const [noteIds, metaKeys] = await Promise.all([notes.getAllKeys(), meta.getAllKeys()])
  await Promise.all([
    ...noteIds.filter((id) => !unsentIds.has(id)).map((id) => notes.delete(id)),
    ...metaKeys.filter((key) => !isFileListKey(key)).map((key) => meta.delete(key)),
    ...(['notebooks', 'tags'] as const).map((name) => stores.objectStore(name).clear()),
    stores.done,
  ])
  await dropUnneededFiles(db)
}
