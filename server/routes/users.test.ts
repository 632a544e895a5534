/*
 * Runs the user administration routes against one real server that all tests in here share,
 * together with its database, the administrator's client and a confirmed sudo token. Setup starts
 * the server, then opens a second database connection on its data folder, signs in and confirms
 * the password, in that order because each step needs the one before. Accounts stay behind between
 * tests, so each test registers people under names of its own. Requests travel through the HTTP
 * client, while the direct connection creates or removes workspace memberships without going
 * through the workspace routes.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Attachment, Note, User } from '@/api/records'
import type { ManagedUser, UserDataSummary } from '@/api/routes/accounts'
import type { DiaryPost } from '@/api/routes/diary'
import type { Task, TaskUpdateResult } from '@/api/routes/tasks'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { openNote } from '../tests/testSharedNotes'
import type { Database } from '../types'

let server: TestServer
let db: Database
let admin: TestClient
let sudoToken: string
beforeAll(async () => {
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  admin = await server.signIn()
  sudoToken = await confirm(admin, 'tulip586')
})
afterAll(async () => {
  db.close()
  await server.close()
})

/**
 * Exchanges a password for the token that `manage` sends in its header. A plain `admin.ask` leaves
 * that header out, which is how the tests reach the refusals for an unconfirmed password.
 */
async function confirm(visitor: TestClient, password: string): Promise<string> {
  const body = { password }
  return (await visitor.ask<{ sudoToken: string }>('/auth/sudo', { method: 'POST', body })).body.sudoToken
}

/** Signed in as the administrator, with the password confirmed. */
const manage = <T = Record<string, unknown>>(method: string, path: string, body?: object) =>
  admin.ask<T>(path, { method, body, headers: { 'X-Sudo-Token': sudoToken } })

async function register(username: string) {
  const visitor = await server.register(username)
  const { id } = (await visitor.ask<User>('/me')).body
  return { visitor, id }
}

/**
 * The note has to exist first, because the upload form carries its id. The upload uses `fetch`
 * with the full `/api` path since its body is a form and not JSON.
 */
