import type { Note, Notebook, Tag } from '@/api/records'
import { dropUnneededFiles, isListOfFiles, listFilesOfNote, openFileStores, type WantedFile } from './attachments'
import { forEachRecord, getCurrentUserId, type LocalDb } from './db'
import { isNoteDetailCached } from './notes'

/*
 * Whole spaces on this device, as a download brings them. It names the database that it began with, since the next user
 * may have signed in meanwhile. A failure reaches the caller, who has to know what is here.
 * `keeps` is asked in the moment of writing: notes whose changes still wait for the server stay as they are.
 */

export type KeptNotes = () => ReadonlySet<string>

export interface DownloadedNote {
  note: Note
  /** Those that go on this device. */
  files: WantedFile[]
}

/** All of them, or none. An older version never takes the place of a newer one. */
export async function putDownloadedNotes(
  db: LocalDb,
  downloaded: readonly DownloadedNote[],
  keeps: KeptNotes,
): Promise<void> {
  const stores = openFileStores(db)
  const kept = keeps()
  async function put({ note, files }: DownloadedNote): Promise<void> {
    if (kept.has(note.id)) return
    const notes = stores.objectStore('notes')
    const stored = await notes.get(note.id)
    const isOutdated = stored && isNoteDetailCached(stored) && stored.version > note.version
    if (!isOutdated) await notes.put({ ...note, __detailCached: true })
    await listFilesOfNote(stores, note.id, files)
  }
  try {
    await Promise.all([...downloaded.map(put), stores.done])
  } catch (error) {
    // The first request that failed only says that the others were given up.
    throw stores.error ?? error
  }
}

/** null: the personal space. */
type WorkspaceId = string | null

interface Placed {
  id: string
  userId?: string
  workspaceId?: string | null
}

/** The lists of a space take the place of what this device had. */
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
    const gone = ((await store.getAll()) as Placed[]).filter((one) => liesIn(one, space) && !listed.has(one.id))
    await Promise.all([
      ...gone.map(({ id }) => store.delete(id)),
      ...records.map((record) => store.put(record as Notebook & Tag)),
    ])
  }
  await Promise.all([replace('notebooks', notebooks), replace('tags', tags), stores.done])
}

/** What others have shared also lies in no workspace, but not in one's own space. */
function liesIn({ userId, workspaceId = null }: Placed, space: WorkspaceId): boolean {
  return workspaceId === space && (space !== null || !userId || userId === getCurrentUserId())
}

/** A note that has gone to another space stays: it was brought here from there. */
export async function dropNotesOfSpace(
  db: LocalDb,
  space: WorkspaceId,
  noteIds: readonly string[],
  keeps: KeptNotes,
): Promise<void> {
  if (noteIds.length === 0) return
  const { store, done } = db.transaction('notes', 'readwrite')
  const kept = keeps()
  async function drop(id: string): Promise<void> {
    const note = kept.has(id) ? undefined : await store.get(id)
    if (note && liesIn(note, space)) await store.delete(id)
  }
  await Promise.all([...noteIds.map(drop), done])
}

/** Drops the notes of a space that are not `listed`, as far as their ids lie behind `after` and not behind `upTo`. */
export async function pruneSpace(
  db: LocalDb,
  space: WorkspaceId,
  listed: ReadonlySet<string>,
  keeps: KeptNotes,
  range: { after?: string; upTo?: string } = {},
): Promise<void> {
  const gone: string[] = []
  function check(note: Placed): void {
    if (liesIn(note, space) && !listed.has(note.id)) gone.push(note.id)
  }
  await forEachRecord(db, 'notes', check, range)
  await dropNotesOfSpace(db, space, gone, keeps)
}

export async function clearSpace(db: LocalDb, space: WorkspaceId, keeps: KeptNotes): Promise<void> {
  await putListsOfSpace(db, space, [], [])
  await pruneSpace(db, space, new Set(), keeps)
  await dropUnneededFiles(db)
}

/** Everything goes but the notes whose changes still wait, with their files. */
export async function clearAll(db: LocalDb, keeps: KeptNotes): Promise<void> {
  const stores = db.transaction(['notebooks', 'notes', 'tags', 'meta'], 'readwrite')
  const notes = stores.objectStore('notes')
  const meta = stores.objectStore('meta')
  const kept = keeps()
  const [noteIds, metaKeys] = await Promise.all([notes.getAllKeys(), meta.getAllKeys()])
  await Promise.all([
    ...noteIds.filter((id) => !kept.has(id)).map((id) => notes.delete(id)),
    ...metaKeys.filter((key) => !isListOfFiles(key)).map((key) => meta.delete(key)),
    ...(['notebooks', 'tags'] as const).map((name) => stores.objectStore(name).clear()),
    stores.done,
  ])
  await dropUnneededFiles(db)
}
