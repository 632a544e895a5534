/*
 * Tests collaborative editing from end to end: pages of two accounts edit notes over WebSocket,
 * while other requests save, convert, share or restore the same notes over HTTP. Typed text goes
 * into the stored Yjs document first and reaches the note's row later, at the latest when the note
 * is read. Many tests therefore end with `read`, which shows what was really merged. All tests
 * share one server and its accounts, but each one creates its own notes, so they don't depend on
 * each other's text.
 */
import { once } from 'node:events'
import { cp, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { Awareness, applyAwarenessUpdate, encodeAwarenessUpdate } from 'y-protocols/awareness'
import * as Y from 'yjs'
import type { Attachment, Note } from '@/api/records'
import type { YjsExchange } from '@/api/routes/notes'
import type { NoteVersion } from '@/api/routes/sharing'
import { startServer } from '../startServer'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { decode, encode, openNote } from '../tests/testSharedNotes'

// Lets a test make the row update fail on demand: flushing a document calls this function, so text
// with "unreadable" can be stored in the document but not in the row. Other texts get the real
// conversion.
vi.mock(import('@/content/markdownToPlainText'), async (load) => {
  const { markdownToPlainText, ...others } = await load()
  const read: typeof markdownToPlainText = (text, label) => {
    if (text.includes('unreadable')) throw new RangeError('unreadable')
    return markdownToPlainText(text, label)
  }
  return { ...others, markdownToPlainText: read }
})

let server: TestServer
let ann: TestClient
let ben: TestClient
let benId: string

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
  ben = await server.register('ben')
  benId = (await ben.ask<{ id: string }>('/me')).body.id
})
afterAll(() => server.close())

async function write(content: string, fields: Partial<Note> = {}): Promise<Note> {
  // `fields` comes last, so that it can replace the defaults.
  const body = { contentFormat: 'markdown', content, contentText: content, ...fields }
  return (await ann.ask<Note>('/notes', { method: 'POST', body })).body
}

const read = async ({ id }: Note, by = ann) => (await by.ask<Note>(`/notes/${id}`)).body

/** Ben's right on the note. */
const share = async ({ id }: Note, rolePreset: 'editor' | 'readonly') =>
  ann.ask(`/knowledge-tree/nodes/note:${id}/permissions`, { method: 'PUT', body: { subject: benId, rolePreset } })

it('merges simultaneous typing of two pages in one paragraph', async () => {
  const note = await write('One line.\r\nAnother.')
  const first = await openNote(note, ann)
  const second = await openNote(note, ann)
  expect(first.text()).toBe('One line.\nAnother.')

  // Both positions refer to "One line.": 3 follows "One" and 8 follows "line". Yjs ties an
  // insertion to its neighbouring characters, not to an index, so the order in which the server
  // applies the two doesn't matter.
  await Promise.all([first.type(3, ' long'), second.type(8, ' of words')])
  // The server doesn't send an update back to its author, so each page waits only for the one of
  // the other.
  await Promise.all([first.receiveUpdate(), second.receiveUpdate()])
  expect(first.text()).toBe('One long line of words.\nAnother.')
  expect(second.text()).toBe(first.text())

  const stored = await read(note)
  // Version 2 rather than 3, because one flush writes the typing of both pages to the row.
  expect(stored).toMatchObject({ content: first.text(), contentText: first.text(), version: 2 })
  expect((await ann.ask<Note[]>('/search?q=words')).body).toHaveLength(1)
  expect((await first.connection.next('note:updated')).version).toBe(2)
})

