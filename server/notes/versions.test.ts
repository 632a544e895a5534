/*
 * Drives the version history of notes over HTTP: texts are saved, then their versions are listed,
 * opened, restored and cleared. The tests share one server, one account and one direct database
 * connection, but each makes its own note. The connection serves what is done here without a
 * request: setting grants, counting rows and calling `beginVersion`. Date stands still unless
 * `pass` moves it, so saves that follow each other without it happen at the same moment and differ
 * in what they change, not in age.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import type { Attachment, Note } from '@/api/records'
import type { NoteVersion } from '@/api/routes/sharing'
import { createTransaction, openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { Database } from '../types'
import { findNote } from './notes'
import { beginVersion } from './versions'

let server: TestServer
let db: Database
let ann: TestClient

beforeAll(async () => {
  // Timers stay real, since requests to the server couldn't be awaited reliably if they stood
  // still, too.
  vi.useFakeTimers({ toFake: ['Date'] })
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  ann = await server.register('ann')
})
afterAll(async () => {
  db.close()
  await server.close()
  vi.useRealTimers()
})
// `pass` is declared further down, which works because this callback first runs when the module
// has been evaluated.
beforeEach(() => pass(60))

const pass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)

const create = async (fields: Partial<Note> = {}) =>
  (await ann.ask<Note>('/notes', { method: 'POST', body: { contentFormat: 'markdown', ...fields } })).body

/**
 * Takes nothing but the id from the given note and asks for the current version number, so a test
 * can go on passing the note it got from `create`, however often it was saved since. `fields` come
 * last and may override the text fields.
 */
async function save({ id }: Note, text: string, fields: Partial<Note> = {}): Promise<Note> {
  const { version } = (await ann.ask<Note>(`/notes/${id}`)).body
  const body = { content: text, contentText: text, version, ...fields }
  const answer = await ann.ask<Note>(`/notes/${id}`, { method: 'PUT', body })
  expect(answer.status).toBe(200)
  return answer.body
}

const list = async ({ id }: Note, query = '') =>
  (await ann.ask<{ versions: NoteVersion[]; total: number }>(`/shares/note/${id}/versions${query}`)).body

const open = async ({ id }: Note, version: NoteVersion | undefined) =>
  (await ann.ask<NoteVersion>(`/shares/note/${id}/versions/${version?.id}`)).body

/**
 * The texts in the order of the list, newest version first: `Promise.all` keeps that order,
 * whichever answer arrives first.
 */
const texts = async (note: Note) =>
  Promise.all((await list(note)).versions.map(async (version) => (await open(note, version)).content))

/**
 * Returns the whole answer instead of its body, because some tests expect a refusal and check its
 * status.
 */
const restore = ({ id }: Note, version: NoteVersion | undefined, by = ann) =>
  by.ask<Note>(`/shares/note/${id}/versions/${version?.id}/restore`, { method: 'POST' })

/**
 * 49 characters, repeated 8 times, make 392. That is more than the 200 which may disappear within
 * one version.
 */
const half = 'A long half that somebody wrote in an afternoon. '.repeat(8)

it('restores a text that was deleted an hour ago, and keeps the text written since', async () => {
  const note = await create({ title: 'Report' })
  await save(note, 'Beginning. ')
  const whole = await save(note, `Beginning. ${half}`)
  pass(1)
  await save(note, 'Beginning. ')
  // Every second save begins a version: at minute 0 the newest one is 5 minutes old and takes the
  // edit, at minute 5 it is 10 minutes old and doesn't. The deleted text must survive these later
  // versions, and so must its title, which changes here.
  for (let minute = 0; minute < 60; minute += 5) {
    pass(5)
    await save(note, `Beginning. Written in minute ${minute}.`, { title: 'Another title' })
  }
  const { versions } = await list(note)
  // Listed versions come without their text, so each is opened to find the one wanted.
  const found = await Promise.all(versions.map((version) => open(note, version)))
  const wanted = found.find(({ content }) => content === whole.content)
  const restored = (await restore(note, wanted)).body
  expect(restored).toMatchObject({ title: 'Report', content: whole.content, contentFormat: 'markdown' })
  expect((await ann.ask<Note>(`/notes/${note.id}`)).body).toMatchObject({ content: whole.content })

  const after = await list(note)
  expect(after.versions[0]).toMatchObject({
    changeType: 'restore',
    changeSummary: `Restored version ${wanted?.version}`,
    title: 'Report',
  })
  // Restoring replaces a text as well, so the last one written must have become a version of its
  // own.
  expect((await open(note, after.versions[1])).content).toBe('Beginning. Written in minute 55.')
})

