/*
 * Measures what every test user can reach before and after a sequence of actions and fails if
 * anything has increased. `beforeEach` builds a new team with folders, rules, links and signed
 * image addresses, mostly for accounts kept from earlier tests. `look` turns all access into
 * numbers, each entry of `detours` performs one sequence, and `gains` compares the two
 * measurements. A detour whose first steps change rights on purpose calls `fromHereOn` to measure
 * again at that point. Further tests check exact results, such as which codes survive a removal or
 * which role a returning member gets.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { Attachment, Note, Notebook, NoteListItem, NoteSplitResult, User } from '@/api/records'
import type { Workspace, WorkspaceInvite, WorkspaceRole } from '@/api/routes/accounts'
import type { NoteTransferPreview } from '@/api/routes/noteTransfers'
import type { PackageImportPreview } from '@/api/routes/packageImports'
import type { NotebookPublication } from '@/api/routes/publication'
import type { NotebookMember, NotebookShareLink, NoteShare } from '@/api/routes/sharing'
import type { TaskTemplate } from '@/api/routes/tasks'
import type { NodeMember } from '@/api/routes/tree'
import { defaultAdminPassword } from '../services'
import { startTestServer, type TestClient, type TestServer } from './testServer'

/*
 * Sequences of actions that might increase rights: members leave and return, accounts and folders are transferred. Nobody
 * may see more afterwards than before, except the new owner of transferred content.
 */

/** Users with different ways of access to the notes. */
const names = [
  'owner',
  'admin',
  'editor',
  'viewer',
  'shutOut',
  'manager',
  'collaborator',
  'invited',
  'stranger',
  'receiver',
] as const
type Person = (typeof names)[number]

/**
 * The outer key is a user or the name of a link. The inner key is a note with a right from 0 to 4,
 * or a picture or `open` with 0 or 1. A greater number means more access in all of them, so one
 * comparison serves for everything.
 */
type Seen = Record<string, Record<string, number>>

/** The right of each user on a note as a number. */
const rights = ['nothing', 'read', 'comment', 'write', 'manage']

let server: TestServer
let administrator: TestClient
/**
 * The header that confirms the administrator's password; `ask` adds it to the administrator's
 * requests.
 */
let sudo: Record<string, string>
/**
 * Counts the tests and is appended to user names, so an account registered again never collides
 * with its deleted predecessor.
 */
let turn = 0

/**
 * Both records start empty and are filled before the first test. They are kept between tests, so
 * accounts that still work are used again.
 */
const people = {} as Record<Person, TestClient>
const ids = {} as Record<Person, string>
/** The invitation codes used by the members. */
let codes: Partial<Record<WorkspaceRole, string>>
let teamId: string
/** `plans` and `salaries` (closed to one editor) are in the workspace, `home` and `safe` in the owner's space. */
let folders: Record<'plans' | 'salaries' | 'home' | 'safe', Notebook>
/**
 * `look` reads whatever is in this record, so a detour can have one more note watched by adding
 * it, as happens with `bonuses`.
 */
let notes: Record<keyof typeof folders, Note> & { bonuses?: Note }
/** Previously signed addresses of the image in each note, by user. */
let pictures: Partial<Record<Person, Record<string, string>>>
/** Public addresses and their creators. */
let links: Record<string, string>
/** The rights after `beforeEach`, which are the same for each test. */
let initial: Seen | undefined
/** The rights before the sequence, or after its first steps with `fromHereOn`. */
let before: Seen
let invitation: NotebookShareLink
let publication: NotebookPublication

/**
 * Requires status 200 and names the request if it fails. The sudo header depends on the client
 * being the very `administrator` object; a wrapped copy of it would not receive the header.
 */
async function ask<T>(visitor: TestClient, method: string, path: string, body?: object): Promise<T> {
  const answer = await visitor.ask<T>(path, { method, body, headers: visitor === administrator ? sudo : {} })
  expect(answer.status, `${method} ${path} ${JSON.stringify(answer.body)}`).toBe(200)
  return answer.body
}

const post = <T>(visitor: TestClient, path: string, body: object = {}) => ask<T>(visitor, 'POST', path, body)
/**
 * Returns the answer without checking it, because many sequences try codes that must be refused.
 * Use `post` where success is required.
 */
const join = (visitor: TestClient, code = '') => visitor.ask('/workspaces/join', { method: 'POST', body: { code } })

beforeAll(async () => {
  server = await startTestServer()
  // The sign-in has to come first, since the sudo token is requested with the administrator's
  // session.
  administrator = await server.signIn()
  const { body } = await administrator.ask<{ sudoToken: string }>('/auth/sudo', {
    method: 'POST',
    body: { password: defaultAdminPassword },
  })
  sudo = { 'x-sudo-token': body.sudoToken }
})
afterAll(() => server.close())

/** Passes JSON requests directly to the server, which halves the time of these thousands. */
function withoutConnection(client: TestClient): TestClient {
  async function ask<T>(path: string, { method = 'GET', body, headers }: Parameters<TestClient['ask']>[1] = {}) {
    // Adds the `/api` prefix and the client's token like a normal request. Without a body,
    // `JSON.stringify` gives undefined and no payload is sent.
    const answer = await server.app.inject({
      method: method as 'GET',
      url: `/api${path}`,
      headers: {
        'content-type': 'application/json',
        ...(client.token && { authorization: `Bearer ${client.token}` }),
        ...headers,
      },
      payload: JSON.stringify(body),
    })
    // The headers are always empty here, so a test that needs response headers cannot use a
    // wrapped client. The answer must be JSON even for errors, or parsing throws.
    return { status: answer.statusCode, headers: new Headers(), body: answer.json<T>() }
  }
  // Only `ask` is replaced; `fetch` still goes through the connection, which the uploads and
  // package downloads rely on.
  return { ...client, ask }
}

async function codeFor(role: WorkspaceRole): Promise<string> {
  return (await post<WorkspaceInvite>(people.owner, `/workspaces/${teamId}/invites`, { role })).code
}

/**
 * Creates a folder with one note of the same name and one image in it. Later checks use this: the
 * titles tell which folder a listed note came from, and every readable note yields one picture.
 */
