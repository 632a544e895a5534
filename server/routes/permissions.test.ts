/*
 * Checks sharing from the guest's side: what someone sees, finds and may do after being given a
 * role on a single folder or note. Each test registers a new owner and guest and builds a private
 * folder holding a note and a subfolder with another note. Usually only the subfolder is shared,
 * so anything from the outer folder that reaches the guest is a leak. The server is shared by all
 * tests, and the growing `turn` keeps user names distinct.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { type Note, type Notebook, type NoteListItem, rightsOn, type SearchHit, type User } from '@/api/records'
import type { NodeMember, NodeRole } from '@/api/routes/tree'
import type { KnowledgeTreeNode } from '@/tree/model'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let owner: TestClient
let guest: TestClient
let guestId: string
let folder: Notebook
let inside: Note
let beside: Note
let turn = 0

const nodes = '/knowledge-tree/nodes'
const post = async <T>(visitor: TestClient, path: string, body: object) =>
  (await visitor.ask<T>(path, { method: 'POST', body })).body

/**
 * Returns the whole answer, since several tests expect a refusal and look at its status. Giving
 * `by` lets someone other than the owner try it.
 */
const give = (subject: string, rolePreset: NodeRole, id = folder.id, by = owner) =>
  by.ask(`${nodes}/notebook:${id}/permissions`, { method: 'PUT', body: { subject, rolePreset } })

const sharedWith = async (visitor: TestClient) =>
  (await visitor.ask<{ nodes: KnowledgeTreeNode[] }>('/knowledge-tree/shared-with-me?workspaceId=personal')).body.nodes

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

beforeEach(async () => {
  turn += 1
  owner = await server.register(`owner${turn}`)
  guest = await server.register(`guest${turn}`)
  guestId = (await guest.ask<User>('/me')).body.id
  const secret = await post<Notebook>(owner, '/notebooks', { name: 'Secret plans' })
  // Lies inside the secret folder, so sharing it must not reveal its parent.
  folder = await post<Notebook>(owner, '/notebooks', { name: 'Shared', parentId: secret.id })
  // Both notes contain the same word, so a search for it would bring up `beside` as well if rights
  // were ignored.
  const text = { contentText: 'zebra', content: 'zebra', contentFormat: 'markdown' }
  inside = await post<Note>(owner, '/notes', { title: 'Inside', notebookId: folder.id, ...text })
  beside = await post<Note>(owner, '/notes', { title: 'Beside', notebookId: secret.id, ...text })
})

it('shows only the shared folder in tree, list, search and realtime messages', async () => {
  // The guest listens before the role is given, otherwise the message about it could be missed.
  const page = await guest.listen()
  await give(guestId, 'editor')
  expect(await page.next('notes:imported')).toMatchObject({ reason: 'rights-changed' })

  const root = `notebook:${folder.id}`
  // Sorting by id fixes the order: `note:` comes before `notebook:` because the colon sorts before
  // the letter b. The shared folder has a null parent here although it lies in another folder,
  // which the guest must not learn.
  expect((await sharedWith(guest)).sort((a, b) => (a.id < b.id ? -1 : 1))).toMatchObject([
    { id: `note:${inside.id}`, parentId: root, sharedRootId: root, access: { source: 'inherited' } },
    { id: root, parentId: null, sharedRootId: root, access: { capabilities: { canEdit: true, canMove: false } } },
  ])
  const list = await guest.ask<NoteListItem[]>(`/notes?workspaceId=personal&notebookId=${folder.id}`)
  expect(list.body.map(({ id }) => id)).toEqual([inside.id])
  const hits = await guest.ask<SearchHit[]>('/search?q=zebra')
  expect(hits.body).toMatchObject([{ id: inside.id, notebookId: folder.id, notebookName: 'Shared' }])

  // Notes created by the guest belong to the owner, who is notified and sees them.
  const written = await post<Note>(guest, '/notes', { title: 'Answer', notebookId: folder.id })
  expect(written.userId).toBe(inside.userId)
  expect((await owner.ask(`/notes/${written.id}`)).status).toBe(200)

  // The hidden note is changed first. Had its message leaked, it would be the next one the guest's
  // page receives, instead of the one titled `Told`.
  await owner.ask(`/notes/${beside.id}`, { method: 'PUT', body: { title: 'Still secret', version: beside.version } })
  await owner.ask(`/notes/${inside.id}`, { method: 'PUT', body: { title: 'Told', version: inside.version } })
  expect(await page.next('note:updated')).toMatchObject({ title: 'Told' })

  await owner.ask(`${nodes}/${root}/permissions/${guestId}`, { method: 'DELETE' })
  expect(await sharedWith(guest)).toEqual([])
  expect((await guest.ask<SearchHit[]>('/search?q=zebra')).body).toEqual([])
  // After the removal the note is answered as not found and not as forbidden, so the guest can't
  // tell that it still exists.
  expect((await guest.ask(`/notes/${inside.id}`)).status).toBe(404)
})

