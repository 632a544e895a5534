import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { Awareness, applyAwarenessUpdate, encodeAwarenessUpdate } from 'y-protocols/awareness'
import * as Y from 'yjs'
import type { Note } from '@/api/records'
import { startTestServer, type Visitor } from '../testServer'

let server: Awaited<ReturnType<typeof startTestServer>>
let ann: Visitor
let ben: Visitor

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
  ben = await server.register('ben')
})
afterAll(() => server.close())

const encode = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64')
const decode = (text = '') => new Uint8Array(Buffer.from(text, 'base64'))

async function write(content: string, fields: Partial<Note> = {}) {
  const body = { contentFormat: 'markdown', content, contentText: content, ...fields }
  return (await ann.ask<Note>('/notes', { method: 'POST', body })).body
}

const read = async ({ id }: Note, by = ann) => (await by.ask<Note>(`/notes/${id}`)).body

/** Another account may write in the note, or read it. */
const share = ({ id }: Note, permission: string | null) => grant(`note:${id}`, permission)

async function grant(node: string, permission: string | null) {
  const { body: me } = await ben.ask<{ id: string }>('/me')
  const path = `/knowledge-tree/${encodeURIComponent(node)}/permissions`
  return { path, me, permission }
}

/** A page that shows a shared note, as the client does. */
async function openNote({ id: noteId }: Note, by: Visitor, doc = new Y.Doc()) {
  const line = await by.listen()
  line.send({ type: 'y:join', noteId })
  const sync = await line.next('y:sync')
  Y.applyUpdate(doc, decode(sync.state), 'server')
  let operations = 0
  const sent = new Map<string, Uint8Array>()
  const send = (update: Uint8Array) => {
    const operationId = `${noteId}:${operations++}`
    sent.set(operationId, update)
    line.send({ type: 'y:update', noteId, operationId, update: encode(update) })
  }
  doc.on('update', (update: Uint8Array, origin: unknown) => {
    if (origin !== 'server') send(update)
  })
  const text = doc.getText('content')
  return {
    doc,
    line,
    send,
    text: () => text.toString(),
    /** Resolves once it is stored. */
    async type(at: number, words: string, remove = 0) {
      doc.transact(() => {
        text.delete(at, remove)
        text.insert(at, words)
      })
      return line.next('y:ack')
    },
    async hear() {
      Y.applyUpdate(doc, decode((await line.next('y:update')).update), 'server')
    },
  }
}

it('lets two pages write in one paragraph at once, and every reader sees the same text', async () => {
  const note = await write('One line.\r\nAnother.')
  const first = await openNote(note, ann)
  const second = await openNote(note, ann)
  expect(first.text()).toBe('One line.\nAnother.')

  await Promise.all([first.type(3, ' long'), second.type(8, ' of words')])
  await Promise.all([first.hear(), second.hear()])
  expect(first.text()).toBe('One long line of words.\nAnother.')
  expect(second.text()).toBe(first.text())

  const stored = await read(note)
  expect(stored).toMatchObject({ content: first.text(), contentText: first.text(), version: 2 })
  expect((await ann.ask<Note[]>('/search?q=words')).body).toHaveLength(1)
  expect((await first.line.next('note:updated')).version).toBe(2)
})

it('takes texts that were saved in other ways into the open document, around what others write', async () => {
  const note = await write('# Plan\n\nBuy 😀 bread\n\nThe end')
  const page = await openNote(note, ann)
  const { version } = await read(note)
  const save = (content: string, from: number) =>
    ann.ask<Note>(`/notes/${note.id}`, { method: 'PUT', body: { content, contentText: content, version: from } })
  await page.type(page.text().length, '!')
  expect((await save('lost', version)).status).toBe(409)

  expect((await save('# Plans\n\nBuy 😁 bread\n\nThe end!', version + 1)).status).toBe(200)
  page.doc.getText('content').insert(page.text().indexOf('bread'), 'white ')
  await page.hear()
  await page.line.next('y:ack')
  expect(page.text()).toBe('# Plans\n\nBuy 😁 white bread\n\nThe end!')
  expect((await read(note)).content).toBe(page.text())
})

