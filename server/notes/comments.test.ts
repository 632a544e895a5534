/*
 * Exercises the comment routes of a note over HTTP, against a running test server. A second
 * connection to the same database does what the requests don't cover: it grants rights, deletes an
 * account and deletes a note. The first four tests share one note, owned by ann, and depend on
 * their order: they expect exact lists, so the first two remove the comments they add, and the
 * fourth deletes the note itself. The parametrized test at the end therefore creates its own note
 * for each format.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import type { NewNoteComment, NoteComment } from '@/api/routes/sharing'
import { openDatabase } from '../data/db'
import { deleteAccount } from '../data/ownedTables'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { Database } from '../types'

let server: TestServer
let db: Database
let ann: TestClient
let note: Note

beforeAll(async () => {
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  ann = await server.register('ann')
  note = (await ann.ask<Note>('/notes', { method: 'POST', body: { title: 'Plan' } })).body
})
afterAll(async () => {
  db.close()
  await server.close()
})

const userId = (name: string) => db.prepare('SELECT id FROM users WHERE username = ?').pluck().get(name) as string

/**
 * Writes the grant straight into the table, so the shared note must exist before the call. The
 * returned client is signed in as the new user.
 */
async function invite(name: string, right: string): Promise<TestClient> {
  const visitor = await server.register(name)
  const grant = "INSERT INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, 'member', ?, '')"
  db.prepare(grant).run(`note:${note.id}`, userId(name), right)
  return visitor
}

/**
 * A function, because `note` is only assigned in `beforeAll`, after this line has run.
 */
const path = () => `/shares/note/${note.id}/comments`
const list = async (visitor: TestClient) => (await visitor.ask<NoteComment[]>(path())).body
const add = (visitor: TestClient, comment: Partial<NewNoteComment>) =>
  visitor.ask<NoteComment>(path(), { method: 'POST', body: comment })

it('creates a comment once when it is sent again, and never replaces another user’s comment with the same id', async () => {
  const comment = { id: randomUUID(), content: 'Once' }
  const bob = await invite('bob', 'comment')
  // The second request finds the stored row by its id, sees the same author and returns that row
  // instead of inserting another.
  for (let time = 0; time < 2; time += 1) expect((await add(ann, comment)).body.id).toBe(comment.id)
  // The id is taken by ann's comment, so bob's is stored under a random id.
  expect((await add(bob, { ...comment, content: 'Mine' })).body).toMatchObject({ content: 'Mine', username: 'bob' })
  expect((await list(ann)).flatMap(({ content }) => (/Once|Mine/.test(content) ? content : []))).toEqual([
    'Once',
    'Mine',
  ])
  for (const { id } of await list(ann)) await ann.ask(`${path()}/${id}`, { method: 'DELETE' })
  // The id no longer exists, but the same id and content were delivered before. The answer still
  // confirms the comment, while the list stays empty.
  expect((await add(ann, comment)).body).toMatchObject(comment)
  expect(await list(ann)).toEqual([])
  // Same id with different content: this counts as a new comment and is kept, under the requested
  // id.
  await add(ann, { ...comment, content: 'Once more' })
  expect(await list(ann)).toMatchObject([{ content: 'Once more' }])
  // Leaves the shared note without comments, which the exact lists in the next tests rely on.
  await ann.ask(`${path()}/${comment.id}`, { method: 'DELETE' })
})

it('checks the rights to write, resolve and delete comments', async () => {
  const [reader, commenter, writer] = [
    await invite('reader', 'read'),
    await invite('commenter', 'comment'),
    await invite('writer', 'write'),
  ]
  const thread = (await add(commenter, { content: ' Really? ', anchorData: '{}' })).body
  expect(thread).toMatchObject({
    content: 'Really?',
    username: 'commenter',
    anchorData: '{}',
    isResolved: 0,
    isGuest: 0,
  })
  expect((await add(reader, { content: 'I, too' })).status).toBe(403)
  // A reply has no passage of its own: `addComment` stores null for the anchor as soon as there is
  // a `parentId`.
  const reply = (await add(writer, { content: 'Yes.', parentId: thread.id, anchorData: '{}' })).body
  expect(reply).toMatchObject({ parentId: thread.id, anchorData: null })

  const change = (visitor: TestClient, method: string, comment: NoteComment, end = '', body?: object) =>
    visitor.ask<NoteComment>(`${path()}/${comment.id}${end}`, { method, body })
  // Neither the author of the thread nor a user with the right to write may resolve it; among
  // these users only ann, the note's owner, can.
  for (const visitor of [reader, commenter, writer]) {
    expect((await change(visitor, 'PATCH', thread, '/resolve')).status).toBe(403)
  }
  // Without a body, the request toggles the state: 0 becomes 1 here, and 0 again with the next
  // call.
  expect((await change(ann, 'PATCH', thread, '/resolve')).body).toEqual({ ...thread, isResolved: 1 })
  expect((await change(ann, 'PATCH', thread, '/resolve')).body).toEqual(thread)
  // Two users resolve the comment at once, then two reopen it.
  for (const isResolved of [1, 1, 0, 0]) {
    // With a body, the request sets the state, so repeating it changes nothing. Toggling would
    // give 1, 0, 1, 0 instead of the expected 1, 1, 0, 0.
    const answer = await change(ann, 'PATCH', thread, '/resolve', { isResolved: !!isResolved })
    expect(answer.body).toEqual({ ...thread, isResolved })
  }
  expect((await change(writer, 'DELETE', thread)).status).toBe(403)
  expect(await list(reader)).toEqual([thread, reply])
  // Deleting the thread takes the writer's reply with it, hence the empty list afterwards.
  expect((await change(commenter, 'DELETE', thread)).status).toBe(200)
  expect(await list(reader)).toEqual([])
})

