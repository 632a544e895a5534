/*
 * Tests joining, roles, removal and deletion of workspaces over HTTP on one shared server. The
 * same registered owner creates a fresh workspace for each test, so roles and invitations of one
 * test don't reach another. Other people get in the way real users do, by posting the code of an
 * invitation that the owner created.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import type { Workspace, WorkspaceInvite, WorkspaceMember } from '@/api/routes/accounts'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let owner: TestClient
beforeAll(async () => {
  server = await startTestServer()
  owner = await server.register('owner')
})
afterAll(() => server.close())

const post = <T>(visitor: TestClient, path: string, body: object = {}) => visitor.ask<T>(path, { method: 'POST', body })
const idOf = async (visitor: TestClient) => (await visitor.ask<{ id: string }>('/me')).body.id

async function createTeam(): Promise<string> {
  return (await post<Workspace>(owner, '/workspaces', { name: 'Team', icon: '🌱' })).body.id
}

/**
 * Invites an editor unless `fields` says otherwise, as it is spread last and can replace the role
 * or add limits such as `maxUses`.
 */
async function invite(team: string, fields = {}): Promise<WorkspaceInvite> {
  return (await post<WorkspaceInvite>(owner, `/workspaces/${team}/invites`, { role: 'editor', ...fields })).body
}

it('lets people join with a valid code', async () => {
  const team = await createTeam()
  const { code } = await invite(team, { maxUses: 1 })
  expect(code).toMatch(/^[A-Z0-9]{10}$/)
  const [lin, mei] = [await server.register('lin'), await server.register('mei')]
  const join = (visitor: TestClient, typed: string) => post(visitor, '/workspaces/join', { code: typed })

  // The code is accepted in lower case. Owner and newcomer make the member count 2.
  expect(await join(lin, code.toLowerCase())).toMatchObject({
    status: 200,
    body: { workspace: { id: team, name: 'Team', role: 'editor', memberCount: 2 } },
  })
  // The single use is already spent, yet a member who enters the code again is told so and gets no
  // error. Mei, who isn't a member, is refused with the same code below.
  expect((await join(lin, code)).body).toEqual({ alreadyMember: true, workspaceId: team })
  const refused = { status: 400, body: { code: 'INVITE_INVALID' } }
  expect(await join(mei, code)).toMatchObject(refused)
  expect(await join(mei, 'UNKNOWN123')).toMatchObject(refused)
  // Expired one second before it was created, so the test needs no waiting.
  const over = await invite(team, { expiresAt: new Date(Date.now() - 1000).toISOString() })
  expect(await join(mei, over.code)).toMatchObject(refused)
  expect((await post(owner, `/workspaces/${team}/invites`, { role: 'editor', maxUses: -1 })).status).toBe(400)
  expect((await post(owner, `/workspaces/${team}/invites`, { role: 'owner' })).status).toBe(400)

  const attempts = []
  // Wrong codes are answered with 429 after enough tries. Only the last of the 20 answers is
  // checked, so the test doesn't fix the exact limit.
  for (let tries = 0; tries < 20; tries += 1) attempts.push((await join(mei, 'GUESS00000')).status)
  expect(attempts.at(-1)).toBe(429)
})

