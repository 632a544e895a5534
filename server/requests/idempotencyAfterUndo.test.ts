/*
 * Checks that a stored response isn't repeated once someone else has undone what it reports. Each
 * entry of `cases` prepares its own resources and describes a POST, the request that undoes it and
 * the rows to count; one shared test then sends the POST twice, lets Ben undo it and sends it a
 * third time. Ann owns the team, Ben is its admin, and Cleo is the one who gains and loses access.
 * Rows are counted directly in the database, because an answer alone doesn't show whether the work
 * was done. The last three tests cover states that are replaced rather than deleted: a role, an
 * account and the URL of a feed.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { NoteSplitResult, User } from '@/api/records'
import type { NotebookPublication } from '@/api/routes/publication'
import { openDatabase } from '../data/db'
import { post } from '../tests/posts/post'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { Database } from '../types'

/*
 * A response is lost, another user undoes the change, and the first request is sent again. It may run again or be refused,
 * but must not get the stored response, which is untrue by now.
 */

interface Case {
  /**
   * Sends the request; Ann if omitted.
   */
  user?: TestClient
  path: string
  body?: object
  /** Sent by another user who may do that. */
  undoneBy: [method: string, path: string]
  /** SQL after `FROM` for the rows that the request creates. */
  createdRows: string
}

let server: TestServer
let db: Database
let ann: TestClient
let ben: TestClient
let cleo: TestClient
let cleoId: string
let team: string

beforeAll(async () => {
  server = await startTestServer()
  // A second connection to the server's database, for counting rows without going through the API.
  db = openDatabase(server.dataFolder)
  ann = await server.register('ann')
  ben = await server.register('ben')
  cleo = await server.register('cleo')
  cleoId = (await cleo.ask<User>('/me')).body.id
  team = (await post(ann, '/workspaces', { name: 'Team' })).id
  // As an admin, Ben may undo what others did in the team. `invite` reads `team`, so the team must
  // exist first.
  await post(ben, '/workspaces/join', { code: await invite('admin') })
})
afterAll(async () => {
  db.close()
  await server.close()
})

const invite = async (role: string) => (await post<{ code: string }>(ann, `/workspaces/${team}/invites`, { role })).code

/**
 * Without a parent, `parentId` is undefined and JSON leaves it out.
 */
const folder = (parentId?: string) => post(ann, '/notebooks', { name: 'Garden', workspaceId: team, parentId })

/**
 * Two headings of level 1, so that the note can be split: section 0 is One, section 1 is Two.
 */
const content = '# One\n\nRoses\n\n# Two\n\nTulips'
const note = async () =>
  post<{ id: string; version: number }>(ann, '/notes', {
    title: 'Beds',
    notebookId: (await folder()).id,
    workspaceId: team,
    content,
    contentFormat: 'markdown',
  })

/** A folder within another one, and the request that deletes the latter. */
async function folderInBranch(): Promise<{ twig: string; undoneBy: [string, string] }> {
  const { id } = await folder()
  // Names only the outer folder. What was created in the inner one can't be found by the ids in
  // this URL, so the response must be recognized as untrue by the state of the created resource.
  const undoneBy: [string, string] = ['DELETE', `/knowledge-tree/nodes/notebook:${id}?mode=subtree`]
  return { twig: (await folder(id)).id, undoneBy }
}

/**
 * Functions, because `it.each` reads the entries before `beforeAll` has started the server and
 * registered the users.
 */