// The count includes the version that the first save of `half` began. Cutting 220 characters
// exceeds the limit of 200, while an exact half, 196, would not. Swapping letters counts as
// removal from the first difference to the last: 32 letters change, but the range from 8 to 382
// has 374 characters. A new format begins a version even though the text stays the same.
it.each<[string, number, (note: Note) => Promise<unknown>]>([
  ['a word more', 1, (note) => save(note, `${half} more`)],
  ['a word less', 1, (note) => save(note, half.slice(0, -10))],
  ['another title', 1, (note) => save(note, half, { title: 'Title' })],
  ['half of it gone', 2, (note) => save(note, half.slice(220))],
  ['other words in its place', 2, (note) => save(note, half.replaceAll('a', 'o'))],
  ['another format', 2, (note) => save(note, half, { contentFormat: 'html' })],
  [
    'ten minutes',
    2,
    (note) => {
      // Exactly the limit: a version takes edits while its age is below ten minutes, so this one
      // no longer does.
      pass(10)
      return save(note, `${half} more`)
    },
  ],
])('after %s, the history has %i version(s)', async (_, count, change) => {
  const note = await create()
  await save(note, half)
  await change(note)
  expect((await list(note)).total).toBe(count)
  if (count > 1) expect((await texts(note))[1]).toBe(half)
})

// A note has no history until its first change. That change then adds two versions, the older one
// dated with the note's own `updatedAt`, or a single one if there was nothing to keep.
it('keeps the text that a note had before its first change, unless it was empty', async () => {
  const brought = await create({ content: half, contentText: half, updatedAt: '2015-05-01 08:00:00' })
  expect(await list(brought)).toEqual({ versions: [], total: 0, mayClear: true })
  await save(brought, 'new')
  expect(await texts(brought)).toEqual(['new', half])
  expect((await list(brought)).versions[1]?.createdAt).toBe('2015-05-01 08:00:00')

  // Counts as empty although the string isn't: `isEmpty` finds no node type besides doc and
  // paragraph, and attributes don't matter.
  const empty = '{"type":"doc","content":[{"type":"paragraph","attrs":{"indent":0}}]}'
  const blank = await create({ content: empty, contentFormat: 'tiptap-json' })
  await save(blank, empty.replace('}}', '},"content":[{"type":"text","text":"new"}]}'))
  expect((await list(blank)).total).toBe(1)
})

it('adds versions for comments, and keeps the old text on request', async () => {
  const note = await create()
  await save(note, 'one')
  // `beginVersion` must run in a transaction. The note is read anew on each call, since its
  // current version number decides whether an entry is added.
  const begin = (...change: [type: NoteVersion['changeType'], summary?: string]) =>
    createTransaction(db)(() => beginVersion({ db }, findNote(db, note.id)!, ...change))
  begin('comment', 'On “one”')
  begin('comment', 'On “one”')
  begin('edit')
  await save(note, 'two')
  // Of these two calls, the first adds an entry at note version 3. The second finds that entry
  // unused and adds nothing, and the next save joins it.
  begin('edit')
  begin('edit')
  await save(note, 'three')
  const { versions } = await list(note)
  expect(versions.map(({ version, changeType }) => `${version} ${changeType}`)).toEqual([
    '4 edit',
    '3 edit',
    '2 comment',
    '2 comment',
    '2 edit',
  ])
  expect(versions[0]?.version).toBe((await ann.ask<Note>(`/notes/${note.id}`)).body.version)
  expect(await texts(note)).toEqual(['three', 'two', 'one', 'one', 'one'])
  // Five entries need two stored texts: “one” is shared by three of them through its hash, and
  // “three” is still in the note itself.
  expect(db.prepare('SELECT COUNT(*) FROM note_version_texts WHERE noteId = ?').pluck().get(note.id)).toBe(2)
  expect((await list(note, '?limit=2&offset=3')).versions.map(({ version }) => version)).toEqual([2, 2])

  const cleared = await ann.ask(`/shares/note/${note.id}/versions`, { method: 'DELETE' })
  expect(cleared.body).toEqual({ count: 5 })
  expect((await list(note)).total).toBe(0)
})