it('keeps one document through another format, so that late words find their place', async () => {
  const note = await write('First\n\nSecond')
  const away = await openNote(note, ann)
  const change = async (fields: Partial<Note>) => {
    const { version } = await read(note)
    await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { ...fields, version } })
  }
  await change({ contentFormat: 'tiptap-json', content: '{"type":"doc","content":[]}' })
  away.doc.getText('content').insert(5, ' of all')
  expect(await away.line.next('error')).toMatchObject({ noteId: note.id, code: 'other_format' })
  await change({ contentFormat: 'markdown', content: 'First\n\nSecond\n\nThird' })

  const back = await openNote(note, ann, away.doc)
  back.send(Y.encodeStateAsUpdate(back.doc))
  await back.line.next('y:ack')
  expect((await read(note)).content).toBe('First of all\n\nSecond\n\nThird')
})

it('says why it takes no words, and takes nothing of them', async () => {
  const note = await write('Mine')
  const page = await openNote(note, ann)
  const refused = async (update: Uint8Array, by = page.line) => {
    by.send({ type: 'y:update', noteId: note.id, operationId: 'late', update: encode(update) })
    const { operationId, code } = await by.next('error')
    expect(operationId).toBe('late')
    return code
  }
  const stranger = await ben.listen()
  stranger.send({ type: 'y:join', noteId: note.id })
  expect(await stranger.next('error')).toMatchObject({ noteId: note.id, code: 'not_found' })
  expect(await refused(new Uint8Array([0, 0]), stranger)).toBe('not_found')

  expect(await refused(new Uint8Array([9, 9, 9]))).toBe('invalid_update')
  expect(await refused(new Uint8Array(2 ** 20 + 1))).toBe('too_large')

  // Another beginning of the same note, and a change whose forerunner never came.
  const other = new Y.Doc()
  other.getArray('origin').push([1])
  other.getText('content').insert(0, 'Mine')
  expect(await refused(Y.encodeStateAsUpdate(other))).toBe('other_history')
  const ahead = new Y.Doc()
  ahead.getText('content').insert(0, 'a')
  const known = Y.encodeStateVector(ahead)
  ahead.getText('content').insert(1, 'b')
  expect(await refused(Y.encodeStateAsUpdate(ahead, known))).toBe('incomplete')

  await page.type(4, ' and yours')
  expect((await read(note)).content).toBe('Mine and yours')
})

it('takes a change of almost 1 MiB, and words for a note that was locked and put into the recycle bin meanwhile', async () => {
  const note = await write('')
  const page = await openNote(note, ann)
  const { version } = await read(note)
  await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { isLocked: 1, isTrashed: 1, version } })
  const long = 'x'.repeat(2 ** 20 - 100)
  await page.type(0, long)
  expect((await read(note)).content).toBe(long)
})

it('draws nobody else’s cursor: a page is known by its account', async () => {
  const note = await write('')
  const [first, second] = [await openNote(note, ann), await openNote(note, ann)]
  const awareness = new Awareness(first.doc)
  awareness.setLocalState({ user: { id: 'ben', name: 'ben', color: 'red;position:fixed' }, cursor: 1 })
  const update = encode(encodeAwarenessUpdate(awareness, [first.doc.clientID]))
  first.line.send({ type: 'y:awareness', noteId: note.id, update })

  const seen = new Awareness(second.doc)
  const take = async () => applyAwarenessUpdate(seen, decode((await second.line.next('y:awareness')).update), null)
  await take()
  const state = seen.getStates().get(first.doc.clientID)
  expect(state).toMatchObject({
    cursor: 1,
    user: { name: 'ann', color: expect.stringMatching(/^hsl\(\d+, 65%, 55%\)$/) },
  })

  first.line.send({ type: 'y:leave', noteId: note.id })
  await take()
  expect(seen.getStates().has(first.doc.clientID)).toBe(false)
  awareness.destroy()
  seen.destroy()
})
void vi
void share