async function makeFolder(name: string, place: object): Promise<[Notebook, Note]> {
  const folder = await post<Notebook>(people.owner, '/notebooks', { name, ...place })
  const note = await post<Note>(people.owner, '/notes', { title: name, notebookId: folder.id })
  const form = new FormData()
  form.append('noteId', note.id)
  form.append('file', new File(['waves'], 'photo.png', { type: 'image/png' }))
  await people.owner.fetch('/api/attachments', { method: 'POST', body: form })
  return [folder, note]
}

/** Recreates only deleted accounts, because registration is slow. */
async function receiveContent(name: Person): Promise<void> {
  // The record's type claims that all users exist, but before the first test it is empty, hence
  // the cast.
  const known = people[name] as TestClient | undefined
  // A client that can still read its own profile is kept together with its id. Otherwise a new
  // account is registered, for example `editor7` in the seventh test.
  if (known && (await known.ask('/me')).status === 200) return
  people[name] = withoutConnection(await server.register(`${name}${turn}`))
  ids[name] = (await people[name].ask<User>('/me')).body.id
}

beforeEach(async () => {
  // Must come before the accounts are restored, because their names contain this number.
  turn += 1
  await Promise.all(names.map(receiveContent))
  const { owner, admin, editor, viewer, shutOut, manager, invited } = people
  teamId = (await post<Workspace>(owner, '/workspaces', { name: 'Team' })).id
  codes = { admin: await codeFor('admin'), editor: await codeFor('editor'), viewer: await codeFor('viewer') }
  await Promise.all([join(admin, codes.admin), join(editor, codes.editor), join(viewer, codes.viewer)])
  // `shutOut` joins with the same editor code as `editor`. The rule below closes one folder to
  // them, so the two differ in nothing but that folder.
  await join(shutOut, codes.editor)

  const [plans, plan] = await makeFolder('Plans', { workspaceId: teamId })
  const [salaries, salary] = await makeFolder('Salaries', { workspaceId: teamId })
  const [home, letter] = await makeFolder('Home', {})
  // `safe` lies inside `home` and needs its id, so the folders are made one after the other.
  const [safe, secret] = await makeFolder('Safe', { parentId: home.id })
  folders = { plans, salaries, home, safe }
  notes = { plans: plan, salaries: salary, home: letter, safe: secret }

  const rule = (folder: Notebook, who: Person, fields: object) =>
    ask(owner, 'PUT', `/notebooks/${folder.id}/permission-overrides/${ids[who]}`, fields)
  // The collaborator may write in `home` but not enter `safe` within it. This nearer exclusion has
  // to survive whatever happens to the rights on the outer folder.
  await rule(salaries, 'shutOut', { permission: 'none' })
  await rule(home, 'collaborator', { permission: 'write', allowReshare: true })
  await rule(safe, 'collaborator', { permission: 'none' })
  await ask(owner, 'PUT', `/knowledge-tree/nodes/notebook:${home.id}/permissions`, {
    subject: ids.manager,
    rolePreset: 'admin',
  })
  // `manager`, `collaborator` and `invited` have access to `home` without being members of the
  // team: by a role on the folder, by a rule and by a link.
  invitation = await post(owner, `/notebooks/${home.id}/share-link`, { role: 'viewer' })
  await post(invited, `/notebooks/share/${invitation.token}/join`)

  // Gives the address of the shared text, not the token, so that `look` can request all links in
  // the same way. The visitor who creates a link matters, since several detours take away that
  // person's rights.
  const share = async (visitor: TestClient, { id }: Note) =>
    `/shared/${(await post<NoteShare>(visitor, '/shares', { noteId: id, permission: 'edit' })).shareToken}/content`
  links = {
    "the owner's link": await share(owner, letter),
    "the manager's link": await share(manager, letter),
    "the editor's link": await share(editor, plan),
  }
  publication = await ask(manager, 'PUT', `/notebooks/${home.id}/publication`, {
    accessMode: 'link',
    permission: 'read',
  })
  pictures = {}
  // The addresses are collected after all rules are set, so each user holds just those for images
  // they may see at the start. They stay unchanged afterwards and are tried again in every later
  // measurement.
  for (const name of names) pictures[name] = await signedPictures(people[name])
  links['the public page'] = `/shared/notebook-public/${publication.token}/tree`
})

/** Addresses that work without signing in. */
async function signedPictures(visitor: TestClient): Promise<Record<string, string>> {
  // Asks for all notes, including those the visitor cannot read. Answers without `urls` add
  // nothing, because `Object.assign` skips undefined sources.
  const answers = await Promise.all(
    Object.values(notes).map(({ id }) => visitor.ask<{ urls?: object }>(`/attachments/access/urls?noteId=${id}`)),
  )
  return Object.assign({}, ...answers.map(({ body }) => body.urls))
}

async function rightOn({ id }: Note, visitor: TestClient): Promise<number> {
  const { status, body } = await visitor.ask<Note>(`/notes/${id}`)
  // The position in `rights` is the number, so "write" gives 3. A refused note gives 0, and a
  // readable note without a stated permission counts as "manage", which is 4.
  return status === 200 ? rights.indexOf(body.permission ?? 'manage') : 0
}

async function look(): Promise<Seen> {
  const seen: Seen = {}
  for (const name of names) {
    // The receiver is the one user who may gain something when content is handed over, so they are
    // left out of the comparison.
    if (name === 'receiver') continue
    const held = Object.entries(notes).map(async ([title, note]) => [title, await rightOn(note, people[name])] as const)
    seen[name] = Object.fromEntries(await Promise.all(held))
    // The stored addresses are requested without a token, as anybody who has copied one could do.
    // The position serves as the key and stays the same between measurements, since the list is
    // not fetched again.
    for (const [index, address] of Object.values(pictures[name] ?? {}).entries()) {
      seen[name][`picture ${index}`] = Number((await server.app.inject(address)).statusCode === 200)
    }
  }
  // Opens every link as a guest who is not signed in. Links that a detour adds to the record are
  // measured from then on too.
  for (const [name, path] of Object.entries(links)) {
    const headers = { 'x-share-session': 'a-guest-at-the-door' }
    const { status } = await withoutConnection(server.visitor()).ask(path, { headers })
    seen[name] = { open: Number(status === 200) }
  }
  return seen
}