it('reports a restored version to open pages', async () => {
  const note = await write('One line.')
  const page = await openNote(note, ann)
  const save = { content: 'Another.', contentText: 'Another.', version: note.version }
  await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: save })
  await page.receiveUpdate()
  const restored = () => page.doc.getMap('restored').get('version')
  // An ordinary save is merged as text only. The version number in the shared map is set just for
  // a restored one, so that pages can tell the two apart.
  expect([page.text(), restored()]).toEqual(['Another.', undefined])
  const path = `/shares/note/${note.id}/versions`
  const { versions } = (await ann.ask<{ versions: NoteVersion[] }>(path)).body
  await ann.ask(`${path}/${versions.at(-1)?.id}/restore`, { method: 'POST' })
  await page.receiveUpdate()
  // The note was created as version 1 and saved as 2, so restoring the first text makes it 3.
  expect([page.text(), restored()]).toEqual(['One line.', 3])
})

it('stores offline changes once, even if two pages send them', async () => {
  const note = await write('Start.')
  const [first, second] = [await openNote(note, ann), await openNote(note, ann)]
  await first.type(6, ' Words.')
  await second.receiveUpdate()
  for (const { connection } of [first, second]) connection.close()
  first.doc.getText('content').insert(13, ' More.')
  // Both pages have loaded the same offline copy.
  Y.applyUpdate(second.doc, Y.encodeStateAsUpdate(first.doc), 'server')
  // " More." ends at 19, so this text follows the change that both pages hold. The server gets "
  // More." from each page, but stores it once, since Yjs recognizes it by client id and clock.
  second.doc.getText('content').insert(19, ' Last.')
  const exchange = ({ doc }: typeof first, by = ann) => {
    const body = { updateBase64: encode(Y.encodeStateAsUpdate(doc)) }
    return by.ask<YjsExchange>(`/notes/${note.id}/yjs/exchange`, { method: 'POST', body })
  }
  for (const page of [first, second]) await exchange(page)
  // The first page has nothing new to send this time. It asks again to get " Last.", which the
  // second page stored after the first exchange.
  const { note: answered, stateBase64 } = (await exchange(first)).body
  Y.applyUpdate(first.doc, decode(stateBase64), 'server')
  expect([answered.content, first.text()]).toEqual(Array(2).fill('Start. Words. More. Last.'))

  await share(note, 'readonly')
  const [others, another] = [await exchange(first, ben), await write('Start.')]
  expect(others.status).toBe(403)
  // The other note has the same initial text, but its document has another origin. Merging the two
  // would double the text, so the request fails with a conflict.
  const foreign = await ann.ask(`/notes/${another.id}/yjs/exchange`, {
    method: 'POST',
    body: { updateBase64: stateBase64 },
  })
  expect([foreign.status, (await read(another)).content]).toEqual([409, 'Start.'])
})

it('merges a text that was saved without Yjs into the open document', async () => {
  const note = await write('# Plan\n\nBuy 😀 bread\n\nThe end')
  const page = await openNote(note, ann)
  const { version } = await read(note)
  const save = (content: string, from: number) =>
    ann.ask<Note>(`/notes/${note.id}`, { method: 'PUT', body: { content, contentText: content, version: from } })
  await page.type(page.text().length, '!')
  // The typed "!" is flushed to the row before the save is checked. That raises the version, so a
  // save based on the old one is refused instead of deleting the "!".
  expect((await save('lost', version)).status).toBe(409)

  // The two emoji share their first UTF-16 unit and differ in the second. Replacing only the unit
  // that differs would split a surrogate pair.
  expect((await save('# Plans\n\nBuy 😁 bread\n\nThe end!', version + 1)).status).toBe(200)
  // The page may not have received the saved text yet, so this insertion can be concurrent with
  // the merge. Both must survive.
  page.doc.getText('content').insert(page.text().indexOf('bread'), 'white ')
  await page.receiveUpdate()
  await page.connection.next('y:ack')
  expect(page.text()).toBe('# Plans\n\nBuy 😁 white bread\n\nThe end!')
  expect((await read(note)).content).toBe(page.text())
})

