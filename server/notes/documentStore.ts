import * as Y from 'yjs'
import { withLineFeeds } from '@/lib/withLineFeeds'
import type { Database } from '../types'

/*
 * The stored form of shared notes: the document as it was when it was last packed, and each change since. Whatever is
 * read here is what has been committed, or what belongs to the transaction under way.
 */

/** So many changes may wait, and so many bytes, before they are packed into one. */
const maxChanges = 200
const maxSize = 4 * 2 ** 20

/** The name in the document under which the editors find the text. */
export const textOf = (doc: Y.Doc) => doc.getText('content')

/** Which version was brought back last: from then on, pages can't undo what was done to the text before. */
export const restoredOf = (doc: Y.Doc) => doc.getMap<number>('restored')

export const isWhole = (doc: Y.Doc) => originOf(doc).length === 1

/** Where a document comes from: one entry, written when it is made. Two of them are two documents in one. */
const originOf = (doc: Y.Doc) => doc.getArray<number>('origin')

export const isIncomplete = ({ store }: Y.Doc) => store.pendingStructs !== null || store.pendingDs !== null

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
  const isThere = db.prepare('SELECT 1 FROM note_documents WHERE noteId = ?')
  const find = db.prepare('SELECT state FROM note_documents WHERE noteId = ?').pluck()
  const findChanges = db.prepare('SELECT data FROM note_document_changes WHERE noteId = ? ORDER BY id').pluck()
  const measureChanges = db.prepare(
    'SELECT COUNT(*) AS count, SUM(LENGTH(data)) AS bytes FROM note_document_changes WHERE noteId = ?',
  )
  const insert = db.prepare('INSERT INTO note_documents (noteId, state) VALUES (?, ?)')
  const insertChange = db.prepare('INSERT INTO note_document_changes (noteId, data) VALUES (?, ?)')
  const replace = db.prepare('UPDATE note_documents SET state = ? WHERE noteId = ?')
  const dropChanges = db.prepare('DELETE FROM note_document_changes WHERE noteId = ?')
  const mark = db.prepare('UPDATE note_documents SET isAhead = 1, writerId = ? WHERE noteId = ?')
  const unmark = db.prepare('UPDATE note_documents SET isAhead = 0 WHERE noteId = ?')
  const findAhead = db.prepare('SELECT noteId FROM note_documents WHERE isAhead = 1').pluck()
  const findWriter = db
    .prepare("SELECT COALESCE(writerId, '') FROM note_documents WHERE noteId = ? AND isAhead = 1")
    .pluck()

  function read(noteId: string): Y.Doc | undefined {
    const state = find.get(noteId) as Buffer | undefined
    if (!state) return undefined
    const doc = new Y.Doc()
    doc.transact(() => {
      for (const update of [state, ...(findChanges.all(noteId) as Buffer[])]) Y.applyUpdate(doc, update)
    })
    return doc
  }

  /** Its text is the server's own writing, under one name for good. */
  function make(noteId: string, text: string): void {
    const doc = new Y.Doc()
    doc.transact(() => {
      originOf(doc).push([doc.clientID])
      textOf(doc).insert(0, withLineFeeds(text))
    })
    insert.run(noteId, Y.encodeStateAsUpdate(doc))
  }

  /** A copy for the server's own changes. */
  function readForWriting(noteId: string): Y.Doc | undefined {
    const doc = read(noteId)
    if (doc) doc.clientID = originOf(doc).get(0)
    return doc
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

  return {
    read,
    make,
    readForWriting,
    add,
    pack,
    exists: (noteId: string) => !!isThere.get(noteId),
    /** The note's row lacks words, and this is who wrote them. */
    markAhead: (noteId: string, writerId: string) => mark.run(writerId, noteId),
    markSettled: (noteId: string) => unmark.run(noteId),
    notesAhead: () => findAhead.all() as string[],
    writerAhead: (noteId: string) => findWriter.get(noteId) as string | undefined,
  }
}