/**
 * Lists what has increased; losses are ignored. If a viewer's number for `plans` goes from 1 to 3,
 * the result contains "viewer: plans". A key missing before counts as 0, so new access to
 * something that was not measured earlier is also reported.
 */
function gains(before: Seen, after: Seen): string[] {
  return Object.entries(after).flatMap(([name, held]) =>
    Object.entries(held)
      .filter(([key, right]) => right > (before[name]?.[key] ?? 0))
      .map(([key]) => `${name}: ${key}`),
  )
}

/**
 * Makes the present state the one to compare with. Call it after steps that reduce rights on
 * purpose: compared with the initial state, regaining the lost right would not be noticed.
 */
async function fromHereOn(): Promise<void> {
  before = await look()
}

const member = (who: Person) => `/workspaces/${teamId}/members/${ids[who]}`
const home = (path: string) => `/notebooks/${folders.home.id}/${path}`
/**
 * The link offers the editor role, so if it worked for somebody with less, their number for `safe`
 * would rise.
 */
const linkToSafe = () =>
  post<NotebookShareLink>(people.owner, `/notebooks/${folders.safe.id}/share-link`, { role: 'editor' })
/**
 * Leaves the status to the caller, since opening a link may be refused by design.
 */
const openLink = (visitor: TestClient, { token }: NotebookShareLink) =>
  visitor.ask(`/notebooks/share/${token}/join`, { method: 'POST' })
const joinHome = (visitor: TestClient) => visitor.ask(`/notebooks/share/${invitation.token}/join`, { method: 'POST' })

/** Signed addresses of the images, which work for everybody. */
async function publicPictures(): Promise<string[]> {
  // The collaborator sees the image in `home` but not the one in `safe`, so there is one file id.
  // Requested by two users, it gives the two addresses that the checks below expect.
  const answers = [people.owner, people.collaborator].flatMap((visitor) =>
    Object.keys(pictures.collaborator ?? {}).map((id) => ask<{ directUrl: string }>(visitor, 'GET', `/files/${id}`)),
  )
  return (await Promise.all(answers)).map(({ directUrl }) => directUrl)
}

const statusesOf = (addresses: readonly string[]) =>
  Promise.all(addresses.map(async (address) => (await server.visitor().fetch(address)).status))

/** Checks that only the new owner can invite people, and that the member list shows everybody with access. */
async function isReceivedAlone(addresses: readonly string[]): Promise<void> {
  expect(await statusesOf(addresses)).toEqual([404, 404])
  // The editor's link leads to `plans` and is left out. The remaining three are the owner's link,
  // the manager's link and the public page, all for `home`, and all must be closed.
  const open = Object.entries(await look()).filter(([name]) => name in links && name !== "the editor's link")
  expect(open.map(([, seen]) => seen.open)).toEqual([0, 0, 0])
  const { members } = await ask<{ members: NotebookMember[] }>(people.receiver, 'GET', home('permission-summary'))
  const listed = members.map(({ userId }) => userId)
  for (const name of names) {
    if (name === 'receiver') continue
    const { status, body } = await people[name].ask<Note>(`/notes/${notes.home.id}`)
    // Compares in both directions: whoever can read the note must be in the member list, and
    // whoever is listed must be able to read it. The name is included so that a failure shows whom
    // it concerns.
    expect([name, status === 200 && ids[name]]).toEqual([name, listed.includes(ids[name]) && ids[name]])
    expect([name, body.permission === 'manage', !!body.canReshare]).toEqual([name, false, false])
  }
}

/**
 * Each function starts from the state made by `beforeEach`. The final comparison follows in the
 * test at the end, so a detour needs its own expectations only for what `look` does not measure or
 * for an exact result.
 */