it('keeps the document while a note has another format, so that late updates still merge', async () => {
  const note = await write('First\n\nSecond')
  const away = await openNote(note, ann)
  const change = async (fields: Partial<Note>) => {
    // Reads the current version before each save, so that none is refused as outdated.
    const { version } = await read(note)
    await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { ...fields, version } })
  }
  await change({ contentFormat: 'tiptap-json', content: '{"type":"doc","content":[]}' })
  away.doc.getText('content').insert(5, ' of all')
  expect(await away.connection.next('error')).toMatchObject({ noteId: note.id, code: 'other_format' })
  await change({ contentFormat: 'markdown', content: 'First\n\nSecond\n\nThird' })

  // Continues with the document of the first page, which still contains the insertion that was
  // refused. It merges because the server kept the old document during the conversion and only
  // added "Third" to it.
  const back = await openNote(note, ann, away.doc)
  back.send(Y.encodeStateAsUpdate(back.doc))
  await back.connection.next('y:ack')
  expect((await read(note)).content).toBe('First of all\n\nSecond\n\nThird')
})

it('refuses updates with a reason, and stores no part of them', async () => {
  const note = await write('Mine')
  const page = await openNote(note, ann)
  const refused = async (update: Uint8Array, by = page.connection) => {
    by.send({ type: 'y:update', noteId: note.id, operationId: 'late', update: encode(update) })
    const { operationId, code } = await by.next('error')
    expect(operationId).toBe('late')
    return code
  }
  const stranger = await ben.listen()
  stranger.send({ type: 'y:join', noteId: note.id })
  expect(await stranger.next('error')).toMatchObject({ noteId: note.id, code: 'not_found' })
  // Two zero bytes are a valid, empty Yjs update, so the refusal can only come from the missing
  // right. The answer is `not_found` rather than `forbidden`, which doesn't reveal that the note
  // exists.
  expect(await refused(new Uint8Array([0, 0]), stranger)).toBe('not_found')

  expect(await refused(new Uint8Array([9, 9, 9]))).toBe('invalid_update')
  // One byte above the limit. The size is checked before the content, so the bytes needn't form an
  // update.
  expect(await refused(new Uint8Array(2 ** 20 + 1))).toBe('too_large')

  // A document that a page created itself, and an update whose predecessor is missing.
  const other = new Y.Doc()
  other.getArray('origin').push([1])
  other.getText('content').insert(0, 'Mine')
  expect(await refused(Y.encodeStateAsUpdate(other))).toBe('other_history')
  const ahead = new Y.Doc()
  ahead.getText('content').insert(0, 'a')
  // Taken between the two insertions, so that the update below contains "b" but not the "a" that
  // it follows.
  const known = Y.encodeStateVector(ahead)
  ahead.getText('content').insert(1, 'b')
  expect(await refused(Y.encodeStateAsUpdate(ahead, known))).toBe('incomplete')

  // The document must still be usable after the refusals, and contain nothing of them.
  await page.type(4, ' and yours')
  expect((await read(note)).content).toBe('Mine and yours')
})

it('accepts an update of almost 1 MiB, also for a note that was locked and trashed in the meantime', async () => {
  const note = await write('')
  const page = await openNote(note, ann)
  const { version } = await read(note)
  await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { isLocked: 1, isTrashed: 1, version } })
  // Each of these characters takes one byte, which leaves 100 bytes for what Yjs adds before the
  // limit of 2 ** 20 is reached.
  const long = 'x'.repeat(2 ** 20 - 100)
  await page.type(0, long)
  expect((await read(note)).content).toBe(long)
})