it('asks for the password of a parent folder only when the user can see that folder', async () => {
  await give(guestId, 'editor')
  const secret = `notebook:${beside.notebookId}`
  // Locks the parent, which the guest can't see yet. Asking for its password would reveal it, so
  // `inside` must still be found.
  await owner.ask(`${nodes}/${secret}/password`, { method: 'PUT', body: { newPassword: 'tulip' } })
  const found = async () => (await guest.ask<SearchHit[]>('/search?q=zebra')).body.map(({ id }) => id)
  expect(await found()).toEqual([inside.id])
  // Now the guest can see the locked parent, so its password applies to everything below. Neither
  // note is found, although the role on the subfolder remains.
  await give(guestId, 'readonly', beside.notebookId)
  expect(await found()).toEqual([])
})

it('shares a note without revealing the name or other notes of its folder', async () => {
  // Written out because `give` only addresses notebooks.
  await owner.ask(`${nodes}/note:${inside.id}/permissions`, {
    method: 'PUT',
    body: { subject: guestId, rolePreset: 'readonly' },
  })
  // Matches the search and lies in the same folder, so it would appear if sharing one note opened
  // its surroundings.
  await post<Note>(owner, '/notes', { title: 'Another zebra', notebookId: folder.id })
  const answers = [
    await guest.ask<SearchHit[]>('/search?q=zebra'),
    await guest.ask<NoteListItem[]>(`/notes?notebookId=${folder.id}`),
  ]
  for (const { body } of answers) {
    expect(body.map(({ id }) => id)).toEqual([inside.id])
    // Searches the complete answer as text, so the folder's name is noticed in any field.
    expect(JSON.stringify(body)).not.toContain('Shared')
  }
})

it('lets only managers change rights, except their own and the owner’s', async () => {
  const ownerId = inside.userId as string
  const third = (await (await server.register(`third${turn}`)).ask<User>('/me')).body.id
  await give(guestId, 'maintainer')
  // The same request is tried twice: a maintainer is refused, an admin succeeds. The guest's own
  // role is changed in between by the owner.
  expect((await give(third, 'readonly', folder.id, guest)).status).toBe(403)
  await give(guestId, 'admin')
  expect((await give(third, 'readonly', folder.id, guest)).status).toBe(200)
  // The refusals differ by cause: 403 for one's own role, 400 for the owner or an unknown role,
  // and 404 for an unknown user.
  expect((await give(guestId, 'readonly', folder.id, guest)).status).toBe(403)
  expect((await give(ownerId, 'readonly', folder.id, guest)).status).toBe(400)
  expect((await give(third, 'king' as NodeRole)).status).toBe(400)
  expect((await give('nobody', 'readonly')).status).toBe(404)
  const { body } = await guest.ask<{ direct: NodeMember[]; inheritsFromParent: boolean }>(
    `${nodes}/notebook:${folder.id}/permissions`,
  )
  // Only the two successful grants are listed, in the order they were first given. The refused
  // attempts left nothing behind.
  expect(body.direct.map(({ userId, rolePreset }) => [userId, rolePreset])).toEqual([
    [guestId, 'admin'],
    [third, 'readonly'],
  ])
  expect(body.inheritsFromParent).toBe(true)
})

