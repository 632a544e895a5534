import type { IDBPObjectStore } from 'idb'
import type { Note, NoteListItem } from '@/api/records'
import type { LocalNote } from '@/api/services'
import { type LocalSchema, requireLocalDb, runWithFallback } from './db'

/** Batch size: records are copied on the main thread, which must stay responsive. */
const batchSize = 100
/** Notes that are being written to the database, so that they can already be read. */
const pendingWrites = new Map<string, Note>()

/** Whether the record holds the note's text. A placeholder made from a list entry does not. */
export function isNoteDetailCached(note: LocalNote | null | undefined): boolean {
  return note?.__detailCached ?? !!note?.content
}

/** Returns the server's note if the device has it completely. */
export function toCompleteNote(row: LocalNote | undefined): Note | undefined {
  if (!row || !isNoteDetailCached(row)) return undefined
  const { __detailCached, __earlier, ...note } = row
  return note as Note
}

export function getNote(noteId: string): Promise<LocalNote | undefined> {
  return runWithFallback<LocalNote | undefined>('getNote', undefined, async (db) => {
    const before = pendingWrites.get(noteId)
    const stored = await db.get('notes', noteId)
    const newer = pendingWrites.get(noteId) ?? before
    return newer && !(stored && stored.version > newer.version) ? { ...newer, __detailCached: true } : stored
  })
}

export const getAllNotes = () => runWithFallback<LocalNote[]>('getAllNotes', [], (db) => db.getAll('notes'))

export function putNote(note: LocalNote): Promise<void> {
  return runWithFallback('putNote', undefined, async (db) => {
    await db.put('notes', { ...note, __detailCached: isNoteDetailCached(note) })
  })
}

export async function putCompleteNoteUnlessOlder(note: Note): Promise<void> {
  const earlier = pendingWrites.get(note.id)
  if (!earlier || earlier.version <= note.version) pendingWrites.set(note.id, note)
  try {
    const { store, done } = (await requireLocalDb()).transaction('notes', 'readwrite')
    const stored = await store.get(note.id)
    if (!stored || !isNoteDetailCached(stored) || stored.version <= note.version) {
      await store.put({ ...note, __detailCached: true })
    }
    await done
  } finally {
    if (pendingWrites.get(note.id) === note) pendingWrites.delete(note.id)
  }
}

export function deleteNote(noteId: string): Promise<void> {
  return runWithFallback('deleteNote', undefined, async (db) => {
    console.info('[localStore] deleteNote', noteId)
    await db.delete('notes', noteId)
  })
}

export async function deleteNotes(noteIds: readonly string[]): Promise<void> {
  if (noteIds.length === 0) return
  await runWithFallback('deleteNotes', undefined, async (db) => {
    const { store, done } = db.transaction('notes', 'readwrite')
    await Promise.all([...noteIds.map((id) => store.delete(id)), done])
  })
}

/** Stores a text that the server has confirmed, even if the device only has the list entry of a newer version. */
export function putTextUnlessOlder(note: Note): Promise<void> {
  return runWithFallback('putTextUnlessOlder', undefined, async (db) => {
    const { store, done } = db.transaction('notes', 'readwrite')
    const stored = await store.get(note.id)
    const isNewerListEntry = stored && !isNoteDetailCached(stored) && stored.version > note.version
    const storedText = isNewerListEntry ? stored.__earlier : stored
    if ((storedText?.version ?? 0) < note.version) {
      await store.put(isNewerListEntry ? { ...stored, __earlier: textOf(note) } : { ...note, __detailCached: true })
    }
    await done
  })
}

function textOf({ version, title, content, contentText, contentFormat, updatedAt }: Note) {
  return {
    version,
    title,
    content,
    contentText,
    contentFormat,
    updatedAt,
  }
}

/** Merges a server list into the stored notes. Texts are kept if their version is still the listed one. */
export function putNoteListItems(items: readonly NoteListItem[]): Promise<void> {
  return runWithFallback('putNoteListItems', undefined, async (db) => {
    const { store, done } = db.transaction('notes', 'readwrite')
    await Promise.all([mergeListItems(store, items), done])
  })
}

export function putSortOrders(sortOrders: readonly Pick<LocalNote, 'id' | 'sortOrder'>[]): Promise<void> {
  return runWithFallback('putSortOrders', undefined, async (db) => {
    const { store, done } = db.transaction('notes', 'readwrite')
    async function put({ id, sortOrder }: (typeof sortOrders)[number]): Promise<void> {
      const stored = await store.get(id)
      if (stored) await store.put({ ...stored, sortOrder })
    }
    await Promise.all([...sortOrders.map(put), done])
  })
}

/** `storedIds`: ids of the stored notes, if known. Reading thousands one by one would take as long as storing them. */
export async function mergeListItems(
  store: Pick<IDBPObjectStore<LocalSchema, readonly 'notes'[], 'notes', 'readwrite'>, 'get' | 'put'>,
  items: readonly NoteListItem[],
  storedIds?: ReadonlySet<string>,
): Promise<void> {
  async function merge(item: NoteListItem): Promise<void> {
    const stored = storedIds?.has(item.id) === false ? undefined : await store.get(item.id)
    const isComplete = isNoteDetailCached(stored)
    // The list was read before this newer version was saved.
    if (stored && isComplete && stored.version > item.version) return
    if (stored && isComplete && stored.version === item.version) {
      const { content, contentText } = stored
      await store.put({ ...stored, ...item, content, contentText, __detailCached: true })
      return
    }
    await store.put({
      ...item,
      content: '',
      contentText: item.contentText || '',
      trashedAt: stored?.trashedAt ?? null,
      sortOrder: stored?.sortOrder ?? item.sortOrder ?? 0,
      __detailCached: false,
      __earlier: stored && isComplete ? textOf(stored as Note) : stored?.__earlier,
    })
  }
  for (let from = 0; from < items.length; from += batchSize) {
    await Promise.all(items.slice(from, from + batchSize).map(merge))
  }
}
