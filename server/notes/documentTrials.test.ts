/*
 * Checks which updates may be applied at once and what happens to those that a worker thread has
 * to try first. The first two tests call `isFastToApply` directly on small documents, where
 * `change` turns an edit of a copy into the update that a page would send. The others share one
 * server and send updates, or load stored documents, that exceed the limits of time or size, then
 * compare the text that survives.
 */
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { afterAll, beforeAll, expect, it } from 'vitest'
import * as Y from 'yjs'
import type { Note } from '@/api/records'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { createSlowUpdate, openNote } from '../tests/testSharedNotes'
import { isFastToApply } from './documentTrials'

/** With the structure that the server creates. */
function makeDocument(text: string): Y.Doc {
  const doc = new Y.Doc()
  doc.getArray('origin').push([doc.clientID])
  doc.getText('content').insert(0, text)
  return doc
}

const copyOf = (doc: Y.Doc) => {
  const copy = new Y.Doc()
  Y.applyUpdate(copy, Y.encodeStateAsUpdate(doc))
  return copy
}

/** Runs `work` and returns its changes as one update. */
function change(page: Y.Doc, work: (text: Y.Text) => void): Uint8Array {
  let update: Uint8Array = new Uint8Array()
  page.once('update', (made: Uint8Array) => {
    update = made
  })
  // One transaction emits one update event, even if `work` makes several edits, so the `once`
  // listener gets them all. Without a change, the empty array is returned.
  page.transact(() => work(page.getText('content')))
  return update
}

it('applies ordinary edits without a trial', () => {
  const doc = makeDocument('One line.\nAnother.')
  const page = copyOf(doc)
  const edits: ((text: Y.Text) => void)[] = [
    (text) => text.insert(3, ' long'),
    (text) => text.insert(8, 'er'),
    (text) => text.delete(0, 3),
    (text) => {
      text.insert(text.length, '**')
      text.insert(2, '**')
    },
    (text) => {
      text.delete(4, 6)
      text.insert(4, 'x'.repeat(10_000))
    },
    (text) => text.delete(0, text.length),
    (text) => text.insert(0, 'Anew'),
  ]
  for (const work of edits) {
    const update = change(page, work)
    // Asked before applying, because the answer depends on what `doc` already holds. Applying it
    // then lets the next update of `page` follow without a gap.
    expect(isFastToApply(doc, update)).toBe(true)
    Y.applyUpdate(doc, update)
  }
  expect(doc.getText('content').toString()).toBe('Anew')
})

it('tries out all other updates: invalid and incomplete ones, and insertions among many concurrent ones', () => {
  const doc = makeDocument('x'.repeat(100))
  const page = copyOf(doc)
  // Its neighbours are the first and the second x, which still lie in one item here, so nothing
  // can stand between them.
  const early = change(copyOf(doc), (text) => text.insert(1, 'late'))
  expect(isFastToApply(doc, early)).toBe(true)
  // Makes 60 insertions by different clients right after the first x. They now separate the
  // neighbours of `early`, and the count stops at `maxConcurrent` (50).
  for (let at = 1; at < 120; at += 2)
    Y.applyUpdate(
      doc,
      change(copyOf(doc), (text) => text.insert(1, `${at}`)),
    )

  // The returned update is dropped, so `doc` has state 0 for this client, while the next insertion
  // starts at clock 1.
  change(page, (text) => text.insert(0, 'a'))
  const updates = {
    'insertion where others have inserted much since': early,
    'after a missing update': change(page, (text) => text.insert(1, 'b')),
    'change of another shared type': change(page, () => page.getMap('other').set('a', 1)),
    formatting: change(copyOf(doc), (text) => text.format(0, 5, { bold: true })),
    'deletion of the origin entry': change(copyOf(doc), (text) => text.doc?.getArray('origin').delete(0, 1)),
    'of another document': Y.encodeStateAsUpdate(makeDocument('Other')),
    'invalid bytes': new Uint8Array([9, 9, 9]),
  }
  for (const [name, update] of Object.entries(updates)) expect(isFastToApply(doc, update), name).toBe(false)
})

let server: TestServer
let ann: TestClient

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(() => server.close())

async function write(content: string): Promise<Note> {
  const body = { contentFormat: 'markdown', content, contentText: content }
  return (await ann.ask<Note>('/notes', { method: 'POST', body })).body
}

const read = async ({ id }: Note) => (await ann.ask<Note>(`/notes/${id}`)).body

it('applies slow updates without blocking others, and refuses those that take over a second', async () => {
  const note = await write('a'.repeat(7000))
  const [page, other] = [await openNote(note, ann), await openNote(note, ann)]
  page.send(createSlowUpdate(Y.encodeStateAsUpdate(page.doc), 6500))
  // Takes the fast path while the worker is busy, so it must reach `page` before the slow update
  // is refused.
  await other.type(7000, ' and on')
  await page.receiveUpdate()
  expect(page.connection.waiting()).not.toContain('error')
  expect((await page.connection.next('error')).code).toBe('too_large')
  page.send(createSlowUpdate(Y.encodeStateAsUpdate(page.doc), 300))
  await page.connection.next('y:ack')
  expect((await read(note)).content).toBe(`${'x'.repeat(300)}${'a'.repeat(7000)} and on`)
})

it('rebuilds a document from its note if loading takes too long', async () => {
  const note = await write('a'.repeat(7000))
  const page = await openNote(note, ann)
  await page.type(7000, ' and on')
  page.connection.close()
  // Reading flushes the typed text into the row. The rebuild needs that: a document with unflushed
  // text is not dropped.
  await read(note)
  const db = new SqliteDatabase(join(server.dataFolder, 'sorna-note.db'))
  const change = createSlowUpdate(Y.encodeStateAsUpdate(page.doc), 6500)
  // Written straight to the table, since the server would refuse this change as `too_large`.
  db.prepare('INSERT INTO note_document_changes (noteId, data) VALUES (?, ?)').run(note.id, change)
  db.close()
  const reopened = await openNote(note, ann)
  expect(reopened.text()).toBe(`${'a'.repeat(7000)} and on`)
})

it('rebuilds a document that contains much hidden data, and refuses updates of the old one', async () => {
  const note = await write('One line.')
  const page = await openNote(note, ann)
  const late = new Y.Doc()
  Y.applyUpdate(late, Y.encodeStateAsUpdate(page.doc))
  for (let count = 0; count < 4; count += 1) {
    // Each value fits into an update of at most 1 MiB, but the four add up to 2.8 MB beside the
    // text. Above 1 MiB, a document is rebuilt when its only page opens it.
    page.doc.getMap('hidden').set(`${count}`, 'x'.repeat(700_000))
    await page.connection.next('y:ack')
  }
  await page.type(9, ' And on.')
  page.connection.close()
  await read(note)

  const reopened = await openNote(note, ann)
  expect(reopened.text()).toBe('One line. And on.')
  expect(Y.encodeStateAsUpdate(reopened.doc).length).toBeLessThan(1000)
  late.getText('content').insert(0, 'Late. ')
  // `late` still carries the origin entry of the dropped document, so merging it would give the
  // new one two origins.
  reopened.send(Y.encodeStateAsUpdate(late))
  expect((await reopened.connection.next('error')).code).toBe('other_history')
  expect((await read(note)).content).toBe('One line. And on.')
})