const cases: Record<string, () => Promise<Case>> = {
  'a tag on a note': async () => {
    const [{ id }, tag] = [await note(), await post(ann, '/tags', { name: 'red', workspaceId: team })]
    // The same path creates and deletes, so `deleteAbout([path])` finds the response by its path
    // alone.
    const path = `/tags/note/${id}/tag/${tag.id}`
    return { path, undoneBy: ['DELETE', path], createdRows: `note_tags WHERE noteId = '${id}'` }
  },
  'who has joined a folder by its link': async () => {
    const { id } = await folder()
    const { token } = await post<{ token: string }>(ann, `/notebooks/${id}/share-link`, { role: 'viewer' })
    // The URL for joining has a token instead of the folder's id, so the paths don't match. This
    // one names the folder and Cleo. `findAbout` counts Cleo as the sender, so a stored response
    // that lists the folder reaches 1 + 1 of 2 and is dropped.
    const undoneBy: Case['undoneBy'] = ['DELETE', `/notebooks/${id}/members/${cleoId}`]
    const createdRows = `node_grants WHERE node = 'notebook:${id}' AND userId = '${cleoId}'`
    return { user: cleo, path: `/notebooks/share/${token}/join`, undoneBy, createdRows }
  },
  'who has joined a public folder': async () => {
    const { id } = await folder()
    const publication = { accessMode: 'public', permission: 'write', allowComment: true, allowEdit: true }
    const opened = { method: 'PUT', body: publication }
    const { token } = (await ann.ask<NotebookPublication>(`/notebooks/${id}/publication`, opened)).body
    // Another way in, but it ends in the same kind of row and is undone by the same request as
    // joining by a link.
    const undoneBy: Case['undoneBy'] = ['DELETE', `/notebooks/${id}/members/${cleoId}`]
    const createdRows = `node_grants WHERE node = 'notebook:${id}' AND userId = '${cleoId}'`
    return { user: cleo, path: `/shared/notebook-public/${token}/join`, undoneBy, createdRows }
  },
  'who has joined a team': async () => ({
    user: cleo,
    path: '/workspaces/join',
    body: { code: await invite('viewer') },
    undoneBy: ['DELETE', `/workspaces/${team}/members/${cleoId}`],
    createdRows: `workspace_members WHERE userId = '${cleoId}'`,
  }),
  'the role of a member': async () => {
    const { id } = await folder()
    // Here Ann grants the access, so the sender of the request isn't the member who is removed.
    const createdRows = `node_grants WHERE node = 'notebook:${id}' AND userId = '${cleoId}'`
    const path = `/notebooks/${id}/members`
    const body = { userId: cleoId, role: 'viewer' }
    return { path, body, undoneBy: ['DELETE', `${path}/${cleoId}`], createdRows }
  },
  'the link to a folder': async () => {
    const path = `/notebooks/${(await folder()).id}/share-link`
    // Counts the whole table, which works because only the difference between before and after
    // matters.
    return { path, body: { role: 'viewer' }, undoneBy: ['DELETE', path], createdRows: 'notebook_invitations' }
  },
  'a folder in a branch that is deleted': async () => {
    const { twig, undoneBy } = await folderInBranch()
    // Only folders that aren't marked as deleted, since a marked row would still be counted after
    // the undoing.
    const createdRows = `notebooks WHERE isDeleted = 0 AND parentId = '${twig}'`
    return { path: '/notebooks', body: { name: 'Leaf', parentId: twig, workspaceId: team }, undoneBy, createdRows }
  },
  'a long note in a branch that is deleted': async () => {
    const { twig, undoneBy } = await folderInBranch()
    // 30,000 characters, to cover a long response as well as the short ones of the other cases.
    const body = { title: 'Leaf', notebookId: twig, workspaceId: team, content: 'Words '.repeat(5000) }
    return { path: '/notes', body, undoneBy, createdRows: `notes WHERE isTrashed = 0 AND notebookId = '${twig}'` }
  },
  'the link to a note': async () => {
    const { id: noteId } = await note()
    const createdRows = `note_shares WHERE isActive = 1 AND noteId = '${noteId}'`
    // The id of the link is known only from the first answer, so the test fills in `$id` later.
    return { path: '/shares', body: { noteId, permission: 'view' }, undoneBy: ['DELETE', '/shares/$id'], createdRows }
  },
  'the copy of a note': async () => {
    // The source is outside the team. Ben undoes the copy in the team's folder, not this note.
    const { id, version } = await post<{ id: string; version: number }>(ann, '/notes', { title: 'Mine' })
    const { id: targetNotebookId } = await folder()
    const body = { sourceNoteIds: [id], expectedVersions: { [id]: version }, mode: 'copy', targetNotebookId }
    const undoneBy: Case['undoneBy'] = ['DELETE', '/knowledge-tree/nodes/note:$note?mode=subtree']
    const createdRows = `notes WHERE isTrashed = 0 AND notebookId = '${targetNotebookId}'`
    return { path: '/note-transfers', body: { ...body, targetWorkspaceId: team }, undoneBy, createdRows }
  },
  'a note that was split': async () => {
    const { id, version } = await note()
    const body = { version, headingLevel: 1, sectionIndexes: [1] }
    const createdRows = "notes WHERE isTrashed = 0 AND title = 'Two'"
    // This undoing is a POST, which drops stored responses only if its route sets
    // `invalidatesResponses`; a DELETE always tries to.
    return { path: `/notes/${id}/split`, body, undoneBy: ['POST', `/notes/${id}/split/$operationId/undo`], createdRows }
  },
}

