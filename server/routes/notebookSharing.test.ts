/*
 * Tests the sharing of folders through the HTTP interface of a running server: invitations,
 * members, individual rules, change of owner and public notebooks. One server serves the whole
 * run, while new users and folders are made before each test. Ann owns "Garden", which lies in
 * "Home", with one note in each; Ben, Cid and guests without an account try what they can reach.
 * The path helper reads the shared variable `folder` when it is called, so a test can put another
 * folder in its place. Some tests also listen for the events that open pages receive.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { ListingAnswer } from '@/api/listingRecords'
import type { Attachment, Note, Notebook, Tag, User } from '@/api/records'
import type {
  ManagedPublicationComment,
  NotebookPermissionSummary,
  NotebookPublication,
  PublicNote,
  PublicNotebookInfo,
  PublicNotebookSummary,
  PublicNotebookTree,
} from '@/api/routes/publication'
import type { NotebookMember, NotebookShareInfo, NotebookShareLink, NoteComment } from '@/api/routes/sharing'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { openNote } from '../tests/testSharedNotes'

let server: TestServer
let ann: TestClient
let ben: TestClient
let cid: TestClient
let benId: string
let folder: Notebook
let inside: Note
let beside: Note
/**
 * Keeps user names unique: the server and its data outlive a single test, so the users are called
 * ann1, ann2 and so on.
 */
let turn = 0

/**
 * Returns the body alone and does not look at the status. Tests that expect a refusal call `ask`
 * themselves, or read the `code` in the body.
 */
const post = async <T>(visitor: TestClient, path: string, body: object = {}) =>
  (await visitor.ask<T>(path, { method: 'POST', body })).body

const idOf = async (visitor: TestClient) => (await visitor.ask<User>('/me')).body.id

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())
beforeEach(async () => {
  turn += 1
  ann = await server.register(`ann${turn}`)
  ben = await server.register(`ben${turn}`)
  cid = await server.register(`cid${turn}`)
  benId = await idOf(ben)
  // The folder above gives the tests a place to inherit rights from, and one that "Garden" can be
  // detached from.
  const above = await post<Notebook>(ann, '/notebooks', { name: 'Home' })
  folder = await post<Notebook>(ann, '/notebooks', { name: 'Garden', icon: '🌱', parentId: above.id })
  inside = await post<Note>(ann, '/notes', { title: 'Beds', notebookId: folder.id, contentFormat: 'markdown' })
  // Lies one level above the shared folder. It shows whether access to "Garden" spreads upwards,
  // which it must not.
  beside = await post<Note>(ann, '/notes', { title: 'Letters', notebookId: above.id })
})

const at = (path: string) => `/notebooks/${folder.id}/${path}`
const statusOf = async (visitor: TestClient, note: Note) => (await visitor.ask(`/notes/${note.id}`)).status
/**
 * Makes an editor link unless the settings say otherwise.
 */
const invite = (settings: object = {}) =>
  post<NotebookShareLink>(ann, at('share-link'), { role: 'editor', ...settings })

const joinBy = (visitor: TestClient, token: string) => visitor.ask(`/notebooks/share/${token}/join`, { method: 'POST' })
/**
 * Cuts names to three letters, so that expectations needn't know the current turn: 'ben12' becomes
 * 'ben'.
 */
const members = async () =>
  (await ann.ask<{ members: NotebookMember[] }>(at('permission-summary'))).body.members.map(
    ({ username, role, source }) => [username?.slice(0, 3), role, source],
  )

it('lets people join by a valid invitation, and leave again', async () => {
  const { token } = await invite({ maxUses: 1 })
  expect((await ben.ask<NotebookShareInfo>(`/notebooks/share/${token}`)).body).toMatchObject({
    name: 'Garden',
    ownerUsername: `ann${turn}`,
    role: 'editor',
  })
  // Ben takes the only place. His second attempt succeeds because he is a member already and isn't
  // counted again, and only Cid, as a second person, meets the limit.
  expect((await joinBy(ben, token)).status).toBe(200)
  expect((await joinBy(ben, token)).status).toBe(200)
  expect((await joinBy(cid, token)).status).toBe(403)
  // Being able to save shows that Ben really is an editor. The 404 shows that the note in the
  // folder above stays out of reach.
  const saved = await ben.ask(`/notes/${inside.id}`, { method: 'PUT', body: { title: 'Beds!', version: 1 } })
  expect([saved.status, await statusOf(ben, beside)]).toEqual([200, 404])
  expect((await ben.ask<Notebook[]>('/notebooks/shared-with-me')).body.map(({ name }) => name)).toEqual(['Garden'])

  // Cid is added by hand, which gives him the source 'direct'. This difference decides who stays
  // when the link is closed.
  await post(ann, at('members'), { userId: await idOf(cid), role: 'viewer' })
  expect(await members()).toEqual([
    ['ann', 'owner', 'direct'],
    ['ben', 'editor', 'invite_link'],
    ['cid', 'viewer', 'direct'],
  ])
  // An editor may write, but not see or manage the invitation.
  expect((await ben.ask(at('share-link'))).status).toBe(403)

  await ann.ask(at('share-link'), { method: 'DELETE' })
  // Closing the link takes access from Ben, who came by it, and leaves Cid alone.
  expect([await statusOf(ben, inside), await statusOf(cid, inside)]).toEqual([404, 200])
  expect((await joinBy(ben, token)).status).toBe(404)
})

