/*
 * Plays two users who open the same rights form on one test server, and expects a save or removal
 * based on outdated values to be refused with the code `ACCESS_CHANGED`. Such requests carry
 * `base`, the values that the sender had loaded. Two tables drive the shared tests: `forms` for
 * overwriting and `removals` for deleting grants, and single tests cover cases that fit neither.
 * The table keys are data as well: the last test takes the routes from them, adds those in
 * `others`, and fails if the app has a matching route that is in none of the three.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, User } from '@/api/records'
import type { PersonalAccessToken } from '@/api/routes/accounts'
import type { NotebookPublication } from '@/api/routes/publication'
import type { NotebookShareLink, NoteShare } from '@/api/routes/sharing'
import { listRoutes } from '../tests/testRoutes'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

/*
 * If two users change the same permission, the second save is refused. Each route that changes rights must be listed here,
 * with a test or the reason why an outdated page can't extend rights with it.
 */

let server: TestServer
/**
 * Ann sends the changes of both users, since what counts is the `base` in a request and not who
 * sends it.
 */
let ann: TestClient
/**
 * Ben receives the rights, and the tests read through him what he really holds.
 */
let ben: TestClient
/**
 * Still undefined while the tables below are built. It is therefore read inside functions, which
 * run after `beforeAll`.
 */
let benId: string

/**
 * The body type joins the success and the refusal, whose `code` names the reason. The status isn't
 * checked here, so a failed preparation shows up in a later expectation.
 */
const send = <T>(method: string, path: string, body: object) => ann.ask<T & { code?: string }>(path, { method, body })
const post = async <T>(path: string, body: object) => (await send<T>('POST', path, body)).body
/**
 * Creates a new folder on each call, so that rules, members and links of one test can't reach
 * another. Call it once per test and keep the result.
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
  /**
   * The address of both saves. The HTTP method isn't stored here, as it is the first word of the
   * key in `forms`.
   */
  path: string
  /** The values that both forms had loaded. */
  base: object
  /**
   * What the first user changes. It is saved first and must stand.
   */
  theirs: object
  /**
   * What the second user changes, still based on `base`. It is refused until `base` contains the
   * first user's values.
   */
  mine: object
  /** The path from which the result is read, and the expected part of `theirs`. */
  at: string
  stands: object
}

const day = 86_400_000
/**
 * Rounds up to a midnight in UTC, so the result is at least `days` days ahead and less than one
 * day more. On day 20000.3 since 1970, `inDays(1)` gives the start of day 20002.
 */
const inDays = (days: number) => new Date(Math.ceil(Date.now() / day + days) * day).toISOString()

/**
 * Publishes a new folder and returns the form as a page would have loaded it. `settings` are
 * spread last and so override the defaults. The `secret` is sent but kept out of the returned
 * `base`, where `passwordMark` represents it.
 */
async function publication(settings: object, secret?: string): Promise<Pick<Form, 'path' | 'at' | 'base'>> {
  const path = `${await folderPath()}/publication`
  const switches = { allowDownload: true, allowComment: false, allowEdit: false, allowReshare: false }
  const base = { accessMode: 'link', permission: 'read', expiresAt: null, ...switches, ...settings }
  // The server assigns both values, so they can be added to `base` only after the first save.
  const { token, passwordMark } = (await send<NotebookPublication>('PUT', path, { ...base, secret })).body
  return { path, at: path, base: { ...base, token, passwordMark } }
}

/**
 * Shares a new note by link, without end, view limit or password. Requests for saving and reading
 * go to the same path.
 */
async function noteLink(): Promise<Pick<Form, 'path' | 'at' | 'base'>> {
  const { id: noteId } = await post<Note>('/notes', { title: 'Beds' })
  const base = { permission: 'edit', expiresAt: null, maxViews: null }
  const { id, passwordMark } = await post<NoteShare>('/shares', { noteId, ...base })
  return { path: `/shares/${id}`, at: `/shares/${id}`, base: { ...base, passwordMark } }
}

