/*
 * Checks link search and tags for two users whose access overlaps in part: a workspace they share,
 * a folder shared with one of them, and folders that only their owner can open. The setup builds
 * these once, and the tests then compare what each user gets for the same note.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, SearchHit, Tag, User } from '@/api/records'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

/* Link search and tags use the space of the open note, not the space that the reader is in. */

let server: TestServer
/** Owns a private folder, shares one below it with Ben, and is in a workspace with him. */
let ann: TestClient
let ben: TestClient
let team: string
/**
 * In the shared folder, where Ben is an editor.
 */
let shared: Note
/**
 * In the private folder above the shared one. Membership of the lower folder doesn't open it to
 * Ben.
 */
let hidden: Note
let teams: Note

/**
 * Returns the body without checking the status, so a failed setup request shows up only in later
 * steps.
 */
const post = async <T>(visitor: TestClient, path: string, body: object = {}) =>
  (await visitor.ask<T>(path, { method: 'POST', body })).body

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
  ben = await server.register('ben')
  const { id: benId } = (await ben.ask<User>('/me')).body
  team = (await post<{ id: string }>(ann, '/workspaces', { name: 'Team' })).id
  const { code } = await post<{ code: string }>(ann, `/workspaces/${team}/invites`, { role: 'editor' })
  await post(ben, '/workspaces/join', { code })
  const secret = await post<Notebook>(ann, '/notebooks', { name: 'Secret' })
  const travel = await post<Notebook>(ann, '/notebooks', { name: 'Travel', parentId: secret.id })
  await post(ann, `/notebooks/${travel.id}/members`, { userId: benId, role: 'editor' })
  const plans = await post<Notebook>(ann, '/notebooks', { name: 'Plans', workspaceId: team })
  const own = await post<Notebook>(ben, '/notebooks', { name: 'Own' })
  // All four titles contain "train", so one search text matches every note, and the results differ
  // only by space and rights.
  const note = (visitor: TestClient, notebookId: string, title: string) =>
    post<Note>(visitor, '/notes', { title, notebookId, contentFormat: 'markdown' })
  shared = await note(ann, travel.id, 'Train to Rome')
  hidden = await note(ann, secret.id, 'Train for two')
  teams = await note(ann, plans.id, 'Train the team')
  await note(ben, own.id, "Ben's train set")
})
afterAll(() => server.close())

it('suggests link targets from the note’s workspace or, in a shared folder, the notes that the reader sees there', async () => {
  // Sorted, so that the ranking of the search doesn't matter.
  const foundBeside = async (visitor: TestClient, { id }: Note) =>
    (await visitor.ask<SearchHit[]>(`/search?q=train&noteId=${id}`)).body.map(({ title }) => title).sort()
  expect(await foundBeside(ben, teams)).toEqual(['Train the team'])
  // Ben's own note is missing because it is in another space, and "Train for two" because he can't
  // read it.
  expect(await foundBeside(ben, shared)).toEqual(['Train to Rome'])
  expect(await foundBeside(ann, shared)).toEqual(['Train for two', 'Train to Rome'])
  // A note that the user can't read gives 404 instead of an empty list.
  expect((await ben.ask(`/search?q=train&noteId=${hidden.id}`)).status).toBe(404)
})

it('creates tags on a shared note in its owner’s space, and hides the owner’s other tags', async () => {
  const tags = async (visitor: TestClient, query = '') =>
    (await visitor.ask<Tag[]>(`/tags${query}`)).body.map(({ name }) => name)
  const own = await post<Tag>(ann, '/tags', { name: 'divorce' })
  // Ben creates the tag, but it goes to Ann's space: his own list stays empty, while hers has
  // both. For the note he sees just the tag that is on it, not "divorce".
  const abroad = await post<Tag>(ben, '/tags', { name: 'abroad', noteId: shared.id })
  expect([await tags(ben, `?noteId=${shared.id}`), await tags(ben), await tags(ann)]).toEqual([
    ['abroad'],
    [],
    ['abroad', 'divorce'],
  ])
  // Creating a tag with a noteId also puts it on that note.
  expect((await ann.ask<Note>(`/notes/${shared.id}`)).body.tags?.map(({ name }) => name)).toEqual(['abroad'])

  const listening = await ann.listen()
  const onNote = (tag: Tag) => `/tags/note/${shared.id}/tag/${tag.id}`
  const statuses = []
  // Adding a tag that is already there succeeds, and so does removing it. After that the tag is on
  // no note that Ben can read, so he can't add it again and gets 404.
  for (const method of ['POST', 'DELETE', 'POST']) statuses.push((await ben.ask(onNote(abroad), { method })).status)
  // For the same reason Ben can't use Ann's other tag, even when he knows its id. The two requests
  // after it name a note that is closed to him.
  statuses.push((await ben.ask(onNote(own), { method: 'POST' })).status)
  statuses.push((await ben.ask('/tags', { method: 'POST', body: { name: 'x', noteId: hidden.id } })).status)
  statuses.push((await ben.ask(`/tags?noteId=${hidden.id}`)).status)
  // Ann's window reads its tags again.
  for (let count = 0; count < 2; count += 1) await listening.next('tags:changed')
  listening.close()
  expect(statuses).toEqual([200, 200, 404, 404, 404, 404])
})
