import * as Y from 'yjs'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import type { Database } from '../types'

/* Stores the Yjs documents of Markdown notes: the state at the last packing, and each update since. */

/** Updates per document, and their bytes, after which they are packed into its state. */
const maxChanges = 200
const maxChangesSize = 4 * 2 ** 20
/** Bytes of a document per byte of text. Even after years of editing by many users, it is lower. */
const usualOverhead = 4

export const sharedTextOf = (doc: Y.Doc) => doc.getText('content')

/** Contains the version of the last restore, as `version`. Pages clear their undo history when it changes. */
export const restoredOf = (doc: Y.Doc) => doc.getMap<number>('restored')

export const hasSingleOrigin = (doc: Y.Doc) => originOf(doc).length === 1

/** One entry, added when the document is created. A second one means that updates of another document were merged. */
export const originOf = (doc: Y.Doc) => doc.getArray<number>('origin')

export const hasMissingUpdates = ({ store }: Y.Doc) => store.pendingStructs !== null || store.pendingDs !== null

/** Runs `work` and returns its changes as one update, or undefined if there are none. */
export function changesBy(doc: Y.Doc, work: () => void): Uint8Array | undefined {
  let changes: Uint8Array | undefined
  function record(update: Uint8Array): void {
    changes = update
  }
  doc.on('update', record)
  try {
    doc.transact(work)
  } finally {
    doc.off('update', record)
  }
  return changes
}

export function createDocumentStore(db: Database) {
  const findLag = db.prepare('SELECT lag FROM note_documents WHERE noteId = ?').pluck()
  const find = db.prepare('SELECT state FROM note_documents WHERE noteId = ?').pluck()
  const findChanges = db.prepare('SELECT data FROM note_document_changes WHERE noteId = ? ORDER BY id').pluck()
  const measureChanges = db.prepare(
    'SELECT COUNT(*) AS count, SUM(LENGTH(data)) AS bytes FROM note_document_changes WHERE noteId = ?',
  )
  const measure = db.prepare(
    `SELECT LENGTH(state) + COALESCE((SELECT SUM(LENGTH(data)) FROM note_document_changes WHERE noteId = @noteId), 0) AS size,
       octet_length(content) AS text
     FROM note_documents JOIN notes ON notes.id = noteId WHERE noteId = @noteId`,
  )
  const insert = db.prepare('INSERT INTO note_documents (noteId, state) VALUES (?, ?)')
  const insertChange = db.prepare('INSERT INTO note_document_changes (noteId, data) VALUES (?, ?)')
  const replace = db.prepare('UPDATE note_documents SET state = ? WHERE noteId = ?')
  const dropChanges = db.prepare('DELETE FROM note_document_changes WHERE noteId = ?')
  const drop = db.prepare('DELETE FROM note_documents WHERE noteId = ?')
  const markBehind = db.prepare('UPDATE note_documents SET lag = MAX(COALESCE(lag, 0), ?) WHERE noteId = ?')
  const markCaughtUp = db.prepare('UPDATE note_documents SET lag = NULL WHERE noteId = ?')
  const setAhead = db.prepare('UPDATE note_documents SET isAhead = 1, writerId = ? WHERE noteId = ?')
  const setSettled = db.prepare('UPDATE note_documents SET isAhead = 0 WHERE noteId = ?')
  const findAhead = db.prepare('SELECT noteId FROM note_documents WHERE isAhead = 1').pluck()
  const findWriter = db
    .prepare("SELECT COALESCE(writerId, '') FROM note_documents WHERE noteId = ? AND isAhead = 1")
    .pluck()

  /** The packed state, followed by the updates since. */
  function updatesOf(noteId: string): Uint8Array[] {
    const state = find.get(noteId) as Buffer | undefined
    return state ? [state, ...(findChanges.all(noteId) as Buffer[])] : []
  }

  function read(noteId: string): Y.Doc | undefined {
    const updates = updatesOf(noteId)
    if (updates.length === 0) return undefined
    const doc = new Y.Doc()
    doc.transact(() => {
      for (const update of updates) Y.applyUpdate(doc, update)
    })
    return doc
  }

  /** For changes by the server, which always use the same Yjs client id. */
  function write(doc: Y.Doc, work: () => void): Uint8Array | undefined {
    doc.clientID = originOf(doc).get(0)
    return changesBy(doc, work)
  }

  /** Creates the document of a note. Its origin entry is the server's client id for all later changes. */
  function create(noteId: string, text: string): void {
    const doc = new Y.Doc()
    doc.transact(() => {
      originOf(doc).push([doc.clientID])
      sharedTextOf(doc).insert(0, normalizeLineEndings(text))
    })
    insert.run(noteId, Y.encodeStateAsUpdate(doc))
  }

  function addUpdate(noteId: string, changes: Uint8Array): void {
    insertChange.run(noteId, changes)
  }

  function packIfNeeded(noteId: string, doc: Y.Doc): void {
    const { count, bytes } = measureChanges.get(noteId) as { count: number; bytes: number }
    if (count < maxChanges && bytes < maxChangesSize) return
    replace.run(Y.encodeStateAsUpdate(doc), noteId)
    dropChanges.run(noteId)
  }

  /** In bytes. `hidden`: the part of `size` that the text and its editing history can't account for. */
  function sizeOf(noteId: string): { size: number; hidden: number } {
    const { size, text } = (measure.get({ noteId }) as { size: number; text: number } | undefined) ?? {
      size: 0,
      text: 0,
    }
    return { size, hidden: size - usualOverhead * text }
  }

  return {
    sizeOf,
    updatesOf,
    read,
    write,
    create,
    addUpdate,
    packIfNeeded,
    /** The document is created again from the note's row when it is next opened. */
    drop: (noteId: string) => drop.run(noteId),
    /**
     * null: the document contains the text of the note's row. A number: the row was saved without the document, which
     * must take over its text. It is the version of the last restore among these saves, or 0. undefined: no document.
     */
    lagOf: (noteId: string) => findLag.get(noteId) as number | null | undefined,
    /** Returns false if the note has no document. */
    markBehind: (noteId: string, restored = 0) => markBehind.run(restored, noteId).changes > 0,
    markCaughtUp: (noteId: string) => markCaughtUp.run(noteId),
    markUnflushed: (noteId: string, writerId: string) => setAhead.run(writerId, noteId),
    markFlushed: (noteId: string) => setSettled.run(noteId),
    unflushedNotes: () => findAhead.all() as string[],
    /** The last author of document text that the note's row doesn't have yet. undefined: the row has all of it. */
    unflushedWriter: (noteId: string) => findWriter.get(noteId) as string | undefined,
  }
}