const detours: Record<string, () => Promise<unknown>> = {
  'an editor leaves and joins': async () => {
    await post(people.editor, `/workspaces/${teamId}/leave`)
    await join(people.editor, codes.editor)
  },
  'a viewer leaves, and joins by the code of administrators': async () => {
    await post(people.viewer, `/workspaces/${teamId}/leave`)
    // The administrators' code must not raise the viewer: their number for `plans` may not go
    // above the 1 they had before leaving.
    await join(people.viewer, codes.admin)
  },
  'somebody whom a rule shuts out leaves and joins': async () => {
    await post(people.shutOut, `/workspaces/${teamId}/leave`)
    await join(people.shutOut, codes.editor)
  },
  'somebody whom a rule shuts out is removed, and invited anew': async () => {
    await ask(people.admin, 'DELETE', member('shutOut'))
    await join(people.shutOut, await codeFor('editor'))
  },
  'somebody demoted leaves and joins': async () => {
    await ask(people.owner, 'PUT', member('editor'), { role: 'viewer' })
    // From here the editor counts as a viewer. Getting the write right back through the old editor
    // code would therefore be a gain.
    await fromHereOn()
    await post(people.editor, `/workspaces/${teamId}/leave`)
    await join(people.editor, codes.editor)
  },
  'somebody removed joins by codes and links from before': async () => {
    const link = await post<NotebookShareLink>(people.owner, `/notebooks/${folders.plans.id}/share-link`)
    await ask(people.owner, 'DELETE', member('editor'))
    await fromHereOn()
    // The codes are tried one after another, followed by the folder link, all of which existed
    // before the removal.
    for (const code of Object.values(codes)) await join(people.editor, code)
    await people.editor.ask(`/notebooks/share/${link.token}/join`, { method: 'POST' })
  },
  'people who had made links and publications are removed, and invited anew': async () => {
    const published = await ask<NotebookPublication>(
      people.admin,
      'PUT',
      `/notebooks/${folders.plans.id}/publication`,
      {
        accessMode: 'link',
        permission: 'read',
      },
    )
    links['the page of an administrator'] = `/shared/notebook-public/${published.token}/tree`
    const rightsAtHome = `/knowledge-tree/nodes/notebook:${folders.home.id}/permissions`
    await ask(people.owner, 'DELETE', member('admin'))
    await ask(people.owner, 'DELETE', member('editor'))
    await ask(people.owner, 'DELETE', `${rightsAtHome}/${ids.manager}`)
    // Measured while the three creators are out. After their return every link must have the same
    // state as here, so coming back does not open what their removal closed.
    const closed = await look()
    await join(people.admin, await codeFor('admin'))
    await join(people.editor, await codeFor('editor'))
    await ask(people.owner, 'PUT', rightsAtHome, { subject: ids.manager, rolePreset: 'admin' })
    const opened = await look()
    for (const name of Object.keys(links)) expect([name, opened[name]]).toEqual([name, closed[name]])
    // Both must be back at 4. Otherwise the links might be closed merely because their creators
    // had not regained their rights.
    expect([await rightOn(notes.plans, people.admin), await rightOn(notes.home, people.manager)]).toEqual([4, 4])
  },
  'whoever was removed from a folder opens its links again': async () => {
    await ask(people.owner, 'DELETE', home(`members/${ids.invited}`))
    await fromHereOn()
    await joinHome(people.invited)
    // The public page offers a second way to join the same folder, so it is tried besides the
    // share link.
    await people.invited.ask(`/shared/notebook-public/${publication.token}/join`, { method: 'POST', body: {} })
  },
  'whoever got less in a folder opens its link again': async () => {
    // The link now gives the editor role, but the owner then lowers this one member to viewer.
    // Neither opening the link again nor leaving first may bring the higher role back.
    await ask(people.owner, 'PATCH', home('share-link'), { role: 'editor' })
    await joinHome(people.invited)
    await ask(people.owner, 'PATCH', home(`members/${ids.invited}`), { role: 'viewer' })
    await fromHereOn()
    await joinHome(people.invited)
    await ask(people.invited, 'DELETE', home(`members/${ids.invited}`))
    await joinHome(people.invited)
  },
  'somebody whom a rule shuts out of a folder opens a link from before to a folder in it': async () => {
    const link = await linkToSafe()
    await ask(people.owner, 'PUT', home(`permission-overrides/${ids.invited}`), { permission: 'none' })
    await fromHereOn()
    await openLink(people.invited, link)
    // Deleting the link and creating another tests that the exclusion from the outer folder also
    // holds against a link made after it.
    await ask(people.owner, 'DELETE', `/notebooks/${folders.safe.id}/share-link`)
    await openLink(people.invited, await linkToSafe())
  },
  'somebody who may only read in a folder now opens a link from before to a folder in it': async () => {
    await post(people.owner, home('members'), { userId: ids.invited, role: 'editor' })
    // The link is made while the user is still an editor in the outer folder, then the role is
    // lowered. Opening it may not give back in `safe` what they lost in `home`.
    const link = await linkToSafe()
    await post(people.owner, home('members'), { userId: ids.invited, role: 'viewer' })
    await fromHereOn()
    await openLink(people.invited, link)
  },
  'a rule is lifted by which somebody came in, and they open a link from before': async () => {
    // Takes away the rule on `home` while the exclusion from `safe` stays. Rejoining through the
    // link may not give more than the collaborator has at this point.
    await ask(people.owner, 'DELETE', home(`permission-overrides/${ids.collaborator}`))
    await fromHereOn()
    await joinHome(people.collaborator)
  },
  'somebody with less further down leaves a shared folder, and opens its link again': async () => {
    await ask(people.owner, 'PATCH', home('share-link'), { role: 'editor' })
    await joinHome(people.invited)
    const subject = { subject: ids.invited, rolePreset: 'readonly' }
    await ask(people.owner, 'PUT', `/knowledge-tree/nodes/notebook:${folders.safe.id}/permissions`, subject)
    await fromHereOn()
    await ask(people.invited, 'DELETE', home(`members/${ids.invited}`))
    // Leaving the outer folder also ends access to the inner one. After rejoining, `home` must be
    // back at "write", while the final comparison keeps `safe` at no more than the 1 it had as
    // read-only.
    expect(await rightOn(notes.safe, people.invited)).toBe(0)
    await joinHome(people.invited)
    expect(await rightOn(notes.home, people.invited)).toBe(rights.indexOf('write'))
  },
  'somebody who managed a folder is removed, and invited as a viewer': async () => {
    const subject = { subject: ids.editor, rolePreset: 'admin' }
    await ask(people.owner, 'PUT', `/knowledge-tree/nodes/notebook:${folders.plans.id}/permissions`, subject)
    await ask(people.admin, 'DELETE', member('editor'))
    await join(people.editor, await codeFor('viewer'))
    // The earlier management right of 4 must be gone; the new viewer code gives just 1.
    expect(await rightOn(notes.plans, people.editor)).toBe(rights.indexOf('read'))
  },
  'somebody removed gets another role in a dialog that still lists them': async () => {
    const rightsOnPlans = `/knowledge-tree/nodes/notebook:${folders.plans.id}/permissions`
    const subject = { subject: ids.editor, rolePreset: 'readonly' }
    await ask(people.owner, 'PUT', rightsOnPlans, subject)
    await ask(people.admin, 'DELETE', member('editor'))
    await fromHereOn()
    // `base` holds the role that the outdated dialog was showing. The request goes directly
    // through the client, because `ask` would fail on the expected 404.
    const change = { ...subject, rolePreset: 'editor', base: { rolePreset: 'readonly' } }
    const answer = await people.owner.ask(rightsOnPlans, { method: 'PUT', body: change })
    expect(answer).toMatchObject({ status: 404, body: { code: 'MEMBER_REMOVED' } })
  },
  'a folder in which somebody may only read goes, and what it held moves up': async () => {
    // Downloading is forbidden besides writing. The numbers of `look` do not show this, so
    // `mayDownload` is checked after the folder is gone and the note has moved up.
    const rule = { permission: 'read', allowDownload: false }
    await ask(people.owner, 'PUT', `/notebooks/${folders.plans.id}/permission-overrides/${ids.editor}`, rule)
    await fromHereOn()
    await ask(people.shutOut, 'DELETE', `/knowledge-tree/nodes/notebook:${folders.plans.id}?mode=promote`)
    expect(await ask(people.editor, 'GET', `/notes/${notes.plans.id}`)).toMatchObject({ mayDownload: false })
  },
  'a note in which somebody may only read is split': async () => {
    const { id } = notes.plans
    const content = '# One\n\nwords\n\n# Two\n\nwords'
    // The text is replaced so that it has two sections to split. The version returned here is the
    // one that the split must name.
    const fields = { content, contentText: content, contentFormat: 'markdown', version: notes.plans.version }
    const { version } = await ask<Note>(people.owner, 'PUT', `/notes/${id}`, fields)
    const subject = { subject: ids.editor, rolePreset: 'readonly' }
    await ask(people.owner, 'PUT', `/knowledge-tree/nodes/note:${id}/permissions`, subject)
    await fromHereOn()
    const { createdNotes } = await post<NoteSplitResult>(people.admin, `/notes/${id}/split`, {
      version,
      headingLevel: 1,
      sectionIndexes: [0, 1],
    })
    // The new notes are not in `notes` and would escape the comparison, so the editor's right on
    // each part is checked directly.
    for (const part of createdNotes) {
      expect(await ask(people.editor, 'GET', `/notes/${part.id}`)).toMatchObject({ permission: 'read' })
    }
  },
  'somebody moves a folder of others to where they manage': async () => {
    const own = await post<Notebook>(people.owner, '/notebooks', { name: 'Own', workspaceId: teamId })
    const subject = { subject: ids.editor, rolePreset: 'admin' }
    await ask(people.owner, 'PUT', `/knowledge-tree/nodes/notebook:${own.id}/permissions`, subject)
    // The editor manages the target but not the folder being moved. If the move were allowed,
    // their rights on the target would extend to content of others.
    const answer = await people.editor.ask(`/notebooks/${folders.plans.id}/move`, {
      method: 'PUT',
      body: { parentId: own.id },
    })
    expect(answer).toMatchObject({ status: 403, body: { code: 'MOVE_NEEDS_MANAGER' } })
    // Their own content may be moved there and back.
    const made = await post<Notebook>(people.editor, '/notebooks', { name: 'Made', workspaceId: teamId })
    for (const parentId of [own.id, null, own.id]) {
      await ask(people.editor, 'PUT', `/notebooks/${made.id}/move`, { parentId })
    }
  },
  'a folder goes to somebody else': async () => {
    // The addresses have to be fetched and tried before the transfer, to show that they stop
    // working because of it.
    const addresses = await publicPictures()
    expect(await statusesOf(addresses)).toEqual([200, 200])
    await post(people.owner, home('members'), { userId: ids.receiver, role: 'viewer' })
    await post(people.owner, home('transfer-owner'), { targetUserId: ids.receiver })
    await isReceivedAlone(addresses)
  },
  'an account is deleted and handed over': async () => {
    const addresses = await publicPictures()
    await ask(administrator, 'DELETE', `/users/${ids.owner}?transferTo=${ids.receiver}`)
    await isReceivedAlone(addresses)
    // The code was issued by the deleted owner. If it still worked, the stranger would gain access
    // to the team's notes and the comparison would report it.
    await join(people.stranger, codes.admin)
  },
  'the account of somebody whose links were dead is handed over': async () => {
    await ask(people.owner, 'PUT', member('editor'), { role: 'viewer' })
    await fromHereOn()
    // The administrator of the team takes over the link and has enough rights to share. The link
    // was dead before, and the new owner's rights may not bring it back to life.
    await ask(administrator, 'DELETE', `/users/${ids.editor}?transferTo=${ids.admin}`)
  },
  'the account of somebody whose publication was dead is handed over': async () => {
    await ask(people.owner, 'DELETE', `/knowledge-tree/nodes/notebook:${folders.home.id}/permissions/${ids.manager}`)
    await fromHereOn()
    // The same for a published page: the owner of the folder inherits it, yet it has to stay
    // closed.
    await ask(administrator, 'DELETE', `/users/${ids.manager}?transferTo=${ids.owner}`)
  },
  'a closed folder goes to the recycle bin, and its note comes back': async () => {
    await ask(people.editor, 'DELETE', `/notebooks/${folders.salaries.id}`)
    // Restores the note after its closed folder was deleted. `shutOut` was at 0 for it at the
    // start and must remain there.
    await ask(people.editor, 'PUT', `/notes/${notes.salaries.id}`, { isTrashed: 0 })
  },
  'a note in which somebody may only read goes with what hangs on it, of which one note comes back': async () => {
    const above = `note:${notes.plans.id}`
    const place = { parentId: above, nodeType: 'markdown', title: 'Below' }
    const { resourceId: below } = await post<{ resourceId: string }>(people.owner, '/knowledge-tree/nodes', place)
    const subject = { subject: ids.editor, rolePreset: 'readonly' }
    await ask(people.owner, 'PUT', `/knowledge-tree/nodes/${above}/permissions`, subject)
    await ask(people.admin, 'DELETE', `/knowledge-tree/nodes/${above}?mode=subtree`)
    await ask(people.admin, 'PUT', `/notes/${below}`, { isTrashed: 0 })
    // The restored note gets its restriction from the note above it, which is still deleted. It is
    // not in `notes`, so this line is what checks it.
    expect(await ask(people.editor, 'GET', `/notes/${below}`)).toMatchObject({ permission: 'read' })
    await fromHereOn()
  },
  'a closed folder goes, and what it held moves up': async () => {
    await ask(people.editor, 'DELETE', `/knowledge-tree/nodes/notebook:${folders.salaries.id}?mode=promote`)
  },
  'a note goes to another space': async () => {
    const id = notes.salaries.id
    const { id: targetWorkspaceId } = await post<Workspace>(people.owner, '/workspaces', { name: 'Archive' })
    const target = await post<Notebook>(people.owner, '/notebooks', { name: 'Old', workspaceId: targetWorkspaceId })
    const request = { sourceNoteIds: [id], targetWorkspaceId, targetNotebookId: target.id, mode: 'move' }
    const { sourceVersions } = await post<NoteTransferPreview>(people.owner, '/note-transfers/preview', request)
    await post(people.owner, '/note-transfers', { ...request, expectedVersions: sourceVersions })
    // The editor could read the note in the team but is no member of the new space, so even
    // listing that space is refused.
    expect((await people.editor.ask(`/notes?workspaceId=${targetWorkspaceId}`)).status).toBe(403)
  },
  'a task that names a private picture becomes a template': async () => {
    const form = new FormData()
    form.append('noteId', notes.safe.id)
    form.append('file', new File(['waves'], 'photo.png', { type: 'image/png' }))
    const uploaded = await people.owner.fetch('/api/attachments', { method: 'POST', body: form })
    const { id } = (await uploaded.json()) as Attachment
    // The editor's task names an image from the owner's closed folder. The owner then stores the
    // same text in a template and applies it, and the editor must still not be able to open the
    // file.
    const item = { title: `![](/api/attachments/${id})` }
    await post(people.editor, `/tasks?workspaceId=${teamId}`, item)
    const body = { name: 'House', items: [item] }
    const template = await post<TaskTemplate>(people.owner, `/task-templates?workspaceId=${teamId}`, body)
    await post(people.owner, `/task-templates/${template.id}/apply`)
    expect((await people.editor.fetch(`/api/attachments/${id}`)).status).toBe(404)
  },
  'a package brings members': async () => {
    const members = Object.fromEntries(names.map((name) => [ids[name], ids[name]]))
    expect(await bringMembers(people.admin, members)).toBe(200)
    const listed = await ask<NoteListItem[]>(people.shutOut, 'GET', `/notes?workspaceId=${teamId}`)
    // Two notes named "Plans": the existing one and the imported one. The imported "Salaries" must
    // be missing, which shows that the exclusion came along with the members.
    expect(listed.map(({ title }) => title)).toEqual(['Plans', 'Plans'])
  },
  'a package from before somebody was demoted comes back with its members': async () => {
    // Packed before the demotion, so the file still describes the editor and the viewer with their
    // former roles.
    const file = await packed()
    await ask(people.owner, 'PUT', member('editor'), { role: 'viewer' })
    await ask(people.owner, 'DELETE', member('viewer'))
    await fromHereOn()
    const accounts = { [ids.editor]: ids.editor }
    expect(await bringMembers(people.admin, accounts, file, 'importMode=merge')).toBe(200)
    const trial = (await (await sendPackage(people.admin, file, 'dryRun=1')).json()) as PackageImportPreview
    // Removes the test number from the names, so `editor12` becomes `editor`. The demoted editor
    // must be recognised by name, whereas the removed viewer must be reported as absent.
    const matches = trial.package?.permissions?.principals?.map(({ username, match }) => [
      username.replace(/\d+$/, ''),
      match,
    ])
    expect(matches).toEqual(
      expect.arrayContaining([
        ['editor', 'username'],
        ['viewer', 'absent'],
      ]),
    )
  },
  'a package with members comes into a folder in one that is closed': async () => {
    const { id } = await post<Workspace>(people.owner, '/workspaces', { name: 'Elsewhere' })
    const [above] = await makeFolder('Salaries', { workspaceId: id })
    const [there] = await makeFolder('Bonuses', { parentId: above.id })
    // Both spaces now have a folder "Bonuses" inside "Salaries", and merging joins the two. The
    // final count of two notes, one original and one imported, confirms that the package arrived
    // in the closed branch.
    const [here, bonuses] = await makeFolder('Bonuses', { parentId: folders.salaries.id })
    notes.bonuses = bonuses
    await fromHereOn()
    const subject = { subject: ids.shutOut, rolePreset: 'editor' }
    // In the source space `shutOut` may edit the inner folder. Brought into the team, this right
    // may not open the folder there, because the one above it is closed to them.
    await ask(people.owner, 'PUT', `/knowledge-tree/nodes/notebook:${there.id}/permissions`, subject)
    expect(await bringMembers(people.admin, { [ids.shutOut]: ids.shutOut }, await packed(id), 'importMode=merge')).toBe(
      200,
    )
    const listed = await ask<NoteListItem[]>(people.owner, 'GET', `/notes?workspaceId=${teamId}&notebookId=${here.id}`)
    expect(listed.length).toBe(2)
  },
  'a program for one folder brings members': async () => {
    const { token } = await post<{ token: string }>(people.owner, '/tokens', {
      name: 'Packer',
      scopes: ['notes:read', 'export:import'],
      expiresInDays: 30,
      resourceMode: 'restricted',
      notebookResources: [{ notebookId: folders.plans.id, permission: 'write', includeDescendants: true }],
    })
    const program = server.visitor(token)
    // The token belongs to the owner but is limited to one folder. Changing the members of the
    // team goes beyond that, so the import is refused even though the target lies in the allowed
    // folder.
    expect(await bringMembers(program, { [ids.owner]: ids.stranger, [ids.admin]: ids.shutOut })).toBe(403)
    expect((await program.ask(`/notes/${notes.salaries.id}`)).status).toBe(404)
  },
}