it('checks which role may manage what in a workspace', async () => {
  const team = await createTeam()
  // The keys are the names used in the table of expected answers below. "admin" is a role within
  // the workspace, whereas "administrator" is the administrator of the whole server, who never
  // joins.
  const people: Record<string, TestClient> = { owner, stranger: await server.register('stranger') }
  for (const role of ['admin', 'editor', 'viewer']) {
    const visitor = await server.register(`the-${role}`)
    await post(visitor, '/workspaces/join', { code: (await invite(team, { role })).code })
    people[role] = visitor
  }
  people.administrator = await server.signIn()
  // A member whose role can be changed without disturbing the people under test.
  const other = await server.register('other')
  await post(other, '/workspaces/join', { code: (await invite(team)).code })
  const otherId = await idOf(other)
  const ownerId = await idOf(owner)

  // Only the status codes matter here.
  const doors: [string, string, object | undefined, Record<string, number>][] = [
    ['GET', '', undefined, { owner: 200, admin: 200, viewer: 200, stranger: 404, administrator: 404 }],
    ['GET', '/members', undefined, { owner: 200, viewer: 200, stranger: 404, administrator: 404 }],
    ['GET', '/invites', undefined, { owner: 200, admin: 200, editor: 403, viewer: 403, stranger: 404 }],
    ['PUT', '', { name: 'Crew' }, { owner: 200, admin: 200, editor: 403, stranger: 404, administrator: 200 }],
    ['PUT', `/members/${otherId}`, { role: 'viewer' }, { owner: 200, admin: 200, editor: 403, stranger: 404 }],
    ['PUT', `/members/${ownerId}`, { role: 'viewer' }, { owner: 409, admin: 409, editor: 403 }],
    ['DELETE', `/members/${ownerId}`, undefined, { admin: 409, editor: 403 }],
    ['PUT', '/features', { tasks: false }, { owner: 200, admin: 403, editor: 403, stranger: 404 }],
    ['POST', '/leave', undefined, { owner: 409, stranger: 404 }],
    ['DELETE', '', undefined, { admin: 403, editor: 403, stranger: 404 }],
  ]
  // The requests run in table order and those that succeed leave their mark: the new name and the
  // disabled tasks are checked further down. Deleting the workspace is therefore tried only by
  // people who must be refused. Strangers get 404 and not 403, so they don't learn that the
  // workspace exists.
  for (const [method, path, body, answers] of doors) {
    const given: Record<string, number> = {}
    for (const userId of Object.keys(answers)) {
      given[userId] = (await people[userId]!.ask(`/workspaces/${team}${path}`, { method, body })).status
    }
    // Comparing the whole set of answers at once shows every role that differs, and the message
    // names the request.
    expect(given, `${method} ${path}`).toEqual(answers)
  }
  const members = (await people.viewer!.ask<WorkspaceMember[]>(`/workspaces/${team}/members`)).body
  expect(members[0]).toMatchObject({ username: 'owner', role: 'owner' })
  // Follows from the owner having switched tasks off in the table above.
  expect((await people.editor!.ask(`/tasks?workspaceId=${team}`)).body).toMatchObject({ code: 'FEATURE_DISABLED' })
  expect((await people.viewer!.ask('/workspaces/all')).status).toBe(403)
  const all = (await people.administrator.ask<Workspace[]>('/workspaces/all')).body
  // The five members are the owner, the three invited roles and the extra member. The stranger and
  // the administrator don't count.
  expect(all.find(({ id }) => id === team)).toMatchObject({ name: 'Crew', ownerUsername: 'owner', memberCount: 5 })
})

it('notifies removed members, and moves all content to the owner when the workspace is deleted', async () => {
  const team = await createTeam()
  const zoe = await server.register('zoe')
  await post(zoe, '/workspaces/join', { code: (await invite(team)).code })
  const notebook = (await post<Notebook>(zoe, '/notebooks', { name: 'Plans', workspaceId: team })).body
  // The note names only its notebook, and belongs to the workspace through it.
  const note = (await post<Note>(zoe, '/notes', { title: 'Ours', notebookId: notebook.id })).body

  // Zoe's page is open before she is removed, so that the event can reach it. Afterwards she loses
  // even the note she wrote herself.
  const page = await zoe.listen()
  await owner.ask(`/workspaces/${team}/members/${await idOf(zoe)}`, { method: 'DELETE' })
  expect(await page.next('workspace:updated')).toMatchObject({ workspaceId: team })
  expect((await zoe.ask(`/notes/${note.id}`)).status).toBe(404)

  expect((await owner.ask(`/workspaces/${team}`, { method: 'DELETE' })).status).toBe(200)
  // The note survives the workspace: it now has no workspace and opens for the owner, though Zoe
  // had written it.
  expect((await owner.ask<Note>(`/notes/${note.id}`)).body).toMatchObject({ title: 'Ours', workspaceId: null })
  expect((await owner.ask<Workspace[]>('/workspaces')).body.map(({ id }) => id)).not.toContain(team)
})