it('refuses invalid comments, and replies to comments of other notes', async () => {
  const other = (await ann.ask<Note>('/notes', { method: 'POST', body: { title: 'Other' } })).body
  const first = (await add(ann, { content: 'First' })).body
  const reply = (await add(ann, { content: 'Reply', parentId: first.id })).body
  // In turn: no content, nothing left after trimming, one character above the limit of 1000, and a
  // reply to a reply.
  for (const wrong of [{}, { content: '  ' }, { content: 'x'.repeat(1001) }, { content: 'x', parentId: reply.id }]) {
    expect((await add(ann, wrong)).status, JSON.stringify(wrong).slice(0, 40)).toBe(400)
  }
  const elsewhere = `/shares/note/${other.id}/comments`
  // Comments are looked up by note and id together, so a parent from another note counts as not
  // found, even though ann owns both notes.
  const misplaced = await ann.ask(elsewhere, { method: 'POST', body: { content: 'x', parentId: first.id } })
  expect(misplaced.status).toBe(404)
  expect((await ann.ask(`${elsewhere}/${first.id}`, { method: 'DELETE' })).status).toBe(404)
  expect(await list(ann)).toEqual([first, reply])
})

it('keeps the version of the note and the names of deleted accounts, and deletes comments with the note', async () => {
  const guest = await invite('leaving', 'comment')
  await add(guest, { content: 'Goodbye' })
  // `note` was fetched before any comment existed, so this covers the comments of the earlier
  // tests too.
  expect((await ann.ask<Note>(`/notes/${note.id}`)).body).toMatchObject({
    version: note.version,
    updatedAt: note.updatedAt,
  })
  deleteAccount(db, userId('leaving'))
  // The list is oldest first, so the last entry is the goodbye. Its name now comes from
  // `guestName`, but without a `shareId` the comment still doesn't count as a guest's.
  expect((await list(ann)).at(-1)).toMatchObject({ userId: null, displayName: 'leaving', isGuest: 0 })
  // Plain SQL bypasses the server's code, so the database itself has to remove the comments. The
  // count spans all notes, and works because the earlier tests left no comments elsewhere.
  db.prepare('DELETE FROM notes WHERE id = ?').run(note.id)
  expect(db.prepare('SELECT COUNT(*) FROM note_comments').pluck().get()).toBe(0)
})

it.each(['markdown', 'tiptap-json'] as const)(
  'moves a commented passage when the text around it or in it changes (%s)',
  async (format) => {
    const first = 'Only what is sure may go.'
    const blocks = (text: string) =>
      JSON.stringify({
        type: 'doc',
        content: text.split('\n\n').map((text) => ({ type: 'paragraph', content: [{ type: 'text', text }] })),
      })
    const contentOf = (text: string) => (format === 'markdown' ? text : blocks(text))
    const body = { title: 'Marked', content: contentOf(first), contentText: first, contentFormat: format }
    let marked = (await ann.ask<Note>('/notes', { method: 'POST', body })).body
    const comments = `/shares/note/${marked.id}/comments`
    const editor = format === 'markdown' ? 'markdown' : 'tiptap'
    // `start` and `end` are offsets into the text, `end` exclusive: "Only " has 5 characters and
    // the quote 12, so the passage spans 5 to 17.
    const anchor = {
      version: 1,
      kind: 'text',
      editor,
      quote: 'what is sure',
      prefix: 'Only ',
      suffix: ' may go.',
      start: 5,
      end: 17,
    }
    const anchorData = JSON.stringify(anchor)
    await ann.ask(comments, { method: 'POST', body: { content: 'By whom?', anchorData } })
    // Saves a new text and returns the passage's current quote. Each save sends the version that
    // the previous one returned, so calls must run one after another. The original `anchorData`
    // must stay as it was sent; only `anchorNow` follows the text.
    async function write(text: string): Promise<unknown> {
      const change = { content: contentOf(text), contentText: text, version: marked.version }
      marked = (await ann.ask<Note>(`/notes/${marked.id}`, { method: 'PUT', body: change })).body
      const [comment] = (await ann.ask<NoteComment[]>(comments)).body
      expect(comment?.anchorData).toBe(anchorData)
      return comment?.anchorNow && JSON.parse(comment.anchorNow).quote
    }
    expect(await write('New. Only what is really sure may go.')).toBe('what is really sure')
    // The edit replaces the first word of the passage, so the new words at its edge must count as
    // part of it.
    expect(await write('New. Only all that is really sure may go.')).toBe('all that is really sure')
    // With the passage gone, the anchor remains with an empty quote. The next save brings the
    // words back and expects the passage to be found again.
    expect(await write('New. Only may go.')).toBe('')
    expect(await write('New. Only all that is really sure may go.')).toBe('all that is really sure')
  },
)
