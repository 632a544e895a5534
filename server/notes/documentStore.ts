import * as Y from 'yjs'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import type { Database } from '../types'

/*
 * The stored form of shared notes: the document as it was when it was last packed, and each change since. Whatever is
 * read here is what has been committed, or what belongs to the transaction under way.
 */

/** So many changes may wait, and so many bytes, before they are packed into one. */
const maxChanges = 200
const maxSize = 4 * 2 ** 20
/** Even a note that many have written in for years holds fewer bytes for each of its text. */
const usualShare = 4

/** The name in the document under which the editors find the text. */
export const textOf = (doc: Y.Doc) => doc.getText('content')

/** Which version was brought back last: from then on, pages can't undo what was done to the text before. */
export const restoredOf = (doc: Y.Doc) => doc.getMap<number>('restored')

export const hasSingleOrigin = (doc: Y.Doc) => originOf(doc).length === 1

/** Where a document comes from: one entry, written when it is made. Two of them are two documents in one. */
export const originOf = (doc: Y.Doc) => doc.getArray<number>('origin')

export const hasMissingUpdates = ({ store }: Y.Doc) => store.pendingStructs !== null || store.pendingDs !== null

/** What some work has changed in a document, as one update; undefined: nothing. */
export function changesBy(doc: Y.Doc, work: () => void): Uint8Array | undefined {
  let changes: Uint8Array | undefined
  function keep(update: Uint8Array): void {
    changes = update
  }
  doc.on('update', keep)
  try {
    doc.transact(work)
  } finally {
    doc.off('update', keep)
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
  const weigh = db.prepare(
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
  const markFollowed = db.prepare('UPDATE note_documents SET lag = NULL WHERE noteId = ?')
  const mark = db.prepare('UPDATE note_documents SET isAhead = 1, writerId = ? WHERE noteId = ?')
  const unmark = db.prepare('UPDATE note_documents SET isAhead = 0 WHERE noteId = ?')
  const findAhead = db.prepare('SELECT noteId FROM note_documents WHERE isAhead = 1').pluck()
  const findWriter = db
    .prepare("SELECT COALESCE(writerId, '') FROM note_documents WHERE noteId = ? AND isAhead = 1")
    .pluck()

  /** The document as it was packed, and each change since. */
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

  /** The server's own changes, under one name for good. */
  function write(doc: Y.Doc, work: () => void): Uint8Array | undefined {
    doc.clientID = originOf(doc).get(0)
    return changesBy(doc, work)
  }

  /** Its text is the server's own writing, under one name for good. */
  function make(noteId: string, text: string): void {
    const doc = new Y.Doc()
    doc.transact(() => {
      originOf(doc).push([doc.clientID])
      textOf(doc).insert(0, normalizeLineEndings(text))
    })
    insert.run(noteId, Y.encodeStateAsUpdate(doc))
  }

  function add(noteId: string, changes: Uint8Array): void {
    insertChange.run(noteId, changes)
  }

  function pack(noteId: string, doc: Y.Doc): void {
    const { count, bytes } = measureChanges.get(noteId) as { count: number; bytes: number }
    if (count < maxChanges && bytes < maxSize) return
    replace.run(Y.encodeStateAsUpdate(doc), noteId)
    dropChanges.run(noteId)
  }

  /** In bytes: what is stored, and how much of that is more than the text and its making explain. */
  function sizeOf(noteId: string): { size: number; hidden: number } {
    const { size, text } = (weigh.get({ noteId }) as { size: number; text: number } | undefined) ?? { size: 0, text: 0 }
    return { size, hidden: size - usualShare * text }
  }

  return {
    sizeOf,
    updatesOf,
    read,
    write,
    make,
    add,
    pack,
    /** The next reader gets one that is made of the note's row. */
    drop: (noteId: string) => drop.run(noteId),
    /**
     * null: the document says what the note's row says, or more. Else the row was saved in another way since, and this is
     * the last version whose older text was brought back by that; 0: none. undefined: there is no document.
     */
    lagOf: (noteId: string) => findLag.get(noteId) as number | null | undefined,
    /** Gives whether there is a document that has to follow. */
    markBehind: (noteId: string, restored = 0) => markBehind.run(restored, noteId).changes > 0,
    markFollowed: (noteId: string) => markFollowed.run(noteId),
    /** The note's row lacks words, and this is who wrote them. */
    markAhead: (noteId: string, writerId: string) => mark.run(writerId, noteId),
    markSettled: (noteId: string) => unmark.run(noteId),
    notesAhead: () => findAhead.all() as string[],
    writerAhead: (noteId: string) => findWriter.get(noteId) as string | undefined,
  }
}