/** Key: the route, and what both users change. */
const forms: Record<string, () => Promise<Form>> = {
  'PUT /notebooks/:id/permission-overrides/:userId: who is shut out': async () => {
    const rules = `${await folderPath()}/permission-overrides`
    const base = { permission: 'read', allowDownload: true, allowReshare: false }
    await send('PUT', `${rules}/${benId}`, base)
    // From `read`, one user shuts Ben out while the other raises him to `comment`. If the second
    // save passed, Ben would be let in again.
    const [theirs, mine] = [{ permission: 'none' }, { permission: 'comment' }]
    return { path: `${rules}/${benId}`, base, theirs, mine, at: rules, stands: { direct: [theirs] } }
  },
  'PUT /notebooks/:id/publication: a new password': async () => {
    // The answer is checked through `hasSecret`, next to the mode. Saving `mine` would open the
    // folder to the public without the new password.
    const theirs = { accessMode: 'password', secret: 'tulip' }
    const stands = { accessMode: 'password', hasSecret: true }
    return { ...(await publication({})), theirs, mine: { accessMode: 'public' }, stands }
  },
  'PUT /notebooks/:id/publication: another password': async () => {
    // The mode is `password` from the start and the first user replaces just the secret. No other
    // value in `base` changes, so `passwordMark` alone can reveal that the form is outdated.
    const form = await publication({ accessMode: 'password' }, 'tulip')
    const stands = { accessMode: 'password' }
    return { ...form, theirs: { secret: 'snowdrop' }, mine: { accessMode: 'link' }, stands }
  },
  'PUT /notebooks/:id/publication: what guests may do': async () => {
    const form = await publication({ permission: 'write', allowComment: true, allowEdit: true })
    const theirs = { allowComment: false }
    const mine = { permission: 'comment', allowEdit: false }
    // `mine` doesn't mention `allowComment`, but the whole form is sent, with `true` from `base`.
    // An accepted save would therefore turn comments on again. The flag is read back as the number
    // 0, not as `false`.
    return { ...form, theirs, mine, stands: { permission: 'write', allowComment: 0 } }
  },
  'PUT /shares/:id: its permission': async () => {
    const theirs = { permission: 'view' }
    return { ...(await noteLink()), theirs, mine: { permission: 'comment' }, stands: theirs }
  },
  'PUT /shares/:id: its end': async () => {
    const theirs = { expiresAt: inDays(1) }
    return { ...(await noteLink()), theirs, mine: { expiresAt: inDays(100) }, stands: theirs }
  },
  'PUT /shares/:id: its password': async () => {
    // Both users set a first password, so the second would replace one that its sender doesn't
    // know of.
    const theirs = { password: 'tulip' }
    return { ...(await noteLink()), theirs, mine: { password: 'snowdrop' }, stands: { hasPassword: true } }
  },
  'PATCH /notebooks/:id/share-link: how many may come': async () => {
    const path = `${await folderPath()}/share-link`
    const settings = { role: 'editor', maxUses: 9, expiresAt: null }
    const { token } = await post<NotebookShareLink>(path, settings)
    // From 9 uses, one user goes down to 1 and the other up to 90, so the later save would undo
    // the limit.
    const theirs = { maxUses: 1 }
    return {
      path,
      base: { ...settings, token },
      theirs,
      mine: { maxUses: 90 },
      at: path,
      stands: theirs,
    }
  },
  'PUT /knowledge-tree/nodes/:id/permissions: a role': async () => {
    // Turns `/notebooks/abc` into `notebook:abc`, the form in which the tree addresses a folder.
    const path = `/knowledge-tree/nodes/${(await folderPath()).replace('/notebooks/', 'notebook:')}/permissions`
    await send('PUT', path, { subject: benId, rolePreset: 'maintainer' })
    // Both new roles are below `maintainer`, so `mine` looks like a reduction to its sender.
    // Compared with `readonly`, which stands by then, `editor` is an extension.
    const [base, theirs, mine] = ['maintainer', 'readonly', 'editor'].map((rolePreset) => ({ rolePreset }))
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
  'POST /notebooks/:id/members: the role of whom both let in': async () => {
    const folder = await folderPath()
    const path = `${folder}/members`
    const [theirs, mine] = [
      { userId: benId, role: 'viewer' },
      { userId: benId, role: 'editor' },
    ]
    // `role: null` says that the sender saw no membership of Ben. `toMatchObject` compares the
    // length of arrays, so there must be exactly two members: one of any kind, then Ben as viewer.
    return { path, base: { role: null }, theirs, mine, at: path, stands: [{}, theirs] }
  },
  'PATCH /tokens/:id/resources: a folder that both open': async () => {
    const notebookId = (await folderPath()).replace('/notebooks/', '')
    const base = { resourceMode: 'restricted', notebookResources: [] }
    await post('/tokens', { ...base, name: 'Reader', scopes: ['notes:read'], expiresInDays: 30 })
    // Takes the first token of the list, and `stands` below expects a list of exactly one. Ann
    // must therefore have no other token when this test runs.
    const [token] = (await ann.ask<{ tokens: PersonalAccessToken[] }>('/tokens')).body.tokens
    const entry = (permission: string) => ({
      notebookResources: [{ notebookId, permission, includeDescendants: false }],
    })
    const [theirs, mine] = [entry('read'), entry('write')]
    const path = `/tokens/${token?.id}/resources`
    return { path, base, theirs, mine, at: '/tokens', stands: { tokens: [theirs] } }
  },
  'PUT /workspaces/:id/members/:userId: a role': async () => {
    const { id } = await post<{ id: string }>('/workspaces', { name: 'Team' })
    // Here `code` is the invitation that Ben redeems in the next step, not the reason of a
    // refusal. Joining gives him the role `admin`, which is the `base` of this form.
    const { code } = await post<{ code: string }>(`/workspaces/${id}/invites`, { role: 'admin', maxUses: 1 })
    await ben.ask('/workspaces/join', { method: 'POST', body: { code } })
    const path = `/workspaces/${id}/members`
    const [base, theirs, mine] = [{ role: 'admin' }, { role: 'viewer' }, { role: 'editor' }]
    return { path: `${path}/${benId}`, base, theirs, mine, at: path, stands: [{}, theirs] }
  },
}

it.each(Object.entries(forms))('refuses to overwrite an unseen change: %s', async (name, open) => {
  const [method = ''] = name.split(' ')
  const { path, base, theirs, mine, at, stands } = await open()
  // Sends the complete form with one user's change laid over it, plus the unchanged `base`. It
  // returns the refusal code if there is one and the status otherwise, so one expectation covers
  // both outcomes.
  const save = async (change: object) => {
    const { status, body } = await send(method, path, { ...base, ...change, base })
    return body.code ?? status
  }
  // Both saves use the same `base`. It is correct for the first and outdated for the second.
  expect(await save(theirs)).toBe(200)
  expect(await save(mine)).toBe('ACCESS_CHANGED')
  expect((await ann.ask(at)).body).toMatchObject(stands)
  // A retry after a lost response succeeds.
  expect(await save(theirs)).toBe(200)
  expect((await ann.ask(at)).body).toMatchObject(stands)
  // After loading the new values, the second user can overwrite them.
  const seen = { ...base, ...theirs, passwordMark: (await ann.ask<NoteShare>(at)).body.passwordMark }
  // `seen` also contains the password that the first user typed. It is taken out of `base`,
  // because a loaded page knows `passwordMark` and not the password.
  expect(
    (await send(method, path, { ...seen, ...mine, base: { ...seen, secret: undefined, password: undefined } })).status,
  ).toBe(200)
})

type Rule = Record<string, string | boolean>

/**
 * A grant on an inner folder can be stricter than the one on the folder above it. Deleting it then
 * extends rights, as the grant above applies again.
 */
interface Removing {
  /** The request that creates the grant. DELETE on the same path removes it. */
  grantRequest: (folder: string) => [method: string, path: string]
  /**
   * The grant as an outdated page shows it. The test also gives it to Ben on the folder above.
   */
  seen: Rule
  /**
   * The grant that really exists on the inner folder when the outdated page asks for its removal.
   */
  stricter: Rule
}

/**
 * Builds both grants for routes that know just a role: `roles('role', ['editor', 'viewer'])` gives
 * `seen: { role: 'editor' }` and `stricter: { role: 'viewer' }`.
 */
const roles = (name: string, [seen, stricter]: [string, string]) => ({
  seen: { [name]: seen },
  stricter: { [name]: stricter },
})
/**
 * Grants all three rights, so that each case below can take away a single one and show that this
 * one is compared.
 */
const rule = { permission: 'write', allowDownload: true, allowReshare: true }
const ruleOn = (id: string): [string, string] => ['PUT', `/notebooks/${id}/permission-overrides/${benId}`]

const removals: Record<string, Removing> = {
  'DELETE /notebooks/:id/permission-overrides/:userId: who was shut out': {
    grantRequest: ruleOn,
    seen: rule,
    stricter: { ...rule, permission: 'none' },
  },
  'DELETE /notebooks/:id/permission-overrides/:userId: no downloads': {
    grantRequest: ruleOn,
    seen: rule,
    stricter: { ...rule, allowDownload: false },
  },
  'DELETE /notebooks/:id/permission-overrides/:userId: no links for others': {
    grantRequest: ruleOn,
    seen: rule,
    stricter: { ...rule, allowReshare: false },
  },
  'DELETE /notebooks/:id/members/:userId': {
    grantRequest: (id) => ['POST', `/notebooks/${id}/members`],
    ...roles('role', ['editor', 'viewer']),
  },
  'DELETE /knowledge-tree/nodes/:id/permissions/:subject': {
    grantRequest: (id) => ['PUT', `/knowledge-tree/nodes/notebook:${id}/permissions`],
    ...roles('rolePreset', ['editor', 'readonly']),
  },
}

/**
 * Puts a note into a folder within a folder. What Ben gets when he opens the note shows which
 * grant applies, the inner or the outer one.
 */
async function folderInFolder() {
  const above = await post<Notebook>('/notebooks', { name: 'Home' })
  const below = await post<Notebook>('/notebooks', { name: 'Letters', parentId: above.id })
  const note = await post<Note>('/notes', { title: 'Dear Bob', notebookId: below.id })
  const heldNow = async () => {
    const { permission, canReshare, mayDownload } = (await ben.ask<Note>(`/notes/${note.id}`)).body
    return { permission, canReshare, mayDownload }
  }
  return { above: above.id, below: below.id, heldNow }
}

it.each(Object.entries(removals))(
  'refuses removals that extend rights: %s',
  async (_, { grantRequest, seen, stricter }) => {
    const { above, below, heldNow } = await folderInFolder()
    // The routes name the person differently, as `userId` or `subject` in the body or as part of
    // the path, so both fields are sent.
    const assign = (folder: string, role: Rule) =>
      send(...grantRequest(folder), { userId: benId, subject: benId, ...role })
    const remove = async (folder: string, base: Rule) => {
      // Paths of permission overrides already end with Ben's id, the others don't. It is cut off
      // first, so that the DELETE path contains it exactly once.
      const path = grantRequest(folder)[1].replace(`/${benId}`, '')
      const { status, body } = await send('DELETE', `${path}/${benId}`, { base })
      return body.code ?? status
    }
    await assign(above, seen)
    const most = await heldNow()
    await assign(below, stricter)
    const before = await heldNow()
    // Proves that the stricter grant has an effect. Without a difference, the comparisons below
    // would pass whatever the removal did.
    expect(before).not.toEqual(most)
    expect(await remove(below, seen)).toBe('ACCESS_CHANGED')
    expect(await heldNow()).toEqual(before)
    expect(await remove(below, stricter)).toBe(200)
    // With the inner grant gone, Ben holds what the folder above gives him.
    expect(await heldNow()).toEqual(most)
    // A removal that reduces rights succeeds, even if the grant has changed.
    expect(await remove(above, stricter)).toBe(200)
    // No grant is left on either folder, so Ben's answer for the note has no permission.
    expect((await heldNow()).permission).toBe(undefined)
  },
)

it('keeps members with less rights than in the folder above when their invitation link is closed', async () => {
  const { above, below, heldNow } = await folderInFolder()
  const { token } = await post<NotebookShareLink>(`/notebooks/${below}/share-link`, { role: 'editor' })
  await ben.ask(`/notebooks/share/${token}/join`, { method: 'POST', body: {} })
  await send('POST', `/notebooks/${above}/members`, { userId: benId, role: 'editor' })
  await send('PATCH', `/notebooks/${below}/members/${benId}`, { role: 'viewer' })
  await send('DELETE', `/notebooks/${below}/share-link`, {})
  // Ben is an editor in the folder above. If closing the link also ended the membership that came
  // from it, he would inherit that role here instead of keeping `read`.
  expect((await heldNow()).permission).toBe('read')
})

it.each([
  ['an invitation', 'maxUses', 'resetUses'],
  ['a note’s link', 'maxViews', 'resetViews'],
])('refuses to reset the counter after others have limited %s', async (_, limit, reset) => {
  const isNote = limit === 'maxViews'
  const path = isNote ? (await noteLink()).path : `${await folderPath()}/share-link`
  // Neither link has a limit at first: the invitation is created without settings, the note's link
  // with `maxViews: null`.
  if (!isNote) await post(path, {})
  const method = isNote ? 'PUT' : 'PATCH'
  // Stands for the other user, who limits the link to one use while the first page still shows
  // none.
  await send(method, path, { [limit]: 1 })
  // `seen` is the limit that the sender had on screen. With `null` the reset is refused, with 1 it
  // matches the link and no code comes back.
  const again = async (seen: number | null) =>
    (await send(method, path, { [reset]: true, base: { [limit]: seen } })).body.code
  expect(await again(null)).toBe('ACCESS_CHANGED')
  expect(await again(1)).toBe(undefined)
})

it('refuses the second of two users who publish the same folder with different settings', async () => {
  const path = `${await folderPath()}/publication`
  // `token: null` is what a page holds before the folder is published. Both users start from it,
  // so the second must learn that a publication now exists.
  const form = { accessMode: 'link', permission: 'read', expiresAt: null, allowDownload: true, token: null }
  await send('PUT', path, { ...form, base: form })
  const mine = { ...form, permission: 'write', allowEdit: true }
  expect((await send('PUT', path, { ...mine, base: form })).body.code).toBe('ACCESS_CHANGED')
  // A retry after a lost response succeeds.
  expect((await send('PUT', path, { ...form, base: form })).status).toBe(200)
  expect((await ann.ask(path)).body).toMatchObject({ permission: 'read' })
})

it('keeps the first of two passwords that are set at once, and refuses to dissolve a locked folder', async () => {
  const key = (await folderPath()).replace('/notebooks/', 'notebook:')
  const path = `/knowledge-tree/nodes/${key}`
  const set = (newPassword: string) => send('PUT', `${path}/password`, { newPassword })
  const answers = await Promise.all([set('tulip-1'), set('tulip-2')])
  // The two requests run at once and either may win, so the statuses are sorted before they are
  // compared.
  expect(answers.map(({ status }) => status).toSorted()).toEqual([200, 409])
  // Whichever password won, the folder is locked by now.
  expect((await send('DELETE', `${path}?mode=promote`, {})).body.code).toBe('FOLDER_LOCKED')
})

it('refuses to transfer a folder to a user who was denied access in the meantime', async () => {
  const folder = await folderPath()
  await send('POST', `${folder}/members`, { userId: benId, role: 'editor' })
  // Ben remains a member with the role `editor`, but the rule that shuts him out must decide. The
  // transfer sends no `base`, so it is judged by the rights at that moment.
  await send('PUT', `${folder}/permission-overrides/${benId}`, { permission: 'none' })
  expect((await send('POST', `${folder}/transfer-owner`, { targetUserId: benId })).body.code).toBe('CLOSED_BY_RULE')
})

it('refuses to give a token rights that were removed in the meantime', async () => {
  const above = await post<Notebook>('/notebooks', { name: 'Home' })
  const below = await post<Notebook>('/notebooks', { name: 'Letters', parentId: above.id })
  // The name deliberately differs from the real ones, `Home` and `Letters`. The first save must
  // succeed all the same, so a differing name may not count as a change.
  const entry = ({ id }: Notebook, includeDescendants = false) => {
    return { notebookId: id, notebookName: 'as it is called', permission: 'read', includeDescendants }
  }
  const limits = (...notebookResources: object[]) => ({ resourceMode: 'restricted', notebookResources })
  const both = limits(entry(above), entry(below))
  const everything = { ...both, resourceMode: 'unrestricted' }

  // Creates a token with `base`, saves `theirs`, and expects `mine` to fail until its `base` is
  // `theirs`. The check in between is fixed to the folder `above`, so `theirs` must restrict the
  // token to exactly that one.
  async function saveBoth(base: object, theirs: object, mine: object) {
    await post('/tokens', { ...base, name: 'Reader', scopes: ['notes:read'], expiresInDays: 30 })
    // Tokens of earlier calls stay in the list, so this relies on the one just created being
    // first.
    const read = async () => (await ann.ask<{ tokens: PersonalAccessToken[] }>('/tokens')).body.tokens[0]
    const path = `/tokens/${(await read())?.id}/resources`
    expect((await send('PATCH', path, { ...theirs, base })).status).toBe(200)
    expect((await send('PATCH', path, { ...mine, base })).body.code).toBe('ACCESS_CHANGED')
    const { resourceMode, notebookResources = [] } = (await read()) ?? {}
    expect([resourceMode, notebookResources.map(({ notebookId }) => notebookId)]).toEqual(['restricted', [above.id]])
    expect((await send('PATCH', path, { ...mine, base: theirs })).status).toBe(200)
  }

  // One user takes `below` away, the other lifts the restriction altogether.
  await saveBoth(both, limits(entry(above)), everything)
  // Here `mine` would return `below` in two ways: by its own entry, and as a descendant of
  // `above`.
  await saveBoth(both, limits(entry(above)), limits(entry(above, true), entry(below)))
  // Compared with the unrestricted `base`, `mine` merely narrows the token. Compared with what
  // stands by then, it would open `below`, which the first user left out.
  await saveBoth({ ...limits(), resourceMode: 'unrestricted' }, limits(entry(above)), limits(entry(below)))
})

/** Routes without a test, by the reason why an outdated page can't extend rights with them. */
const others: Record<string, readonly string[]> = {
  'creates a new link or account, and changes no existing one': [
    'POST /shares',
    'POST /tokens',
    'POST /users',
    'POST /workspaces/:id/invites',
    'POST /notebooks/:id/share-link',
  ],
  'only removes rights': [
    'DELETE /shares/:id',
    'DELETE /tokens/:id',
    'DELETE /users/:id',
    'DELETE /workspaces/:id/members/:userId',
    'DELETE /workspaces/:id/invites/:inviteId',
    'DELETE /notebooks/:id/publication',
    'DELETE /notebooks/:id/share-link',
  ],
  'switches between two values, so the sender has seen the other one': [
    'PATCH /notebooks/:id/members/:userId',
    'PATCH /users/:id',
    'PUT /auth/register/config',
    'PUT /workspaces/:id/features',
    'POST /task-calendar/feed',
    'PATCH /task-calendar/feed',
  ],
  'requires the current password': [
    'PUT /knowledge-tree/nodes/:id/password',
    'DELETE /knowledge-tree/nodes/:id/password',
    'POST /knowledge-tree/nodes/:id/unlock',
    'POST /shared/:token/verify',
    'POST /shared/notebook-public/:token/verify',
    'POST /auth/2fa/verify',
    'POST /auth/2fa/disable',
    'POST /auth/change-password',
    'POST /auth/factory-reset',
  ],
  'gives only the rights that the sender may have now': [
    'POST /auth/register',
    'POST /workspaces/join',
    'POST /workspaces/:id/leave',
    'POST /notebooks/share/:token/join',
    'POST /shared/notebook-public/:token/join',
  ],
  'concerns a single named user': ['POST /notebooks/:id/transfer-owner', 'POST /users/:id/reset-password'],
  'replaces a secret, and enables nothing': ['POST /task-calendar/feed/rotate-token'],
  'changes content, not rights': [
    'DELETE /shares/note/:id/versions',
    'POST /shares/note/:id/versions/:versionId/restore',
    'POST /shares/note/:id/comments',
    'DELETE /shares/note/:id/comments/:commentId',
    'PATCH /shares/note/:id/comments/:commentId/resolve',
    'POST /shared/notebook-public/:token/notes/:noteId/comments',
    'PUT /shared/:token/content',
    'POST /shared/:token/comments',
    'PATCH /notebooks/:id/publication/comments/:commentId',
    'DELETE /notebooks/:id/publication/comments/:commentId',
    'POST /micloud/verify',
  ],
}

it('lists every route that changes rights', () => {
  // Cuts off the description: `PUT /shares/:id: its end` becomes `PUT /shares/:id`. Parameters
  // stay whole, because their colon isn't followed by a space.
  const tried = [...Object.keys(forms), ...Object.keys(removals)].map((name) => name.split(': ')[0])
  const known = new Set([...tried, ...Object.values(others).flat()])
  // A route is checked if its path contains one of these words. A new route for rights whose path
  // has none of them needs another word here.
  const about =
    /access|calendar.feed|disable|feature|invite|join|leave|member|owner|password|permission|publication|regist|reset|role|share|token|unlock|user|verify/
  // `/user-preferences` is removed before the match, as it would otherwise count because of
  // `user`. The names in the tables have no `/api`, so it is dropped from the patterns too.
  const routes = listRoutes(server.app)
    .filter(({ method, pattern }) => method !== 'GET' && about.test(pattern.replace('/user-preferences', '')))
    .map(({ method, pattern }) => `${method} ${pattern.replace('/api', '')}`)
  // Comparing with an empty list makes a failure show the names of the routes that still need a
  // test or a reason.
  expect(routes.filter((route) => !known.has(route))).toEqual([])
})