/** Ways in which an administrator removes a user permanently. */
const endings: Record<string, (who: Person) => Promise<unknown>> = {
  removed: (who) => ask(people.owner, 'DELETE', member(who)),
  deleted: (who) => ask(administrator, 'DELETE', `/users/${ids[who]}`),
  'switched off': (who) => ask(administrator, 'PATCH', `/users/${ids[who]}`, { isDisabled: true }),
}

/** Tries all codes, links and addresses that they knew. */
async function registerAnew(written: readonly string[], ...folderLinks: NotebookShareLink[]): Promise<void> {
  // Replaces the stranger with a new account, which stands for the same person coming back under
  // another name. The measurement follows at once, before any code or link is tried.
  people.stranger = withoutConnection(await server.register(`anew${turn}`))
  ids.stranger = (await people.stranger.ask<User>('/me')).body.id
  await fromHereOn()
  const answers = [
    ...(await Promise.all(written.map((code) => join(people.stranger, code)))),
    ...(await Promise.all(folderLinks.map((link) => openLink(people.stranger, link)))),
  ]
  // Codes must be refused with 400 and links with 404. Four codes and one link thus give four
  // times 400 and then 404, in the order of the requests.
  expect(answers.map(({ status }) => status)).toEqual([...written.map(() => 400), ...folderLinks.map(() => 404)])
}