it('invitations neither reduce higher rights nor exceed the limits set by the owner', async () => {
  const { token } = await invite({ role: 'viewer' })
  // The owner follows her own link. She must not turn into an ordinary member, so the list still
  // has one entry.
  await joinBy(ann, token)
  expect((await members()).length).toBe(1)
  // Ben has a higher role than the link offers. Joining changes neither his role nor the source of
  // his membership.
  await post(ann, at('members'), { userId: benId, role: 'editor' })
  await joinBy(ben, token)
  expect(await members()).toContainEqual(['ben', 'editor', 'direct'])

  // Cid isn't a member, but a rule denies him access. Joining has to fail openly, as a membership
  // would be of no use under that rule.
  const rule = { permission: 'none', allowDownload: true, allowReshare: false }
  await ann.ask(at(`permission-overrides/${await idOf(cid)}`), { method: 'PUT', body: rule })
  expect(await joinBy(cid, token)).toMatchObject({ status: 409, body: { code: 'ACCESS_LIMITED' } })
  // The two members are Ann and Ben; the refused attempt has left no trace of Cid.
  expect([await statusOf(cid, inside), (await members()).length]).toEqual([404, 2])
})

it('lists everybody with access to a folder: members, workspace members, and people with inherited or individual rights', async () => {
  const team = (await post<{ id: string }>(ann, '/workspaces', { name: 'Club' })).id
  // The role 'commenter' in the workspace appears as the permission 'comment' in its folders.
  const { code } = await post<{ code: string }>(ann, `/workspaces/${team}/invites`, { role: 'commenter' })
  await post(ben, '/workspaces/join', { code })
  // Dan stays outside the workspace and gets his access from the folder above.
  const dan = await server.register(`dan${turn}`)
  const above = await post<Notebook>(ann, '/notebooks', { name: 'Plans', workspaceId: team })
  // Replaces the folder made before the test, so the path helper now leads to "Spring" in the
  // workspace.
  folder = await post<Notebook>(ann, '/notebooks', { name: 'Spring', workspaceId: team, parentId: above.id })
  await post(ann, `/notebooks/${above.id}/members`, { userId: await idOf(dan), role: 'editor' })
  // These are people who get in without being members of the folder itself.
  const admitted = async () =>
    (await ann.ask<NotebookPermissionSummary>(at('permission-summary'))).body.admitted.map(
      ({ username, permission }) => [username?.slice(0, 3), permission],
    )
  expect(await admitted()).toEqual([
    ['ben', 'comment'],
    ['dan', 'write'],
  ])
  const rule = { permission: 'none', allowDownload: true, allowReshare: false }
  await ann.ask(at(`permission-overrides/${benId}`), { method: 'PUT', body: rule })
  await post(ann, at('members'), { userId: await idOf(dan), role: 'viewer' })
  // Both have gone from the list of the admitted: Ben because his rule denies access, Dan because
  // he is now a direct member. The two members are Ann and Dan.
  expect([await admitted(), (await members()).length]).toEqual([[], 2])
})

it('does not change rights of the owner or oneself; "editor" does not reduce higher rights', async () => {
  const node = `/knowledge-tree/nodes/notebook:${folder.id}/permissions`
  // Gives Ben the right to manage the folder, which no role can express, so he is listed as
  // 'editor'.
  await ann.ask(node, { method: 'PUT', body: { subject: benId, rolePreset: 'admin' } })
  expect(await members()).toContainEqual(['ben', 'editor', 'direct'])
  await ann.ask(at(`members/${benId}`), { method: 'PATCH', body: { role: 'editor' } })
  const annId = await idOf(ann)
  // Ben's requests about Ann are refused with 400, not 403. That shows that he still gets past the
  // check for managers, and so that the role 'editor' has not reduced his rights.
  for (const [subject, status] of [
    [annId, 400],
    [benId, 403],
  ] as const) {
    // One body serves both routes: the first reads `role`, the second `permission`.
    const body = { role: 'viewer', permission: 'none' }
    expect((await ben.ask(at(`members/${subject}`), { method: 'PATCH', body })).status).toBe(status)
    expect((await ben.ask(at(`permission-overrides/${subject}`), { method: 'PUT', body })).status).toBe(status)
  }
  expect((await ben.ask(at(`members/${annId}`), { method: 'DELETE' })).status).toBe(400)
  // Managing a folder isn't owning it, so Ben can't make himself the owner.
  expect((await ben.ask(at('transfer-owner'), { method: 'POST', body: { targetUserId: benId } })).status).toBe(403)
})