// Follows one picture through being uploaded, used, removed and restored. Once it is left only in
// the history, seeing it takes the right to write, as reading the history does.
it('shows a picture that was removed from the note only to users who may write, and keeps its file', async () => {
  const note = await create()
  const upload = async () => {
    const form = new FormData()
    form.append('noteId', note.id)
    form.append('file', new File(['secret'], 'photo.png', { type: 'image/png' }))
    return (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
  }
  const invite = async (name: string, right: string) => {
    const visitor = await server.register(name)
    const id = db.prepare('SELECT id FROM users WHERE username = ?').pluck().get(name)
    const grant = "INSERT INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, 'member', ?, '')"
    db.prepare(grant).run(`note:${note.id}`, id, right)
    return visitor
  }
  const reader = await invite('reader', 'comment')
  const writer = await invite('writer', 'write')
  const photo = await upload()
  const seen = async (by: TestClient) => (await by.fetch(`/api/attachments/${photo.id}`)).status
  const addresses = async (by: TestClient) => {
    const path = `/attachments/access/urls?noteId=${note.id}`
    return Object.keys((await by.ask<{ urls: object }>(path)).body.urls)
  }
  expect(await seen(reader)).toBe(200)
  await save(note, `![](${photo.url})`)
  expect(await seen(reader)).toBe(200)

  // Few characters go, but an attachment's id goes with them, which is enough for `removesMuch` to
  // begin a version.
  await save(note, 'covered')
  expect([await seen(reader), await seen(writer)]).toEqual([404, 200])
  expect(await addresses(reader)).toEqual([])
  const { versions } = await list(note)
  expect((await open(note, versions[1])).accessUrls).toHaveProperty(photo.id)
  // The history still refers to the file, so deleting the attachment must not take it from the
  // writer, who can restore it below.
  await ann.ask(`/attachments/${photo.id}`, { method: 'DELETE' })
  expect(await seen(writer)).toBe(200)

  const history = `/shares/note/${note.id}/versions`
  expect((await reader.ask(history)).status).toBe(403)
  expect((await restore(note, versions[1], reader)).status).toBe(403)
  expect((await writer.ask(history)).body).toMatchObject({ mayClear: false })
  expect((await writer.ask(history, { method: 'DELETE' })).status).toBe(403)
  expect((await restore(note, versions[1], writer)).body.content).toContain(photo.id)
  expect(await seen(reader)).toBe(200)
})

// Old versions stay readable in both states; restoring them is what gets refused.
it('refuses to restore versions of locked and trashed notes', async () => {
  const note = await create()
  await save(note, half)
  await save(note, 'short')
  const { versions } = await list(note)
  // The flags add up, as nothing here unlocks the note before it is trashed: the second round
  // expects the code for trashed notes on one that was locked before.
  for (const [flag, code] of [
    ['isLocked', 'NOTE_LOCKED'],
    ['isTrashed', 'NOTE_TRASHED'],
  ] as const) {
    await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { [flag]: 1 } })
    expect((await open(note, versions[1])).content).toBe(half)
    expect(await restore(note, versions[1])).toMatchObject({ status: 409, body: { code } })
  }
})