it('labels cursors with the account of the sender, whatever the page claims', async () => {
  const note = await write('')
  const [first, second] = [await openNote(note, ann), await openNote(note, ann)]
  const awareness = new Awareness(first.doc)
  awareness.setLocalState({ user: { id: 'ben', name: 'ben', color: 'red;position:fixed' }, cursor: 1 })
  const update = encode(encodeAwarenessUpdate(awareness, [first.doc.clientID]))
  first.connection.send({ type: 'y:awareness', noteId: note.id, update })

  const seen = new Awareness(second.doc)
  const take = async () =>
    applyAwarenessUpdate(seen, decode((await second.connection.next('y:awareness')).update), null)
  await take()
  const state = seen.getStates().get(first.doc.clientID)
  // The cursor is passed on as sent, while the server replaces the whole `user` with data of the
  // account.
  expect(state).toMatchObject({
    cursor: 1,
    user: { name: 'ann', color: expect.stringMatching(/^hsl\(\d+, 65%, 55%\)$/) },
  })

  first.connection.send({ type: 'y:leave', noteId: note.id })
  // Leaving removes the cursors that came from this page, and the others are told by another
  // awareness message.
  await take()
  expect(seen.getStates().has(first.doc.clientID)).toBe(false)
  awareness.destroy()
  seen.destroy()
})

it('limits the number of cursors of a page', async () => {
  const note = await write('')
  const page = await openNote(note, ann)
  // Each has a document of its own and thus its own client id, so one connection claims 50
  // cursors.
  const crowd = Array.from({ length: 50 }, () => new Awareness(new Y.Doc()))
  for (const one of crowd) {
    one.setLocalState({ cursor: 1 })
    const update = encode(encodeAwarenessUpdate(one, [one.clientID]))
    page.connection.send({ type: 'y:awareness', noteId: note.id, update })
    one.destroy()
  }
  // Messages of one connection arrive in order, so the server has received all cursors before this
  // edit.
  await page.type(0, 'Alone')
  const seen = new Awareness(new Y.Doc())
  const other = await openNote(note, ann)
  applyAwarenessUpdate(seen, decode((await other.connection.next('y:awareness')).update), null)
  // The server accepts ten cursors from a page, and `seen` adds its own local state, which makes
  // eleven.
  expect(seen.getStates().size).toBeLessThan(20)
  seen.destroy()
})

it('stops accepting and sending updates when the right is withdrawn', async () => {
  const note = await write('Ours')
  await share(note, 'editor')
  const [mine, theirs] = [await openNote(note, ann), await openNote(note, ben)]
  await theirs.type(4, ' and mine')
  await mine.receiveUpdate()

  await share(note, 'readonly')
  theirs.doc.getText('content').insert(0, 'Not ')
  expect((await theirs.connection.next('error')).code).toBe('forbidden')
  await mine.type(0, 'Still ')
  // A reader who may no longer write still gets the updates of others.
  await theirs.receiveUpdate()
  expect(await read(note)).toMatchObject({ content: 'Still Ours and mine' })

  await ann.ask(`/knowledge-tree/nodes/note:${note.id}/permissions/${benId}`, { method: 'DELETE' })
  await mine.type(0, 'Now ')
  theirs.connection.send({ type: 'y:join', noteId: note.id })
  expect((await theirs.connection.next('error')).code).toBe('not_found')
  // The answer to the join was sent after the update of "Now ", so that update would have arrived
  // by now if the server had relayed it.
  expect(theirs.connection.waiting()).not.toContain('y:update')
})

it('ignores updates of a revoked session while its connection is closing', async () => {
  const note = await write('Mine')
  const page = await openNote(note, ann)
  const copy = new Y.Doc()
  // A copy with the same history makes the late update valid. Only the revoked session is a reason
  // to ignore it.
  Y.applyUpdate(copy, Y.encodeStateAsUpdate(page.doc))
  copy.getText('content').insert(0, 'Not ')
  const late = { type: 'y:update', noteId: note.id, update: encode(Y.encodeStateAsUpdate(copy)) }

  const elsewhere = await server.signIn('ann', 'secret-password')
  const socket = new WebSocket(`${server.url.replace('http', 'ws')}/ws?token=${elsewhere.token}`)
  await once(socket, 'message')
  // Added after the first message, so it replies to whatever the server still sends around the
  // logout, before the connection is closed.
  socket.on('message', () => socket.send(JSON.stringify(late)))
  await elsewhere.ask('/auth/logout', { method: 'POST' })
  await once(socket, 'close')
  // The logout ends just the second session, so the first page can go on typing.
  await page.type(4, ' alone')
  expect((await read(note)).content).toBe('Mine alone')
})