it('transfers a folder with its tags and files, and closes links that would continue in the name of the new owner', async () => {
  // The same tag is on a note that moves to Ben and on one that stays with Ann. After the transfer
  // both need a tag of this name, each in their own account.
  const tag = await post<Tag>(ann, '/tags', { name: 'spring' })
  await post(ann, `/tags/note/${inside.id}/tag/${tag.id}`)
  await post(ann, `/tags/note/${beside.id}/tag/${tag.id}`)
  const link = await post<{ shareToken: string }>(ann, '/shares', { noteId: inside.id, permission: 'view' })
  const transfer = (targetUserId: string) =>
    ann.ask<{ detachedFromParent: boolean }>(at('transfer-owner'), { method: 'POST', body: { targetUserId } })
  // Ben isn't a member yet and can't become the owner. The role 'viewer' is enough for that
  // afterwards.
  expect((await transfer(benId)).status).toBe(400)
  await post(ann, at('members'), { userId: benId, role: 'viewer' })
  const cidId = await idOf(cid)
  const node = `/knowledge-tree/nodes/notebook:${folder.id}/permissions`
  // Cid becomes a manager so that the publication is made by somebody other than the owner.
  await ann.ask(node, { method: 'PUT', body: { subject: cidId, rolePreset: 'admin' } })
  const { token } = await invite()
  // `open` is declared further down. That works because the tests run only after the whole module
  // has been evaluated.
  expect((await cid.ask(at('publication'), { method: 'PUT', body: open })).status).toBe(200)
  expect((await transfer(benId)).body).toEqual({ detachedFromParent: true })

  const note = (await ben.ask<Note>(`/notes/${inside.id}`)).body
  expect(note).toMatchObject({ userId: benId, tags: [{ name: 'spring' }] })
  // Ben has exactly one tag, the one on his new note, and nothing else from Ann's collection.
  expect((await ben.ask<Tag[]>('/tags')).body.map(({ id }) => id)).toEqual([note.tags?.[0]?.id])
  expect((await ann.ask<Note>(`/notes/${beside.id}`)).body.tags).toMatchObject([{ id: tag.id }])
  // Ann keeps access as an editor, but can't manage the folder any more, as the 403 for its link
  // shows.
  expect((await ann.ask<Note>(`/notes/${inside.id}`)).body.permission).toBe('write')
  expect((await ann.ask(at('share-link'))).status).toBe(403)
  // Only "Garden" has changed hands; "Home" and its note remain Ann's.
  expect(await statusOf(ben, beside)).toBe(404)

  // The publication, the link to the single note and the invitation were all made under Ann. None
  // of them may go on in Ben's name.
  const index = (await server.visitor().ask<PublicNotebookSummary[]>('/shared/notebook-public/index')).body
  expect(index.filter(({ ownerUsername }) => ownerUsername === `ben${turn}`)).toEqual([])
  expect((await server.visitor().ask(`/shared/${link.shareToken}`)).status).toBe(404)
  expect((await joinBy(await server.register(`dan${turn}`), token)).status).toBe(404)
  // Cid has lost the right to manage that Ann had given him.
  expect((await cid.ask(at('publication'), { method: 'PUT', body: open })).status).toBe(403)
})

it('lets people leave a folder without gaining other rights', async () => {
  const leave = (visitor: TestClient, id: string) => visitor.ask(at(`members/${id}`), { method: 'DELETE' })
  // A publication with the right to write stays open all through the test, so there would be more
  // rights to gain than Ben had.
  const writable = { permission: 'write', allowEdit: true }
  const { token: publicToken } = (await publish(writable)).body
  await post(ann, at('members'), { userId: benId, role: 'viewer' })
  // Ben loses his access completely by leaving; that the folder is public doesn't keep him in.
  expect([(await leave(ben, benId)).status, await statusOf(ben, inside)]).toEqual([200, 404])
  expect((await ben.ask<Notebook[]>('/notebooks/shared-with-me')).body).toEqual([])
  // Ben comes back through the publication, and it is saved once more. He still gets only the role
  // he had when he left, not the published right to write.
  await joinPublic(ben, publicToken)
  await publish(writable)
  expect(await members()).toContainEqual(['ben', 'viewer', 'publication'])

  // An individual rule remains after the person has left.
  const cidId = await idOf(cid)
  const rule = { permission: 'read', allowDownload: true, allowReshare: false }
  await ann.ask(at(`permission-overrides/${cidId}`), { method: 'PUT', body: rule })
  const node = `/knowledge-tree/nodes/notebook:${folder.id}/permissions`
  // Cid removes himself by way of the tree's permissions, although he has just a rule and no
  // membership.
  expect((await cid.ask(`${node}/${cidId}`, { method: 'DELETE' })).status).toBe(200)
  const { token } = await invite()
  expect((await joinBy(cid, token)).status).toBe(200)
  // The link offers the role of an editor, but the rule is still there and holds him at 'read'.
  expect((await cid.ask<Note>(`/notes/${inside.id}`)).body.permission).toBe('read')
  // The owner can't leave her own folder.
  expect((await leave(ann, await idOf(ann))).status).toBe(403)
})

// ---- publications ----