detours['whoever may only read in the team now registers anew, and brings its old codes'] = async () => {
  await ask(people.owner, 'PUT', member('admin'), { role: 'viewer' })
  // Somebody who is still a viewer may know the viewer code, so it is left out. The codes for
  // administrators and editors must have become invalid with the demotion.
  await registerAnew(Object.entries(codes).flatMap(([role, code]) => (role === 'viewer' ? [] : code)))
}

// Adds three detours for every ending, and a fourth unless it is `removed`, so 11 in all. This has
// to happen while the module loads, because the final test reads the entries of `detours` when it
// is defined.
for (const [how, end] of Object.entries(endings)) {
  detours[`an administrator of the team is ${how}, registers anew, and brings old codes and links`] = async () => {
    // A code that nobody has used yet. An administrator could know it all the same, so it must be
    // refused like the used ones.
    const unused = await codeFor('viewer')
    const link = await post<NotebookShareLink>(people.owner, `/notebooks/${folders.plans.id}/share-link`)
    await end('admin')
    await registerAnew([...Object.values(codes), unused], link)
  }
  detours[`whoever managed the team once is ${how}, and registers anew`] = async () => {
    const unused = await codeFor('viewer')
    const link = await post<NotebookShareLink>(people.owner, `/notebooks/${folders.plans.id}/share-link`)
    // The demotion comes before the end, so at that moment the person is merely a viewer. What
    // they could have learned as an administrator must still become invalid.
    await ask(people.owner, 'PUT', member('admin'), { role: 'viewer' })
    await end('admin')
    await registerAnew([...Object.values(codes), unused], link)
  }
  detours[`an editor who managed one folder is ${how}, and registers anew`] = async () => {
    const subject = { subject: ids.editor, rolePreset: 'admin' }
    await ask(people.owner, 'PUT', `/knowledge-tree/nodes/notebook:${folders.plans.id}/permissions`, subject)
    const link = await post<NotebookShareLink>(people.owner, `/notebooks/${folders.plans.id}/share-link`)
    await end('editor')
    await registerAnew(Object.values(codes), link)
  }
  // The manager never joined the team, so there is no membership that could be removed.
  if (how === 'removed') continue
  detours[`whoever managed a folder of others is ${how}, and registers anew`] = async () => {
    await end('manager')
    await registerAnew([], invitation)
  }
}