async function writeWithPicture(visitor: TestClient, title: string) {
  const note = (await visitor.ask<Note>('/notes', { method: 'POST', body: { title } })).body
  const form = new FormData()
  form.append('noteId', note.id)
  form.append('file', new File(['picture'], 'picture.png'))
  const file = (await (await visitor.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
  return { note, file }
}

/**
 * Writes the rows straight into the database. The first argument becomes the owner and all others
 * editors, so `createTeam(a, b)` gives one workspace with two members.
 */
function createTeam(owner: string, ...members: string[]) {
  const id = crypto.randomUUID()
  db.prepare("INSERT INTO workspaces (id, name, createdAt) VALUES (?, 'Team', '')").run(id)
  for (const user of [owner, ...members]) {
    db.prepare("INSERT INTO workspace_members VALUES (?, ?, ?, '')").run(id, user, user === owner ? 'owner' : 'editor')
  }
  return id
}

it('finds accounts by name, address, role and state', async () => {
  const create = (username: string, more = {}) =>
    admin.ask<ManagedUser>('/users', { method: 'POST', body: { username, password: 'secret', ...more } })
  const { id } = (await create('zoe', { email: 'zoe@garden.example', displayName: 'Zoë Ångström' })).body
  // Names are compared without regard to case, so "ZOE" collides with the "zoe" created just
  // before.
  expect((await create('ZOE')).body).toMatchObject({ code: 'USERNAME_TAKEN' })
  await manage('PATCH', `/users/${id}`, { isDisabled: true })
  const names = async (query: string) =>
    (await admin.ask<ManagedUser[]>(`/users?${query}`)).body.map(({ username }) => username)
  // The search ignores case beyond ASCII too: "ångs" is found inside "Zoë Ångström". The next
  // query matches the address in capitals and must satisfy all three filters at once.
  expect(await names('q=ångs')).toEqual(['zoe'])
  expect(await names('q=GARDEN.example&role=user&status=disabled')).toEqual(['zoe'])
  expect(await names('q=zoe&status=active')).toEqual([])
  expect(await names('role=admin')).toEqual(['admin'])
})

it('requires re-authentication for critical actions, and never removes the last administrator', async () => {
  const { visitor, id } = await register('mila')
  const own = (await admin.ask<User>('/me')).body.id
  // Each action is tried twice: by the administrator without the sudo token, and by an ordinary
  // user, who must be turned away for lacking the role. As no attempt may succeed, Mila's account
  // is still unchanged after the loop.
  for (const [method, path, body] of [
    ['POST', '/users', { username: 'boss', password: 'secret', role: 'admin' }],
    ['PATCH', `/users/${id}`, { role: 'admin' }],
    ['PATCH', `/users/${id}`, { isDisabled: true }],
    ['POST', `/users/${id}/reset-password`, { newPassword: 'second-password' }],
    ['DELETE', `/users/${id}`],
  ] as const) {
    expect(await admin.ask(path, { method, body })).toMatchObject({ status: 403, body: { code: 'SUDO_REQUIRED' } })
    expect((await visitor.ask(path, { method, body })).body).toMatchObject({ code: 'FORBIDDEN' })
  }
  // Giving up the own role passes the check for the own account and fails only once no active
  // administrator would be left. Disabling or deleting oneself is refused earlier, hence the other
  // code. The last line of the test shows that the refused role change was rolled back.
  expect((await manage('PATCH', `/users/${own}`, { role: 'user' })).body).toMatchObject({ code: 'LAST_ADMIN' })
  expect((await manage('PATCH', `/users/${own}`, { isDisabled: true })).body).toMatchObject({ code: 'OWN_ACCOUNT' })
  expect((await manage('DELETE', `/users/${own}`)).body).toMatchObject({ code: 'OWN_ACCOUNT' })
  expect((await admin.ask<User>('/me')).body.role).toBe('admin')
})

it('ends the sessions of users who get a new password or are disabled', async () => {
  const { visitor, id } = await register('tomek')
  // The page is connected before the reset, so the test can see the server close it with code 4401
  // and not merely refuse a later request.
  const page = await visitor.listen()
  await manage('POST', `/users/${id}/reset-password`, { newPassword: 'second-password' })
  expect(await page.closed).toBe(4401)
  const again = await server.signIn('tomek', 'second-password')
  expect((await again.ask('/me')).status).toBe(200)
  await manage('PATCH', `/users/${id}`, { isDisabled: true })
  expect((await again.ask('/me')).status).toBe(401)
})

it('deletes an account with its files, but no data of others', async () => {
  const { visitor, id } = await register('nora')
  const { file } = await writeWithPicture(visitor, 'Mine')
  // Files lie in subfolders named after the first two characters of their id.
  const onDisk = join(server.dataFolder, 'files', file.id.slice(0, 2), file.id)
  expect(existsSync(onDisk)).toBe(true)
  const colleague = await register('pavel')
  // With a second member in the workspace, deletion without a receiver is refused. Once the
  // colleague's membership row is gone, only the owner is left and the same request succeeds.
  const team = createTeam(id, colleague.id)
  expect((await admin.ask<UserDataSummary>(`/users/${id}/data-summary`)).body).toMatchObject({
    notes: 1,
    ownedWorkspaces: 1,
    workspaceMemberships: 0,
  })
  expect((await manage('DELETE', `/users/${id}`)).body).toMatchObject({ code: 'WORKSPACE_IN_USE' })
  db.prepare('DELETE FROM workspace_members WHERE workspaceId = ? AND userId = ?').run(team, colleague.id)
  expect((await manage('DELETE', `/users/${id}`)).body).toEqual({ success: true, transferred: false })
  expect(existsSync(onDisk)).toBe(false)
  expect((await visitor.ask('/me')).status).toBe(401)
})

it('keeps an image that a deleted account had added to a note of somebody else', async () => {
  const [owner, guest] = [await register('olga'), await register('quentin')]
  const { file } = await writeWithPicture(guest.visitor, 'Mine')
  const body = { workspaceId: createTeam(owner.id, guest.id), contentFormat: 'markdown' }
  const note = (await owner.visitor.ask<Note>('/notes', { method: 'POST', body })).body
  // The guest's picture belongs to a note of their own, and only this typed text makes the owner's
  // note use it. The deletion follows at once, so the server has to save the open shared document
  // before it decides which files to remove.
  await (await openNote(note, guest.visitor)).type(0, `![](/api/attachments/${file.id})`)
  await manage('DELETE', `/users/${guest.id}`)
  expect(await (await owner.visitor.fetch(`/api/attachments/${file.id}`)).text()).toBe('picture')
})

it('names the authors of a team’s tasks and moments after their accounts were deleted', async () => {
  const [owner, heir] = [await register('hanna'), await register('emil')]
  const [member, transferred] = [await register('vera'), await register('wim')]
  const team = createTeam(owner.id, member.id, transferred.id)
  const inTeam = `?workspaceId=${team}`
  const weekly = { dueDate: '2026-03-02', repeatRule: 'weekly' }
  const tasks: Task[] = []
  for (const { visitor } of [member, transferred, owner]) {
    tasks.push(
      (await visitor.ask<Task>(`/tasks${inTeam}`, { method: 'POST', body: { title: 'Water', ...weekly } })).body,
    )
    await visitor.ask(`/diary${inTeam}`, { method: 'POST', body: { contentText: 'Rain' } })
  }
  // Neither account owns the workspace, so Vera's can be deleted without a receiver although
  // others still work there. Wim's data goes to Emil, yet the tasks and moments must keep naming
  // Wim.
  await manage('DELETE', `/users/${member.id}`)
  await manage('DELETE', `/users/${transferred.id}?transferTo=${heir.id}`)
  const authors = async (visitor: TestClient) => {
    const listed = (await visitor.ask<Task[]>(`/tasks${inTeam}`)).body
    const { items } = (await visitor.ask<{ items: DiaryPost[] }>(`/diary/timeline${inTeam}`)).body
    // Sorting makes the comparison independent of the order in which the server lists entries.
    return [listed, items].map((list) => list.map(({ creatorName }) => creatorName).sort())
  }
  const names = ['hanna', 'vera', 'wim']
  expect(await authors(owner.visitor)).toEqual([names, names])
  // Completing Vera's weekly task generates the next one. It carries her name although Hanna
  // toggled it and Vera's account no longer exists, which is why "vera" appears twice among the
  // tasks at the end but once among the moments.
  const next = await owner.visitor.ask<TaskUpdateResult>(`/tasks/${tasks[0]?.id}/toggle`, { method: 'PATCH' })
  expect(next.body.generatedTask?.creatorName).toBe('vera')
  await manage('DELETE', `/users/${owner.id}?transferTo=${heir.id}`)
  expect(await authors(heir.visitor)).toEqual([['hanna', 'vera', 'vera', 'wim'], names])
})

it('transfers all data, but not to disabled users', async () => {
  const { visitor, id } = await register('lena')
  const heir = await register('ivo')
  const { note, file } = await writeWithPicture(visitor, 'Left behind')
  createTeam(id, heir.id)
  const shutOut = await register('rosa')
  await manage('PATCH', `/users/${shutOut.id}`, { isDisabled: true })
  // Covers the three kinds of receiver that are refused: the account itself, a disabled user and
  // an unknown id. A refusal leaves the account in place, so the loop can go on and the valid
  // transfer below still finds it.
  for (const receiver of [id, shutOut.id, 'nobody']) {
    const { body } = await manage('DELETE', `/users/${id}?transferTo=${receiver}`)
    expect(body).toMatchObject({ code: 'RECEIVER_INVALID' })
  }
  // The heir's page listens before the transfer, so that it is connected when the event goes out.
  const page = await heir.visitor.listen()
  expect((await manage('DELETE', `/users/${id}?transferTo=${heir.id}`)).body.transferred).toBe(true)
  await page.next('notes:imported')
  expect((await heir.visitor.ask<Note>(`/notes/${note.id}`)).body.title).toBe('Left behind')
  expect(await (await heir.visitor.fetch(`/api/attachments/${file.id}`)).text()).toBe('picture')
})
