/*
 * Runs the conflict rules for access settings end to end against a test server. Each entry of the
 * table sets up one resource and returns what the forms had loaded, two competing changes, and
 * what must stand after the first of them. The first test plays every entry through the same
 * steps: first save, refused second save, repeated first save, and a second save made knowingly.
 * The second test covers removal, where a stricter grant hides a more generous one from the folder
 * above. The server and both accounts are shared, so the entries create their own resources.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, User } from '@/api/records'
import type { PersonalAccessToken } from '@/api/routes/accounts'
import type { NotebookPublication } from '@/api/routes/publication'
import type { NotebookShareLink, NoteShare } from '@/api/routes/sharing'
import { startTestServer, type TestServer, type Visitor } from '../tests/testServer'

/* Two people change the same permission: the second is told, and decides. */

let server: TestServer
let ann: Visitor
let ben: Visitor
let benId: string

/**
 * Both changes go out under ann's account. What makes the second one a conflict is the outdated
 * base, not who sends it. The optional code is there to read refusals from the same answer type.
 */
const send = <T>(method: string, path: string, body: object) => ann.ask<T & { code?: string }>(path, { method, body })
const post = async <T>(path: string, body: object) => (await send<T>('POST', path, body)).body
/**
 * Creates a new folder on each call, so a case calls it once and keeps the path.
 */
const folderPath = async () => `/notebooks/${(await post<Notebook>('/notebooks', { name: 'Garden' })).id}`

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
  ben = await server.register('ben')
  benId = (await ben.ask<User>('/me')).body.id
})
afterAll(() => server.close())

interface Form {
  path: string
  method?: string
  /** What both forms were filled with. */
  base: object
  theirs: object
  mine: object
  /** Where it can be read, and what of `theirs` stands there. */
  at: string
  stands: object
}

/**
 * Milliseconds in a day of 24 hours.
 */
const day = 86_400_000
/**
 * Rounds up to midnight UTC, so the time has no seconds that a comparison to the minute would
 * drop. Called at noon UTC with 1, it gives the midnight 36 hours ahead.
 */
const inDays = (days: number) => new Date(Math.ceil(Date.now() / day + days) * day).toISOString()

/**
 * The given settings come last and so replace the defaults. The returned base has the token and
 * the password mark from the answer, but not the secret, just as a form would know them.
 */
async function publication(settings: object, secret?: string): Promise<Pick<Form, 'path' | 'at' | 'base'>> {
  const path = `${await folderPath()}/publication`
  const switches = { allowDownload: true, allowComment: false, allowEdit: false, allowReshare: false }
  const base = { accessMode: 'link', permission: 'read', expiresAt: null, ...switches, ...settings }
  const { token, passwordMark } = (await send<NotebookPublication>('PUT', path, { ...base, secret })).body
  return { path, at: path, base: { ...base, token, passwordMark } }
}

/**
 * The same address serves for changing the link and for reading it back.
 */
async function noteLink(): Promise<Pick<Form, 'path' | 'at' | 'base'>> {
  const { id: noteId } = await post<Note>('/notes', { title: 'Beds' })
  const base = { permission: 'edit', expiresAt: null, maxViews: null }
  const { id, passwordMark } = await post<NoteShare>('/shares', { noteId, ...base })
  return { path: `/shares/${id}`, at: `/shares/${id}`, base: { ...base, passwordMark } }
}

/**
 * These are functions because the table is built when the module loads, before beforeAll has set
 * benId and started the server.
 */