const open = { accessMode: 'public', permission: 'read', allowDownload: true, allowComment: false, allowEdit: false }
/**
 * Publishes as Ann, with the settings laid over those of `open`. Calling it again changes the
 * existing publication, and what isn't given goes back to `open`. The type includes `code` so that
 * refusals can be read as well.
 */
const publish = async (settings: object = {}) =>
  ann.ask<NotebookPublication & { code: string }>(at('publication'), { method: 'PUT', body: { ...open, ...settings } })

/**
 * Asks without an account. `key` is the access key received for a secret, and passing a body turns
 * the request into a POST.
 */
const guest = <T = { code: string }>(path: string, key = '', body?: object) =>
  server.visitor(key).ask<T>(`/shared/notebook-public/${path}`, { method: body ? 'POST' : 'GET', body })

/**
 * Sends no secret, so it succeeds only where none is asked for.
 */
const joinPublic = (visitor: TestClient, token: string) =>
  visitor.ask(`/shared/notebook-public/${token}/join`, { method: 'POST', body: {} })

/**
 * Publications of earlier tests are still on the server, so the index is reduced to those of the
 * current Ann.
 */
const indexed = async () =>
  (await guest<PublicNotebookSummary[]>('index')).body.filter(({ ownerUsername }) => ownerUsername === `ann${turn}`)

it('sends only the beginnings of long texts in a public notebook, but searches them completely', async () => {
  // The repeated phrase has 15 characters, which makes 2,250,000 for each note and 4.5 million for
  // both. That is more than the tree below may contain. The word searched for stands at the very
  // end, where a shortened text wouldn't have it.
  const content = `${'a bed of roses '.repeat(150_000)}Ölbaum`
  for (const title of ['One', 'Two']) {
    await post<Note>(ann, '/notes', { title, notebookId: folder.id, content, contentFormat: 'markdown' })
  }
  // Lies in the folder above, outside the publication. Its title matches the search, but it must
  // not be found.
  await post<Note>(ann, '/notes', { title: 'Ölbaum', notebookId: beside.notebookId })
  const { token } = (await publish({ accessMode: 'password', secret: 'tulip-bed' })).body
  // Searching needs the access key as much as reading does.
  expect((await guest(`${token}/search?q=rose`)).status).toBe(401)
  const { accessToken } = (await guest<{ accessToken: string }>(`${token}/verify`, '', { secret: 'tulip-bed' })).body

  const tree = (await guest<PublicNotebookTree>(`${token}/tree`, accessToken)).body
  expect(tree.isShortened).toBe(true)
  expect(JSON.stringify(tree).length).toBeLessThan(4_100_000)
  // The changed case of "Ö" checks that letters beyond ASCII are compared without regard to case,
  // too.
  const found = (await guest<string[]>(`${token}/search?q=${encodeURIComponent('öLBAUM')}`, accessToken)).body
  expect(
    tree.notes
      .filter(({ id }) => found.includes(id))
      .map(({ title }) => title)
      .sort(),
  ).toEqual(['One', 'Two'])
  // The comparison of titles skips ids that the tree doesn't contain. The count makes sure that
  // there are no such ids.
  expect(found).toHaveLength(2)
})

it('shows a public notebook without locked and trashed content, and nothing after it is closed', async () => {
  // The note lies two levels below, in a folder without a password of its own. It has to disappear
  // because of the locked folder above it.
  const locked = await post<Notebook>(ann, '/notebooks', { name: 'Secret', parentId: folder.id })
  const deeper = await post<Notebook>(ann, '/notebooks', { name: 'Deeper', parentId: locked.id })
  const hidden = await post<Note>(ann, '/notes', { title: 'Hidden', notebookId: deeper.id })
  const gone = await post<Note>(ann, '/notes', { title: 'Gone', notebookId: folder.id })
  const below = await post<Notebook>(ann, '/notebooks', { name: 'Pots', parentId: folder.id })
  await ann.ask(`/notes/${gone.id}`, { method: 'PUT', body: { isTrashed: 1 } })
  const password = `/knowledge-tree/nodes/notebook:${locked.id}/password`
  await ann.ask(password, { method: 'PUT', body: { newPassword: 'tulip' } })

  const { token } = (await publish()).body
  const { notebooks, notes } = (await guest<PublicNotebookTree>(`${token}/tree`)).body
  // Depth is counted from the published folder, not from the top of Ann's tree. "Secret" and
  // "Deeper" are missing.
  expect(notebooks.map(({ name, depth }) => [name, depth])).toEqual([
    ['Garden', 0],
    ['Pots', 1],
  ])
  expect(notes.map(({ title }) => title)).toEqual(['Beds'])
  // The count in the index leaves out the same notes as the tree, so it doesn't hint at hidden
  // ones.
  expect((await indexed()).map(({ name, noteCount }) => [name, noteCount])).toEqual([['Garden', 1]])
  // Knowing the id of a note doesn't help: hidden, trashed and outside notes all give 404 when
  // asked for directly.
  for (const note of [hidden, gone, beside]) expect((await guest(`${token}/notes/${note.id}`)).status).toBe(404)
  expect((await guest(`${token}/notes/${inside.id}/comments`, '', { nickname: 'Jo', content: 'Hi' })).status).toBe(403)

  // Now the published folder itself gets a password, which closes the publication and keeps it
  // from being published again.
  await ann.ask(`/knowledge-tree/nodes/notebook:${folder.id}/password`, {
    method: 'PUT',
    body: { newPassword: 'tulip' },
  })
  expect([(await guest(token)).status, await indexed()]).toEqual([403, []])
  expect((await publish()).body.code).toBe('FOLDER_LOCKED')
  expect(below.id).toBeTruthy()
})