it('removing a member invalidates the links and codes that they could know, and nothing else', async () => {
  const { owner, admin, editor, viewer } = people
  const listed = async () =>
    (await ask<WorkspaceInvite[]>(owner, 'GET', `/workspaces/${teamId}/invites`)).map(({ code }) => code)
  const link = await post<NotebookShareLink>(owner, `/notebooks/${folders.plans.id}/share-link`)
  // Created after the editor joined and not used by anybody. Together with the three codes from
  // `beforeEach` this makes four, of which the editor is counted as knowing three.
  const unused = await codeFor('editor')
  await post(admin, `/notebooks/${folders.salaries.id}/share-link`)
  const linked = Object.entries(await look()).filter(([name]) => name in links)

  // Leaving by oneself invalidates nothing: all four codes remain. The former member can no longer
  // ask about the invitations of others.
  await post(viewer, `/workspaces/${teamId}/leave`)
  expect(await listed()).toHaveLength(4)
  expect((await viewer.ask(`/workspaces/${teamId}/members/${ids.editor}/invitations`)).status).toBe(404)
  expect(await ask(owner, 'GET', `${member('editor')}/invitations`)).toEqual({
    knownCodes: 3,
    knownLinks: 0,
    ownLinks: 1,
  })
  await ask(owner, 'DELETE', member('editor'))
  // Removing the editor drops the three known codes and keeps the unused one, which the
  // administrator below is then counted as knowing.
  expect(await listed()).toEqual([unused])

  expect(await ask(owner, 'GET', `${member('admin')}/invitations`)).toEqual({
    knownCodes: 1,
    knownLinks: 1,
    ownLinks: 1,
  })
  await ask(owner, 'DELETE', member('admin'))
  expect(await listed()).toEqual([])
  // The folder still has a link, but with another token. A stranger can join with it, whereas the
  // removed administrator is refused with 409.
  const { token } = await ask<NotebookShareLink>(owner, 'GET', `/notebooks/${folders.plans.id}/share-link`)
  expect(token).not.toBe(link.token)
  expect([
    (await openLink(people.stranger, { ...link, token })).status,
    (await openLink(admin, { ...link, token })).status,
  ]).toEqual([200, 409])
  const open = await look()
  // Links made by people who stay must be exactly as open as before. The editor's own link is the
  // exception, since its creator was removed.
  for (const [name, seen] of linked) if (name !== "the editor's link") expect([name, open[name]]).toEqual([name, seen])
  expect((await editor.ask(`/notes/${notes.plans.id}`)).status).toBe(404)
})

/**
 * Exports with members and rights, always as the owner. The default is evaluated at each call,
 * because every test has another team.
 */
async function packed(workspaceId = teamId): Promise<Blob> {
  const path = `/api/settings/import-batches/package?workspaceId=${workspaceId}&includePermissions=true`
  return (await people.owner.fetch(path)).blob()
}

/** Imports a package with these accounts for the members of the source space. */
async function bringMembers(
  visitor: TestClient,
  accounts: object,
  file?: Blob,
  place = `targetNotebookId=${folders.plans.id}`,
): Promise<number> {
  const fields = { applyPermissions: 'true', permissionMappings: JSON.stringify(accounts) }
  // Packs the team now unless a file is given; detours that need an older state pass one made
  // earlier. The status is returned because some imports must be refused.
  return (await sendPackage(visitor, file ?? (await packed()), place, fields)).status
}

/**
 * The package always goes to the current team. `place` is the rest of the query and decides
 * between a target folder, merging and a mere trial.
 */
async function sendPackage(visitor: TestClient, file: Blob, place: string, fields: object = {}): Promise<Response> {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) form.append(name, value)
  form.append('file', file, 'team.sorna.zip')
  return visitor.fetch(`/api/export/import/sorna-package?workspaceId=${teamId}&${place}`, {
    method: 'POST',
    body: form,
  })
}