const forms: Record<string, () => Promise<Form>> = {
  'a rule that shuts somebody out': async () => {
    const rules = `${await folderPath()}/permission-overrides`
    const base = { permission: 'read', allowDownload: true, allowReshare: false }
    await send('PUT', `${rules}/${benId}`, base)
    // An array in toMatchObject must match in length too, so the single entry in stands also
    // proves that no second direct rule has appeared.
    const [theirs, mine] = [{ permission: 'none' }, { permission: 'comment' }]
    return { path: `${rules}/${benId}`, base, theirs, mine, at: rules, stands: { direct: [theirs] } }
  },
  "a folder's new password": async () => {
    // Saving mine blindly would open to everybody a folder that has just been given a password.
    const theirs = { accessMode: 'password', secret: 'tulip' }
    const stands = { accessMode: 'password', hasSecret: true }
    return { ...(await publication({})), theirs, mine: { accessMode: 'public' }, stands }
  },
  'another password for a folder': async () => {
    // The mode is 'password' both in the base and in the stored state, so it shows no change by
    // itself. Only the password mark in the base tells that 'tulip' has given way to 'snowdrop'.
    const form = await publication({ accessMode: 'password' }, 'tulip')
    const stands = { accessMode: 'password' }
    return { ...form, theirs: { secret: 'snowdrop' }, mine: { accessMode: 'link' }, stands }
  },
  'what guests of a folder may do': async () => {
    const form = await publication({ permission: 'write', allowComment: true, allowEdit: true })
    // Theirs and mine name different fields, so the conflict depends on the permission and the
    // switches being compared as one group. Theirs made allowComment differ from the base (1
    // against 0), and mine differs from the stored permission 'write'.
    const theirs = { allowComment: false }
    const mine = { permission: 'comment', allowEdit: false }
    return { ...form, theirs, mine, stands: { permission: 'write', allowComment: 0 } }
  },
  "a note link's permission": async () => {
    const theirs = { permission: 'view' }
    return { ...(await noteLink()), theirs, mine: { permission: 'comment' }, stands: theirs }
  },
  "a note link's end": async () => {
    const theirs = { expiresAt: inDays(1) }
    return { ...(await noteLink()), theirs, mine: { expiresAt: inDays(100) }, stands: theirs }
  },
  "a note link's password": async () => {
    // The answer tells only that there is a password, so the refusal of 'snowdrop' is what shows
    // that it didn't replace 'tulip'.
    const theirs = { password: 'tulip' }
    return { ...(await noteLink()), theirs, mine: { password: 'snowdrop' }, stands: { hasPassword: true } }
  },
  'the role that an invitation gives': async () => {
    const path = `${await folderPath()}/share-link`
    const settings = { role: 'editor', maxUses: 9, expiresAt: null }
    const { token } = await post<NotebookShareLink>(path, settings)
    // Theirs cuts the limit from 9 to 1, and a blind save of mine would raise it to 90.
    const theirs = { maxUses: 1 }
    return {
      path,
      method: 'PATCH',
      base: { ...settings, token },
      theirs,
      mine: { maxUses: 90 },
      at: path,
      stands: theirs,
    }
  },
  'the role of a member in the tree': async () => {
    // Turns the folder's path into the id of its node in the tree, 'notebook:' followed by the
    // folder's id.
    const path = `/knowledge-tree/nodes/${(await folderPath()).replace('/notebooks/', 'notebook:')}/permissions`
    await send('PUT', path, { subject: benId, rolePreset: 'maintainer' })
    const [base, theirs, mine] = ['maintainer', 'readonly', 'editor'].map((rolePreset) => ({ rolePreset }))
    // The subject says whose role is meant. It goes with both changes, but not into the base.
    const subject = { subject: benId }
    return {
      path,
      base: { ...base },
      theirs: { ...subject, ...theirs },
      mine: { ...subject, ...mine },
      at: path,
      stands: { direct: [{ ...theirs }] },
    }
  },
  'the role of whom both let in': async () => {
    const folder = await folderPath()
    const path = `${folder}/members`
    const [theirs, mine] = [
      { userId: benId, role: 'viewer' },
      { userId: benId, role: 'editor' },
    ]
    // A null role means that both forms were loaded while ben was no member yet. The empty object
    // matches whoever is listed first, and the length of the array leaves room for ben alone
    // besides.
    return { path, method: 'POST', base: { role: null }, theirs, mine, at: path, stands: [{}, theirs] }
  },
  'a folder that both open to a token': async () => {
    const notebookId = (await folderPath()).replace('/notebooks/', '')
    const base = { resourceMode: 'restricted', notebookResources: [] }
    await post('/tokens', { ...base, name: 'Reader', scopes: ['notes:read'], expiresInDays: 30 })
    // Takes the first token of ann's list, and stands expects that list to have one entry. Another
    // case that creates a token for ann would break both.
    const [token] = (await ann.ask<{ tokens: PersonalAccessToken[] }>('/tokens')).body.tokens
    const entry = (permission: string) => ({
      notebookResources: [{ notebookId, permission, includeDescendants: false }],
    })
    const [theirs, mine] = [entry('read'), entry('write')]
    const path = `/tokens/${token?.id}/resources`
    return { path, method: 'PATCH', base, theirs, mine, at: '/tokens', stands: { tokens: [theirs] } }
  },
  'the role of a member of a workspace': async () => {
    const { id } = await post<{ id: string }>('/workspaces', { name: 'Team' })
    const { code } = await post<{ code: string }>(`/workspaces/${id}/invites`, { role: 'admin', maxUses: 1 })
    // Ben has to join by himself with the code, which makes him the admin that the base names.
    await ben.ask('/workspaces/join', { method: 'POST', body: { code } })
    const path = `/workspaces/${id}/members`
    const [base, theirs, mine] = [{ role: 'admin' }, { role: 'viewer' }, { role: 'editor' }]
    return { path: `${path}/${benId}`, base, theirs, mine, at: path, stands: [{}, theirs] }
  },
}