it.each(Object.entries(cases))('repeats the response only while it is true: %s', async (_, begin) => {
  const { user = ann, path, body = {}, undoneBy, createdRows } = await begin()
  const headers = { 'X-Request-Key': randomUUID() }
  // The same key and body each time, so the three calls count as one request.
  const ask = () =>
    user.ask<{ id: string; notes?: { id: string }[] } & NoteSplitResult>(path, { method: 'POST', body, headers })
  const count = () => db.prepare(`SELECT COUNT(*) FROM ${createdRows}`).pluck().get()
  // Taken after `begin`, so rows from the preparation don't count as created.
  const before = count()
  const first = await ask()
  expect(first.status, JSON.stringify(first.body)).toBe(200)
  const made = count()
  expect(made).not.toBe(before)
  // Until it is undone, the response is true and must come back without another row.
  expect((await ask()).body).toEqual(first.body)
  expect(count()).toBe(made)
  const [method, address] = undoneBy
  const { id, operationId, notes: [copy] = [] } = first.body
  // An address without a placeholder stays as it is, even if the answer lacks that field.
  const undone = address.replace('$id', id).replace('$operationId', operationId).replace('$note', String(copy?.id))
  const { status } = await ben.ask(undone, { method, ...(method === 'POST' && { body: {} }) })
  expect(status).toBe(200)
  // Makes sure that the undoing worked; otherwise the last check would prove nothing.
  expect(count()).toBe(before)
  const isRefused = (await ask()).status >= 400
  // With 0 rows before and 1 made, a refused request must leave 0 and a successful one must lead
  // to 1 again. The stored response would fail here: it reports success while the count stays 0.
  expect(count()).toBe(isRefused ? before : made)
})

it('assigns a role again that was replaced since', async () => {
  const { id } = await folder()
  const path = `/notebooks/${id}/members`
  const choose = (role: string, key: string) =>
    ann.ask(path, { method: 'POST', body: { userId: cleoId, role }, headers: { 'X-Request-Key': key } })
  const key = randomUUID()
  await choose('viewer', key)
  await choose('editor', randomUUID())
  // Equal to the first request in key and body. If its stored response were sent, Cleo would stay
  // an editor.
  await choose('viewer', key)
  const role = db.prepare('SELECT right FROM node_grants WHERE node = ? AND userId = ?').pluck()
  // The role of a viewer is stored as the right `read`.
  expect(role.get(`notebook:${id}`, cleoId)).toBe('read')
})

it('changes an account once per request, but again if it was changed since', async () => {
  const dan = await server.register('dan')
  const change = (fields: object, key: string) => {
    const body = { currentPassword: 'secret-password', ...fields }
    return dan.ask<{ token?: string }>('/auth/change-password', {
      method: 'POST',
      body,
      headers: { 'X-Request-Key': key },
    })
  }
  const key = randomUUID()
  await change({ newEmail: 'dan@home.test' }, key)
  await change({ newEmail: 'dan@work.test' }, randomUUID())
  await change({ newEmail: 'dan@home.test' }, key)
  expect((await dan.ask<User>('/me')).body.email).toBe('dan@home.test')
  const [first, again] = [randomUUID(), 'another-password']
  const { token } = (await change({ newPassword: again }, first)).body
  expect(token).toBeTruthy()
  // The repeated request still has the old password as `currentPassword`, which is no longer
  // right. Only the stored response can answer it with the same token.
  expect((await change({ newPassword: again }, first)).body.token).toBe(token)
})

it('returns the latest URL of a calendar feed', async () => {
  const ask = (path: string, key: string) =>
    ann.ask(`/task-calendar/feed${path}`, { method: 'POST', body: {}, headers: { 'X-Request-Key': key } })
  // One key for opening the feed and one for renewing its URL; both are used again after the URL
  // has changed.
  const [opened, renewed] = [randomUUID(), randomUUID()]
  await ask('', opened)
  const { body } = await ask('/rotate-token', renewed)
  expect((await ask('/rotate-token', renewed)).body).toEqual(body)
  // The first answer to this key had the URL from before the renewal, so repeating it would hand
  // out an outdated one.
  expect((await ask('', opened)).body).toEqual(body)
  const latest = await ask('/rotate-token', randomUUID())
  expect((await ask('', opened)).body).toEqual(latest.body)
  // A third URL is in force now, so the response to the earlier renewal must not come back either.
  expect((await ask('/rotate-token', renewed)).body).not.toEqual(body)
})