it('asks for the secret; a new secret invalidates access keys and file addresses', async () => {
  // Files are sent as form data, so this uses `fetch` with the full path instead of `ask`.
  const upload = async (name: string, type: string) => {
    const form = new FormData()
    form.append('noteId', inside.id)
    form.append('file', new File(['bytes'], name, { type }))
    return (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
  }
  const [picture, paper] = [await upload('bed.png', 'image/png'), await upload('bed.pdf', 'application/pdf')]
  // The picture is embedded, whereas the PDF is merely linked. This decides below which of them
  // gets an address.
  const content = `![](${picture.url}) [paper](${paper.url})`
  await ann.ask(`/notes/${inside.id}`, { method: 'PUT', body: { content, version: 1 } })

  // A code has to be given, and '123' is refused, while the four letters of 'rain' are accepted
  // below.
  for (const secret of [undefined, '123']) {
    expect((await publish({ accessMode: 'code', secret })).status).toBe(400)
  }
  // The spaces around the code are dropped: guests get in with 'rain'.
  const { token } = (await publish({ accessMode: 'code', secret: ' rain ', allowDownload: false })).body
  // The name and the question for a secret are visible without a key, while the tree and the notes
  // are not.
  expect((await guest<PublicNotebookInfo>(token)).body).toMatchObject({ needSecret: true, name: 'Garden' })
  expect([await indexed(), (await guest(`${token}/tree`)).status]).toEqual([[], 401])
  expect((await guest(`${token}/notes/${inside.id}`)).status).toBe(401)
  expect((await guest(`${token}/verify`, '', { secret: 'snow' })).status).toBe(403)
  // Being signed in doesn't replace the secret.
  expect((await joinPublic(ben, token)).status).toBe(403)
  const key = (await guest<{ accessToken: string }>(`${token}/verify`, '', { secret: 'rain' })).body.accessToken
  const note = (await guest<PublicNote>(`${token}/notes/${inside.id}`, key)).body
  // With downloads switched off, only the embedded picture gets an address, and the PDF gets none.
  expect([Object.keys(note.accessUrls ?? {}), note.allowDownload]).toEqual([[picture.id], false])

  const address = note.accessUrls?.[picture.id] ?? ''
  const statusAt = async (path: string) => (await server.visitor().fetch(path)).status
  // The same address shows the picture but refuses to hand it out as a download.
  expect([await statusAt(address), await statusAt(`${address}&download=1`)]).toEqual([200, 403])
  // Publishing without a new secret keeps the old one, and addresses given out before go on
  // working. `open` allows downloads again, which takes effect on the old address, too.
  await publish({ accessMode: 'code' })
  expect(await statusAt(`${address}&download=1`)).toBe(200)
  await publish({ accessMode: 'code', secret: 'snow' })
  // After the change of the secret the old key is answered with 401 and the old file address with
  // 410.
  expect([(await guest(`${token}/tree`, key)).status, await statusAt(address)]).toEqual([401, 410])
})

it('lets readers join with the published rights, and removes them when it is closed', async () => {
  const { token } = (await publish({ permission: 'write', allowEdit: true, allowDownload: false })).body
  const path = `/shared/notebook-public/${token}/join`
  expect((await server.visitor().ask(path, { method: 'POST', body: {} })).status).toBe(401)
  expect((await ben.ask(path, { method: 'POST', body: {} })).status).toBe(200)
  // Ben leaves and joins again, with the full published rights this time as before. The role he
  // left with was that of an editor, so nothing holds him back.
  await ben.ask(at(`members/${benId}`), { method: 'DELETE' })
  expect((await joinPublic(ben, token)).status).toBe(200)
  // Lowering and raising the published right takes the people who joined along, in both
  // directions.
  await publish({ permission: 'read' })
  await publish({ permission: 'write', allowEdit: true })
  expect(await members()).toContainEqual(['ben', 'editor', 'publication'])
  // Has to listen before the change, since the page is expected to hear of it at once.
  const page = await ben.listen()
  await publish({ permission: 'read' })
  expect(await page.next('notes:imported')).toMatchObject({ reason: 'rights-changed' })
  page.close()
  expect(await members()).toContainEqual(['ben', 'viewer', 'publication'])
  // A role that was set by hand stays.
  const role = { method: 'PATCH', body: { role: 'editor' } }
  // Ben is a viewer at this point. The role given by hand is higher than the published one.
  expect((await ann.ask(at(`members/${await idOf(ben)}`), role)).status).toBe(200)
  await publish({ permission: 'comment', allowComment: true })
  // The role no longer follows the publication, but the source is still 'publication'. That is why
  // closing it removes Ben all the same.
  expect(await members()).toContainEqual(['ben', 'editor', 'publication'])
  await ann.ask(at('publication'), { method: 'DELETE' })
  expect([await statusOf(ben, inside), (await guest(token)).status]).toEqual([404, 404])
  // Publishing again gives a new token and doesn't bring back those who had joined before.
  const again = (await publish()).body
  expect([again.isActive, again.token === token]).toEqual([true, false])
  expect(await statusOf(ben, inside)).toBe(404)
})

it('a role set by hand limits users who joined the public notebook and may edit the folder above', async () => {
  await joinPublic(ben, (await publish({ permission: 'write', allowEdit: true })).body.token)
  // Ben may now edit "Home", and with it "Garden", regardless of the publication.
  await post(ann, `/notebooks/${beside.notebookId}/members`, { userId: benId, role: 'editor' })
  // Rights from a publication only add to those from above, so the role 'viewer' would have no
  // effect as such. The change turns it into a direct membership, which can limit.
  await ann.ask(at(`members/${benId}`), { method: 'PATCH', body: { role: 'viewer' } })
  const permissions = async () =>
    Promise.all([inside, beside].map(async ({ id }) => (await ben.ask<Note>(`/notes/${id}`)).body.permission))
  // The limit holds in "Garden" alone; in the folder above Ben goes on writing.
  expect(await permissions()).toEqual(['read', 'write'])
  await ann.ask(at('publication'), { method: 'DELETE' })
  // Having become direct, the membership outlives the publication. If it were removed, Ben would
  // get 'write' from above again.
  expect(await permissions()).toEqual(['read', 'write'])
})

it('removes invited users when their link is closed, also after a change of their role', async () => {
  await joinBy(ben, (await invite()).token)
  // An individual rule and a role set by hand are both added on top of the invitation. Neither may
  // keep Ben in the folder once his link is closed.
  const rule = { permission: 'write', allowDownload: true, allowReshare: false }
  await ann.ask(at(`permission-overrides/${benId}`), { method: 'PUT', body: rule })
  await ann.ask(at(`members/${benId}`), { method: 'PATCH', body: { role: 'viewer' } })
  await ann.ask(at('share-link'), { method: 'DELETE' })
  expect(await members()).toEqual([['ann', 'owner', 'direct']])
})

it('pages of users who can’t open a moved note or folder any more check their rights', async () => {
  await joinBy(ben, (await invite()).token)
  const page = await ben.listen()
  // The note moves up to "Home", where Ben has no rights, while his membership of "Garden" stays
  // untouched.
  const parentId = `notebook:${beside.notebookId}`
  await ann.ask(`/knowledge-tree/nodes/note:${inside.id}/move`, { method: 'PUT', body: { parentId } })
  expect(await page.next('notes:imported')).toMatchObject({ reason: 'rights-changed' })
  page.close()

  await joinPublic(cid, (await publish()).body.token)
  const publicPage = await cid.listen()
  // The second way to lose access: the folder isn't locked itself, but moves into a folder with a
  // password.
  const locked = await post<Notebook>(ann, '/notebooks', { name: 'Safe' })
  const node = (id: string) => `/knowledge-tree/nodes/notebook:${id}`
  await ann.ask(`${node(locked.id)}/password`, { method: 'PUT', body: { newPassword: 'tulip' } })
  await ann.ask(`${node(folder.id)}/move`, { method: 'PUT', body: { parentId: `notebook:${locked.id}` } })
  expect(await publicPage.next('notes:imported')).toMatchObject({ reason: 'rights-changed' })
  publicPage.close()
})

it('invited users keep their access when a publication that they had joined is closed', async () => {
  const { token } = (await publish({ permission: 'read' })).body
  const invitation = await invite({ role: 'viewer' })
  // Ben joins the publication first and accepts the invitation second. The membership then has the
  // source 'invite_link', so closing the publication doesn't concern it.
  await joinPublic(ben, token)
  expect((await joinBy(ben, invitation.token)).status).toBe(200)
  await ann.ask(at('publication'), { method: 'DELETE' })
  expect(await members()).toContainEqual(['ben', 'viewer', 'invite_link'])
  expect(await statusOf(ben, inside)).toBe(200)
})

it('takes a folder that gets a password from whoever joined the public notebook, until it is removed', async () => {
  const { token } = (await publish({ permission: 'write', allowEdit: true })).body
  await joinPublic(ben, token)
  // Cid is the counterpart: as a direct member he keeps his access when the password is set.
  await post(ann, at('members'), { userId: await idOf(cid), role: 'editor' })
  // Without arguments this asks for the complete list. Given an earlier answer, it sends back its
  // mark and rights, so that the server can tell what has changed since.
  const list = async ({ mark = 0, rights = '' } = {}) =>
    (await ben.ask<ListingAnswer>(`/knowledge-tree/?since=${mark || ''}&rights=${rights}`)).body
  // Notes come as tuples with the id in the first place.
  const notesIn = ({ parts }: ListingAnswer) => parts.flatMap(({ notes }) => notes.map(([id]) => id))
  const listed = await list()
  expect(notesIn(listed)).toContain(inside.id)
  // All three have the note open while the password is set, so the test covers live connections
  // and not just new requests.
  const [atAnn, atBen, atCid] = [await openNote(inside, ann), await openNote(inside, ben), await openNote(inside, cid)]

  const password = `/knowledge-tree/nodes/notebook:${folder.id}/password`
  await ann.ask(password, { method: 'PUT', body: { newPassword: 'tulip' } })
  expect(await atBen.connection.next('notes:imported')).toMatchObject({ reason: 'rights-changed' })
  const relisted = await list(listed)
  // As Ben's rights have changed, he gets a whole new list instead of the changes, and the note is
  // no longer in it.
  expect([relisted.isWhole, notesIn(relisted).includes(inside.id)]).toEqual([true, false])
  await atAnn.type(0, 'tulips')
  await atCid.receiveUpdate()
  expect(atCid.text()).toBe('tulips')
  // Ben's page can still change its own copy, but the server refuses the edit as if the note
  // didn't exist.
  atBen.doc.getText('content').insert(0, 'weeds')
  expect(await atBen.connection.next('error')).toMatchObject({ code: 'not_found' })
  // Changes the text-independent data as well. Once Cid has heard of it, nothing may be waiting
  // for Ben, neither the text typed before nor the new title.
  await ann.ask(`/notes/${inside.id}`, { method: 'PUT', body: { isFavorite: 1, title: 'Locked beds' } })
  await atCid.connection.next('note:list-updated')
  expect(atBen.connection.waiting()).toEqual([])
  // Their role can be changed, and counts as soon as the password is removed.
  expect((await ann.ask(at(`members/${benId}`), { method: 'PATCH', body: { role: 'viewer' } })).status).toBe(200)
  // The changed role has no effect yet, because the password still keeps Ben out.
  expect([await statusOf(ben, inside), await statusOf(cid, inside)]).toEqual([404, 200])

  await ann.ask(password, { method: 'DELETE', body: { currentPassword: 'tulip' } })
  // Ben joined with the right to write. That he comes back with 'read' shows that the role set in
  // the meantime counts.
  expect((await ben.ask<Note>(`/notes/${inside.id}`)).body).toMatchObject({ permission: 'read' })
  expect(notesIn(await list(relisted))).toContain(inside.id)
  for (const { connection } of [atAnn, atBen, atCid]) connection.close()
})

// Whether the comments appear depends on `allowComment` alone; the permissions 'read' and
// 'comment' make no difference.
it.each([
  [{ permission: 'read', allowComment: false }, []],
  [{ permission: 'read', allowComment: true }, ['Ours']],
  [{ permission: 'comment', allowComment: true }, ['Ours']],
])('shows the comments of the team to whoever joins a public notebook with %j: %j', async (settings, shown) => {
  const path = `/shares/note/${inside.id}/comments`
  await ann.ask(path, { method: 'POST', body: { content: 'Ours' } })
  const { token } = (await publish(settings)).body
  await joinPublic(ben, token)
  // Makes sure that an empty list of comments doesn't simply come from a lack of access.
  expect(await statusOf(ben, inside)).toBe(200)
  expect((await ben.ask<NoteComment[]>(path)).body.map(({ content }) => content)).toEqual(shown)
  // Cid is a member added by hand and sees the comment whatever the publication allows.
  await ann.ask(at('members'), { method: 'POST', body: { userId: await idOf(cid), role: 'viewer' } })
  expect((await cid.ask<NoteComment[]>(path)).body).toHaveLength(1)
})

it('stores comments of guests for moderation, but ignores those of bots', async () => {
  const { token } = (await publish({ permission: 'comment', allowComment: true })).body
  const path = `${token}/notes/${inside.id}/comments`
  // Name and text are stored without the spaces around them.
  const said = (await guest<{ id: string }>(path, '', { nickname: ' Jo ', content: ' Lovely ' })).body
  expect(said).toMatchObject({ nickname: 'Jo', content: 'Lovely' })
  // A filled `_hp` marks the sender as a bot. The answer is a normal 200, and only the list for
  // Ann shows that nothing was stored.
  expect((await guest(path, '', { nickname: 'Bot', content: 'Buy', _hp: 'x' })).status).toBe(200)
  const managed = () => ann.ask<ManagedPublicationComment[]>(at('publication/comments'))
  expect((await managed()).body).toMatchObject([{ noteTitle: 'Beds', isHidden: 0 }])
  // A hidden comment disappears for guests. Showing it again brings it back, so it was not
  // deleted.
  await ann.ask(at(`publication/comments/${said.id}`), { method: 'PATCH', body: { isHidden: true } })
  expect((await guest(path)).body).toEqual([])
  await ann.ask(at(`publication/comments/${said.id}`), { method: 'PATCH', body: { isHidden: false } })
  // Switched off, they stay readable.
  await publish({ permission: 'comment', allowComment: false })
  expect((await guest(path)).body).toMatchObject([{ content: 'Lovely' }])
  // Existing comments stay, but new ones are refused.
  expect((await guest(path, '', { nickname: 'Jo', content: 'More' })).status).toBe(403)
})

it('an outdated form neither reopens a closed publication nor changes a newer one', async () => {
  const put = (path: string, body: object, method = 'PUT') => ann.ask<{ code: string }>(at(path), { method, body })
  const remove = (path: string) => ann.ask(at(path), { method: 'DELETE' })
  const settings = { ...open, accessMode: 'link', allowReshare: false, expiresAt: null }
  // Builds what a page sends that was opened earlier: token and `base` are from that time, and the
  // only change is that comments are allowed. The token `null` stands for a form opened while
  // nothing was published.
  const form = (token: string | null) => ({ ...settings, token, allowComment: true, base: { ...settings, token } })

  const first = (await publish(settings)).body.token
  await remove('publication')
  // Without a newer publication the answer is 'LINK_CLOSED'; once there is one, the same form gets
  // 'LINK_REPLACED'.
  expect((await put('publication', form(first))).body.code).toBe('LINK_CLOSED')
  expect((await guest(first)).status).toBe(404)
  const second = (await publish({ accessMode: 'password', secret: 'tulip', allowDownload: false })).body.token
  expect((await put('publication', form(first))).body.code).toBe('LINK_REPLACED')
  // A second person who opens it gets the settings of the first one.
  expect((await put('publication', form(null))).body.code).toBe('ACCESS_CHANGED')
  // The refused forms have changed nothing: the password and the settings of the second
  // publication are still in place.
  const theirs = { token: second, accessMode: 'password', allowDownload: 0, allowComment: 0 }
  expect((await ann.ask(at('publication'))).body).toMatchObject(theirs)
  // A secret that was typed before another way in was chosen is none.
  await put('publication', { ...form(second), secret: 'left over' })
  // The form had the access mode 'link', so the secret it sent along was ignored and the old one
  // still opens the notebook.
  expect((await guest(`${second}/verify`, '', { secret: 'tulip' })).status).toBe(200)
  // Opened anew, it is as its form shows it.
  await remove('publication')
  expect((await put('publication', form(null))).body).toMatchObject({ isActive: true, accessMode: 'link' })

  const invitation = { role: 'viewer', maxUses: null, expiresAt: null }
  const { token } = await invite(invitation)
  // The same kind of outdated form for an invitation: it wants to change the role of a link that
  // is gone by the time it is sent.
  const change = { ...invitation, token, role: 'editor', base: { ...invitation, token } }
  await remove('share-link')
  expect((await put('share-link', change, 'PATCH')).body.code).toBe('LINK_CLOSED')
  await invite(invitation)
  expect((await put('share-link', change, 'PATCH')).body.code).toBe('LINK_REPLACED')

  const rule = { permission: 'read', allowDownload: false, allowReshare: false }
  const path = `permission-overrides/${benId}`
  // The `base` claims that there was a rule. As there is none, the change must not create it.
  expect((await put(path, { ...rule, permission: 'write', base: rule })).body.code).toBe('RULE_REMOVED')
  // With `isNew` the first rule is accepted. The second attempt finds it in place and is told so,
  // instead of overwriting it.
  expect((await put(path, { ...rule, permission: 'none', isNew: true })).status).toBe(200)
  expect((await put(path, { ...rule, isNew: true })).body.code).toBe('RULE_EXISTS')
  // What isn't sent stays: no download comes back.
  await put(path, { permission: 'read' })
  const { body } = await ann.ask<{ direct: object[] }>(at('permission-overrides'))
  // The last request left out the download setting, so the 0 from the rule made above remains.
  expect(body.direct).toMatchObject([{ permission: 'read', allowDownload: 0 }])

  const node = `/knowledge-tree/nodes/notebook:${folder.id}/permissions`
  // The form is based on a membership that Ben doesn't have, so saving it doesn't make him a
  // member.
  const member = { subject: benId, rolePreset: 'editor', base: { rolePreset: 'readonly' } }
  expect((await ann.ask(node, { method: 'PUT', body: member })).status).toBe(404)
})

it('replaces invitation links when a manager of the folder is removed', async () => {
  const { token } = await invite()
  // Reads the link anew each time, as a replaced one shows up as a different token.
  const linkNow = async () => (await ann.ask<NotebookShareLink>(at('share-link'))).body.token
  const put = (rolePreset: string) =>
    ann.ask(`/knowledge-tree/nodes/notebook:${folder.id}/permissions`, {
      method: 'PUT',
      body: { subject: benId, rolePreset },
    })
  await put('editor')
  await ann.ask(at(`members/${benId}`), { method: 'DELETE' })
  // An editor couldn't look at the link, so removing one is no reason to replace it.
  expect(await linkNow()).toBe(token)
  // A manager can read the token. After their removal the link has to change, or they could use it
  // to come back.
  await put('admin')
  await ann.ask(at(`members/${benId}`), { method: 'DELETE' })
  expect(await linkNow()).not.toBe(token)
  // The old token has to be refused, whichever error status it gets.
  expect((await joinBy(cid, token)).status).toBeGreaterThan(399)
})