it.each(Object.entries(forms))('never changes back unseen: %s', async (_, open) => {
  const { path, method = 'PUT', base, theirs, mine, at, stands } = await open()
  const save = async (change: object) => {
    // The settings are sent in full with the change on top, and base comes last with the values as
    // loaded. The server can tell from the difference what the sender has chosen.
    const { status, body } = await send(method, path, { ...base, ...change, base })
    return body.code ?? status
  }
  expect(await save(theirs)).toBe(200)
  expect(await save(mine)).toBe('ACCESS_CHANGED')
  // Reading the state back shows that the refused save has left nothing behind, not even in part.
  expect((await ann.ask(at)).body).toMatchObject(stands)
  // The first answer was lost.
  expect(await save(theirs)).toBe(200)
  expect((await ann.ask(at)).body).toMatchObject(stands)
  // Whoever has seen theirs decides.
  const seen = { ...base, ...theirs, passwordMark: (await ann.ask<NoteShare>(at)).body.passwordMark }
  // Forms never receive a password, so the base leaves out secret and password and names the
  // stored one by its mark alone. With that base the same change as before goes through.
  expect(
    (await send(method, path, { ...seen, ...mine, base: { ...seen, secret: undefined, password: undefined } })).status,
  ).toBe(200)
})

// Each row gives a label, the method for granting, the field that holds the role, the generous
// value, the stricter value and the address for a folder.
it.each([
  ['a rule', 'PUT', 'permission', 'write', 'none', (id: string) => `/notebooks/${id}/permission-overrides/${benId}`],
  ['a member', 'POST', 'role', 'editor', 'viewer', (id: string) => `/notebooks/${id}/members`],
  [
    'a role',
    'PUT',
    'rolePreset',
    'editor',
    'readonly',
    (id: string) => `/knowledge-tree/nodes/notebook:${id}/permissions`,
  ],
])('gives nobody more by removing %s that others have made stricter', async (_, method, name, seen, stricter, at) => {
  const above = await post<Notebook>('/notebooks', { name: 'Home' })
  const { id } = await post<Notebook>('/notebooks', { name: 'Letters', parentId: above.id })
  const note = await post<Note>('/notes', { title: 'Dear Bob', notebookId: id })
  // Asks as ben, so this is the right that results from both folders together. It is undefined if
  // he can't read the note, since a refusal has no permission in its body.
  const rightNow = async () => (await ben.ask<Note>(`/notes/${note.id}`)).body.permission
  // Sends ben's id under both names, so that one body fits all three routes.
  const give = (folder: string, role: string) =>
    send(method, at(folder), { userId: benId, subject: benId, [name]: role })
  const remove = async (folder: string, role: string) => {
    // The address of a rule already ends with ben's id and the others don't. Cutting it off first
    // means that it is appended exactly once.
    const path = at(folder).replace(`/${benId}`, '')
    const { status, body } = await send('DELETE', `${path}/${benId}`, { base: { [name]: role } })
    return body.code ?? status
  }

  // The upper folder gets the generous value and the lower one the stricter, so deleting the lower
  // grant would give ben more.
  await give(above.id, seen)
  await give(id, stricter)
  const before = await rightNow()
  expect(await remove(id, seen)).toBe('ACCESS_CHANGED')
  // The rights can only be compared after the grant has been deleted, so an unchanged right shows
  // that the refusal has undone the deletion.
  expect(await rightNow()).toBe(before)
  // The same removal is accepted once its base names the stricter value, although ben gains by it:
  // the sender has seen what they remove.
  expect(await remove(id, stricter)).toBe(200)
  expect(await rightNow()).toBe('write')
  // Whoever loses by it is removed, also after others have given them more.
  expect(await remove(above.id, stricter)).toBe(200)
  expect(await rightNow()).toBe(undefined)
})