it('lets all readers load a file that one author inserted, even if another author typed next', async () => {
  const own = await ben.ask<Note>('/notes', { method: 'POST', body: { contentFormat: 'markdown' } })
  const form = new FormData()
  form.append('noteId', own.body.id)
  form.append('file', new Blob(['the picture'], { type: 'image/png' }), 'a.png')
  const upload = await ben.fetch('/api/attachments', { method: 'POST', body: form })
  const { id } = (await upload.json()) as Attachment
  const status = async () => (await ann.fetch(`/api/attachments/${id}`)).status
  const note = await write('')
  await share(note, 'editor')
  const [mine, theirs] = [await openNote(note, ann), await openNote(note, ben)]
  expect(await status()).not.toBe(200)
  await theirs.type(0, `![](/api/attachments/${id})`)
  await mine.receiveUpdate()
  // A refused save rolls back the row update that preceded it.
  const old = { content: 'Old', version: note.version }
  expect((await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: old })).status).toBe(409)
  // Ben's text with the new file is still unflushed. Before this edit is applied, the row is saved
  // with Ben as its author, because he may read the file and Ann may not. Otherwise her name would
  // replace his, and the file would stay hidden from her.
  await mine.type(0, 'How nice: ')
  await read(note)
  expect(await status()).toBe(200)
})

it('refuses to save over changes that could not be written to the row yet', async () => {
  const note = await write('Plan')
  const page = await openNote(note, ann)
  await page.type(4, ' of mine, unreadable')
  // The version still matches, since the row was never updated. The save is refused because the
  // row lacks text of the document, which the saved text would delete.
  const save = (content: string, fields = {}) =>
    ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { content, version: note.version, ...fields } })
  expect((await save('Plans')).status).toBe(500)
  expect((await save('{"type":"doc","content":[]}', { contentFormat: 'tiptap-json' })).status).toBe(500)
  // Collaborative editing goes on.
  await page.type(0, `![](/api/attachments/${crypto.randomUUID()})`)
  await share(note, 'editor')
  const theirs = await openNote(note, ben)
  await theirs.type(0, 'A ')
  // Removes the image link and "A ", so that the text starts with "Plan" again and the next
  // position can be counted from there.
  theirs.doc.getText('content').delete(0, theirs.text().indexOf('Plan'))
  // "Plan of mine" has 12 characters. Replacing ", unreadable" after it makes the text
  // convertible, so the next read can flush it.
  await theirs.type(12, '.', ', unreadable'.length)
  expect((await read(note)).content).toBe('Plan of mine.')
})

it('keeps every acknowledged update when the server is killed', async () => {
  const note = await write('Before')
  const page = await openNote(note, ann)
  await page.type(6, ' and after')
  const dataFolder = await mkdtemp(join(tmpdir(), 'sorna-killed-'))
  // Copies the files while the server is running. Neither a read nor a regular close has flushed
  // the note before, so the acknowledged text must already be on disk in the stored document.
  await cp(server.dataFolder, dataFolder, { recursive: true })
  // Port 0 lets the system choose a free port, as the first server is still running.
  const after = await startServer({ dataFolder }, { port: 0, host: '127.0.0.1' })
  const headers = { authorization: `Bearer ${ann.token}` }
  const found = await after.app.inject({ url: `/api/notes/${note.id}`, headers })
  // The new server finds the unflushed document and writes it to the row before answering, which
  // makes version 2.
  expect(found.json()).toMatchObject({ content: 'Before and after', contentText: 'Before and after', version: 2 })
  await after.close()
  await rm(dataFolder, { recursive: true })
})