it.each(['readonly', 'editor', 'maintainer'] as const)(
  'tells %s of a note what they may do with it',
  async (preset) => {
    await give(guestId, preset)
    // No expectation is written down per role. What `rightsOn` promises is compared with what the
    // server really accepts, so the two can't drift apart.
    const told = rightsOn((await guest.ask<Note>(`/notes/${inside.id}`)).body)
    const tries = { mayWrite: { isPinned: 1 }, mayMove: { isTrashed: 1 } }
    for (const [right, change] of Object.entries(tries)) {
      const { status } = await guest.ask(`/notes/${inside.id}`, { method: 'PUT', body: change })
      // The name of the right is part of both sides, so a failure shows which one disagreed.
      expect([right, status === 200]).toEqual([right, told[right as keyof typeof tries]])
    }
  },
)

it('reports a rule that gives a user less than their new role', async () => {
  const { id } = folder
  const rule = (permission: string, allowDownload = true) => {
    const body = { permission, allowDownload }
    return owner.ask(`/notebooks/${id}/permission-overrides/${guestId}`, { method: 'PUT', body })
  }
  // A second way to share the folder, with role names of its own. Both have to report the same
  // conflict.
  const share = (role: string) =>
    owner.ask(`/notebooks/${id}/members`, { method: 'POST', body: { userId: guestId, role } })
  const cases = [
    ['none', 'CLOSED_BY_RULE'],
    ['read', 'LIMITED_BY_RULE'],
  ] as const
  for (const [permission, code] of cases) {
    await rule(permission)
    const refusal = { status: 409, body: { code } }
    expect(await give(guestId, 'editor')).toMatchObject(refusal)
    expect(await share('editor')).toMatchObject(refusal)
  }
  // The `read` rule from the last round is still in force. It leaves room for `readonly`, so this
  // succeeds where `editor` was refused.
  expect((await give(guestId, 'readonly')).status).toBe(200)
  // Only this role includes the right to download.
  await rule('read', false)
  expect(await give(guestId, 'readonly')).toMatchObject({ status: 409, body: { code: 'LIMITED_BY_RULE' } })
  // Passes under the same rule, as `viewer` doesn't promise downloads.
  expect((await share('viewer')).status).toBe(200)
})

it('finds active users by name or by their complete e-mail address', async () => {
  const admin = await server.signIn()
  const find = async (q: string) =>
    (await guest.ask<User[]>(`/users/search?q=${encodeURIComponent(q)}`)).body.map(({ username }) => username)
  const body = {
    username: `Ling${turn}`,
    displayName: '林小雨 Özlem',
    email: `rain${turn}@example.org`,
    password: 'long-enough',
  }
  await post<User>(admin, '/users', { ...body, role: 'user' })
  expect(await find(`ling${turn}`)).toEqual([body.username])
  // SQLite's built-in `lower` only changes ASCII letters, so `özl` finds this name only if the
  // database also folds the capital Ö.
  for (const part of ['小雨', 'Özlem', 'özl']) expect(await find(part)).toContain(body.username)
  expect(await find(`RAIN${turn}@example.org`)).toEqual([body.username])
  // Part of an address finds nobody, otherwise a domain would list all its users.
  expect(await find('example.org')).toEqual([])
  const found = await guest.ask(`/users/search?q=ling${turn}`)
  // No address may appear anywhere in the answer, even when the user was found by name.
  expect(JSON.stringify(found.body)).not.toContain('@')
})