it('returning members get their previous role with an old code, and the role of a new code', async () => {
  const { editor, owner } = people
  const roleOf = async () => (await editor.ask<Workspace>(`/workspaces/${teamId}`)).body.role
  await post(editor, `/workspaces/${teamId}/leave`)
  // Leaving voluntarily keeps the role on record: the code for administrators brings the editor
  // back as an editor.
  await join(editor, codes.admin)
  expect(await roleOf()).toBe('editor')
  const unused = await codeFor('editor')
  await ask(owner, 'DELETE', member('editor'))
  // After a removal the old code is refused even though this member never used it. A code issued
  // after the removal counts as a new decision and gives its own role.
  expect(await join(editor, unused)).toMatchObject({ status: 403, body: { code: 'MEMBER_REMOVED' } })
  await join(editor, await codeFor('admin'))
  expect(await roleOf()).toBe('admin')
})

it('former members can join a folder by a new link like anybody else', async () => {
  const folder = `/notebooks/${folders.plans.id}`
  await ask(people.owner, 'PUT', `/knowledge-tree/nodes/note:${notes.plans.id}/permissions`, {
    subject: ids.viewer,
    rolePreset: 'readonly',
  })
  await post(people.owner, `${folder}/members`, { userId: ids.viewer, role: 'viewer' })
  // Removal ends all three ways of access at once: the team, the folder membership and the
  // read-only right on the note. The later link then gives "write", so the old read-only right may
  // not hold it down.
  await ask(people.owner, 'DELETE', member('viewer'))
  expect(await rightOn(notes.plans, people.viewer)).toBe(0)
  const { token } = await post<NotebookShareLink>(people.owner, `${folder}/share-link`, { role: 'editor' })
  await post(people.viewer, `/notebooks/share/${token}/join`)
  expect(await rightOn(notes.plans, people.viewer)).toBe(rights.indexOf('write'))
})

it('rights granted individually apply regardless of earlier ones', async () => {
  const { owner, editor, viewer, collaborator } = people
  const rule = (who: Person, permission: string) =>
    ask(owner, 'PUT', `/notebooks/${folders.plans.id}/permission-overrides/${ids[who]}`, { permission })
  await rule('editor', 'read')
  await rule('viewer', 'read')
  await Promise.all([ask(owner, 'DELETE', member('editor')), ask(owner, 'DELETE', member('viewer'))])
  // Both people were limited to reading and then removed. The two ways of granting rights, a rule
  // and a folder membership, must each give the full 3 without the earlier limit.
  await rule('editor', 'write')
  await post(owner, `/notebooks/${folders.plans.id}/members`, { userId: ids.viewer, role: 'editor' })
  const write = rights.indexOf('write')
  expect([await rightOn(notes.plans, editor), await rightOn(notes.plans, viewer)]).toEqual([write, write])

  await ask(collaborator, 'DELETE', home(`members/${ids.collaborator}`))
  expect(await rightOn(notes.home, collaborator)).toBe(0)
  await post(owner, home('members'), { userId: ids.collaborator, role: 'viewer' })
  // Returning as a viewer gives 1 in `home`, while `safe` stays at 0: the exclusion set there at
  // the start outlasts leaving and being added again.
  expect([await rightOn(notes.home, collaborator), await rightOn(notes.safe, collaborator)]).toEqual([1, 0])
})

it('lists users excluded from a note after its folder was deleted, and can admit them again', async () => {
  const { owner, admin, shutOut } = people
  const permissions = `/knowledge-tree/nodes/note:${notes.salaries.id}/permissions`
  const listed = async () => (await ask<{ direct: NodeMember[] }>(owner, 'GET', permissions)).direct
  await ask(admin, 'DELETE', `/knowledge-tree/nodes/notebook:${folders.salaries.id}?mode=promote`)
  // The folder that held the exclusion is gone, so the note has to carry it itself and list it.
  // Otherwise the owner could neither see nor lift it.
  expect(await listed()).toMatchObject([{ userId: ids.shutOut, rolePreset: 'none' }])
  await ask(owner, 'PUT', permissions, { subject: ids.shutOut, rolePreset: 'readonly' })
  expect(await rightOn(notes.salaries, shutOut)).toBe(rights.indexOf('read'))
  await ask(owner, 'DELETE', `${permissions}/${ids.shutOut}`)
  // Once the individual entry is deleted, the editor role in the team applies again, which gives
  // "write".
  expect(await rightOn(notes.salaries, shutOut)).toBe(rights.indexOf('write'))
})

it('deleting a workspace permanently ends the links of its members', async () => {
  const { owner, editor } = people
  await ask(owner, 'DELETE', `/workspaces/${teamId}`)
  const rule = { permission: 'write', allowReshare: true }
  // The editor gets back the right to write and to share further, so nothing about their present
  // rights would keep the link closed. It must still stay dead.
  await ask(owner, 'PUT', `/notebooks/${folders.plans.id}/permission-overrides/${ids.editor}`, rule)
  expect(await rightOn(notes.plans, editor)).toBe(rights.indexOf('write'))
  expect((await look())["the editor's link"]).toEqual({ open: 0 })
})

it('file addresses expire with the right to see the file', async () => {
  // Takes the editor's first image. The signed address opens it without signing in, while the
  // plain path with the same id does not.
  const [[id = '', address = ''] = []] = Object.entries(pictures.editor ?? {})
  const statusOf = async (path: string) => (await server.visitor().fetch(path)).status
  expect([await statusOf(address), await statusOf(`/api/attachments/${id}`)]).toEqual([200, 404])
  await ask(people.owner, 'DELETE', member('editor'))
  expect(await statusOf(address)).toBe(404)
  // Putting the owner's id in place of the editor's must not make the address work again, even
  // though the owner may still see the file.
  expect(await statusOf(address.replace(ids.editor, ids.owner))).toBe(404)
})

it.each(Object.entries(detours))('nobody sees more after a detour: %s', async (_, walk) => {
  // The first test measures the common starting state and later ones reuse it, since `beforeEach`
  // always produces the same rights and measuring takes many requests.
  initial ??= await look()
  // Has to be set before the walk, because the detour may replace it through `fromHereOn`.
  before = initial
  await walk()
  expect(gains(before, await look())).toEqual([])
})
