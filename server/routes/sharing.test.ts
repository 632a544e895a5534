/*
 * Tests share links through HTTP requests to a running test server, from the side of owners, other
 * members and guests. Server, accounts and database stay the same for the whole run, while each
 * test gets a new note. Guests are plain visitors who are told apart by a session header, and who
 * add an access key for links with a password. Some tests write grants straight into the database
 * to change a creator's rights between two requests. As rows of earlier tests remain, checks look
 * at the test's own note, use a new user or compare with earlier counts.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { Attachment, Note, User } from '@/api/records'
import type {
  NoteComment,
  NoteShare,
  NoteVersionPage,
  SharedNoteContent,
  SharedNoteSaveResult,
  ShareManagementPage,
  ShareStats,
} from '@/api/routes/sharing'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { Database } from '../types'

let server: TestServer
/**
 * A second connection to the server's data, through which tests set rows of `node_grants`
 * directly.
 */
let db: Database
let ann: TestClient
let ben: TestClient
let note: Note
/**
 * Goes up before each test, including each row of `it.each`, and keeps session names and some
 * usernames distinct between tests.
 */
let turn = 0

beforeAll(async () => {
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  ann = await server.register('ann')
  ben = await server.register('ben')
})
afterAll(async () => {
  db.close()
  await server.close()
})
beforeEach(async () => {
  turn += 1
  // `create` is declared further down, which works because the hook runs after the whole module
  // has been evaluated.
  note = await create('# Rain barrel\n\nTwo hundred litres. ^blk_aaaaaa')
})

/**
 * `fields` are spread last, so they can add a notebook or replace a default such as the title.
 */
const create = async (content: string, fields = {}) =>
  (
    await ann.ask<Note>('/notes', {
      method: 'POST',
      body: { title: 'Barrel', content, contentText: content, contentFormat: 'markdown', ...fields },
    })
  ).body

/**
 * The default for `noteId` is evaluated at each call, so it is the note of the current test. The
 * status is not checked here: after a refusal, the result is the error body.
 */
const share = async (settings: object = {}, by = ann, noteId = note.id) =>
  (await by.ask<NoteShare>('/shares', { method: 'POST', body: { noteId, permission: 'view', ...settings } })).body

/**
 * Sends the request as ann, whoever created the link, and returns the whole answer so that tests
 * can check its status.
 */
const change = (link: NoteShare, body: object) => ann.ask<NoteShare>(`/shares/${link.id}`, { method: 'PUT', body })

/** A browser tab with its session and the access key that it received for the password. */
function tab(name = 'first', key = '') {
  // In the third test, the default name gives `session-3-first`. Calls with the same name in one
  // test therefore act as the same tab. A falsy key adds no Authorization header.
  const headers = { 'X-Share-Session': `session-${turn}-${name}`, ...(key && { Authorization: `Bearer ${key}` }) }
  // Headers in `more` are spread last and win over those of the tab. The sign-in test passes its
  // cookie this way.
  return <T = { code: string }>(path: string, method = 'GET', body?: object, more: Record<string, string> = {}) =>
    server.visitor().ask<T>(path, { method, body, headers: { ...headers, ...more } })
}

/**
 * Exchanges the password for an access key. The request has no session header, so any tab of the
 * test can use the key.
 */
const unlock = async (link: NoteShare, password: string) =>
  (
    await server
      .visitor()
      .ask<{ accessToken: string }>(`/shared/${link.shareToken}/verify`, { method: 'POST', body: { password } })
  ).body.accessToken

it('opens one note with the rights of the link', async () => {
  const link = await share()
  const guest = tab()
  const at = `/shared/${link.shareToken}`
  // `toEqual` also fails on additional fields, so this first answer must not contain the note's
  // text.
  expect((await guest(at)).body).toEqual({
    needPassword: false,
    permission: 'view',
    ownerName: 'ann',
    noteTitle: 'Barrel',
  })
  expect((await guest(`${at}/content`)).body).toMatchObject({ content: note.content, version: 1, permission: 'view' })
  expect((await guest(`${at}/poll`)).body).toEqual({ version: 1, permission: 'view', isLocked: 0 })
  // A link for viewing refuses comments in both directions, reading as well as writing, and also
  // saving.
  expect((await guest(`${at}/comments`)).status).toBe(403)
  expect((await guest(`${at}/comments`, 'POST', { content: 'Hm', guestName: 'Jo' })).status).toBe(403)
  expect((await guest(`${at}/content`, 'PUT', { content: 'x', guestName: 'Jo', version: 1 })).status).toBe(403)
  // A note in the trash answers like an unknown token.
  await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { isTrashed: 1 } })
  expect((await guest(`${at}/content`)).status).toBe(404)
  expect((await guest('/shared/unknown/content')).status).toBe(404)
})

it('counts each tab once, and respects the maximum number of views', async () => {
  const link = await share({ maxViews: 2 })
  const read = (name: string) => tab(name)(`/shared/${link.shareToken}/content`)
  // Without a session header the text is refused. This request is not counted either, as the count
  // of 2 below shows.
  expect((await server.visitor().ask(`/shared/${link.shareToken}/content`)).status).toBe(403)
  // Four reads by two tabs make two views. The repeated reads come when the maximum is already
  // reached, and must still work.
  for (const name of ['first', 'second', 'first', 'second']) expect((await read(name)).status).toBe(200)
  expect(await read('third')).toMatchObject({ status: 403, body: { code: 'SHARE_EXHAUSTED' } })
  expect((await ann.ask<NoteShare>(`/shares/${link.id}`)).body).toMatchObject({
    viewCount: 2,
    effectiveStatus: 'exhausted',
  })
  // Sets the count back without changing the maximum, so the third tab fits in again.
  await change(link, { resetViews: true })
  expect((await read('third')).status).toBe(200)
})

it('asks for the password, and limits attempts', async () => {
  // Three characters are too few for a password, while the four of "rain" are accepted below.
  expect(await ann.ask('/shares', { method: 'POST', body: { noteId: note.id, password: 'abc' } })).toMatchObject({
    status: 400,
  })
  const link = await share({ password: 'rain' })
  const content = `/shared/${link.shareToken}/content`
  expect(await tab()(content)).toMatchObject({ status: 403, body: { code: 'SHARE_PASSWORD_REQUIRED' } })
  const key = await unlock(link, 'rain')
  expect((await tab('first', key)(content)).status).toBe(200)
  const other = await share({ password: 'sun shine' })
  // A key belongs to one link: the same tab can't open another link with it.
  expect((await tab('first', key)(`/shared/${other.shareToken}/content`)).status).toBe(403)
  const guess = () => tab()(`/shared/${link.shareToken}/verify`, 'POST', { password: 'wrong' })
  expect((await guess()).status).toBe(403)
  // Together with the guess before, these are eleven wrong ones. They run at the same time, so the
  // test leaves open which of them are rejected with 429.
  const answers = await Promise.all(Array.from({ length: 10 }, guess))
  expect(answers.map(({ status }) => status)).toContain(429)
})

/**
 * Each row has a name for the test title, the step that ends access, and the status that the page
 * answers with afterwards. The expiry date is the current time, which has passed when the next
 * request arrives.
 */
const endings: [string, (link: NoteShare) => Promise<unknown>, status: number][] = [
  ['switching off', (link) => change(link, { isActive: 0 }), 403],
  ['expiry', (link) => change(link, { permission: 'view', expiresAt: new Date().toISOString() }), 410],
  ['a new password', (link) => change(link, { permission: 'view', password: 'other' }), 403],
  ['rotation', (link) => change(link, { rotateToken: true }), 404],
  ['deletion', (link) => ann.ask(`/shares/${link.id}`, { method: 'DELETE' }), 404],
]

it.each(endings)('%s invalidates the open page and its file addresses', async (_, end, status) => {
  const form = new FormData()
  form.append('noteId', note.id)
  form.append('file', new File(['picture'], 'barrel.png', { type: 'image/png' }))
  const file = (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
  const content = `![](${file.url})`
  // The picture has to be part of the note's own text, so that the link hands out an address for
  // it.
  await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { content, version: 1 } })
  const link = await share({ password: 'rain' })
  const guest = tab('first', await unlock(link, 'rain'))
  expect((await guest(`/shared/${link.shareToken}/content`)).status).toBe(200)
  // Returns signed file addresses by attachment id.
  const signed = await guest<{ urls: Record<string, string> }>(`/attachments/share-access?token=${link.shareToken}`)
  // Fetches without session header or key, as an image element would, so the address alone has to
  // grant access.
  const picture = () => server.visitor().fetch(signed.body.urls[file.id] ?? '')
  // Shows that the address worked before, so that the 410 below must come from the ending.
  expect(await (await picture()).text()).toBe('picture')
  await end(link)
  expect((await guest(`/shared/${link.shareToken}/content`)).status).toBe(status)
  expect((await guest(`/shared/${link.shareToken}/poll`)).status).toBe(status)
  // The file answers 410 in all rows, even where the page answers 403 or 404.
  expect((await picture()).status).toBe(410)
  // They stay invalid when the link is enabled again.
  await change(link, { isActive: 1 })
  // Undoes switching off and expiry, but must not revive addresses signed earlier. After a
  // deletion there is no link left to change, which is why these answers are not checked.
  await change(link, { permission: 'view', expiresAt: null })
  expect((await picture()).status).toBe(410)
})

it("saves a guest's text, and explains a rejected one", async () => {
  const link = await share({ permission: 'edit' })
  const guest = tab()
  const content = `/shared/${link.shareToken}/content`
  const { version } = (await guest<SharedNoteContent>(content)).body
  // Sends the version read at the start unless `fields` has another one, so a second successful
  // save needs a newer version.
  const save = (fields: object) =>
    guest<SharedNoteSaveResult & { code: string; currentVersion: number }>(content, 'PUT', {
      title: 'Barrel',
      content: 'Three.',
      contentText: 'Three.',
      contentFormat: 'markdown',
      version,
      guestName: 'Jo',
      ...fields,
    })
  expect((await save({ guestName: ' ' })).body.code).toBe('GUEST_NAME_REQUIRED')
  // The version is right here. The conflict comes from the format, which differs from that of the
  // stored note.
  expect((await save({ contentFormat: 'tiptap-json' })).body.code).toBe('VERSION_CONFLICT')
  // Must listen before the save, or the event could be sent before anyone waits for it.
  const listener = await ann.listen()
  expect((await save({})).body).toMatchObject({ version: 2, contentFormat: 'markdown' })
  expect(await listener.next('note:updated')).toMatchObject({ noteId: note.id, version: 2 })
  // Still sends version 1 while the note is at 2. The answer names the current version, so that
  // the client can tell how far it is behind.
  expect(await save({ content: 'Four.' })).toMatchObject({
    status: 409,
    body: { code: 'VERSION_CONFLICT', currentVersion: 2 },
  })
  const { versions } = (await ann.ask<NoteVersionPage>(`/shares/note/${note.id}/versions`)).body
  expect(versions[0]).toMatchObject({ changeType: 'guest_edit', changeSummary: 'Jo' })
  await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { isLocked: 1 } })
  // Sends the current version, so that the lock is the reason for the refusal and not an outdated
  // version.
  expect((await save({ content: 'Four.', version: 2 })).body.code).toBe('NOTE_LOCKED')
})

it('stores repeated guest text once, and limits its size', async () => {
  const link = await share({ permission: 'edit' })
  const guest = tab()
  const at = `/shared/${link.shareToken}/content`
  await guest(at)
  let text = note.content
  let version = 1
  const save = async (added: string, guestName: string) => {
    const content = text + added
    const answer = await guest<SharedNoteSaveResult>(at, 'PUT', { content, contentText: content, version, guestName })
    // Moves on only after an accepted save, so a refused text is not part of the next one.
    if (answer.status === 200) [text, version] = [content, answer.body.version]
    return answer.status
  }
  for (const name of ['Jo', 'Kim', 'Jo', 'Lee']) expect(await save(` ${name} was here.`, name)).toBe(200)
  const { versions } = (await ann.ask<NoteVersionPage>(`/shares/note/${note.id}/versions`)).body
  // Four saves in a row share one entry that names each guest once, although Jo saved twice. The
  // entry without a summary comes after it.
  expect(versions.map(({ changeSummary }) => changeSummary)).toEqual(['Jo, Kim, Lee', null])
  // The limit goes by bytes, not by characters. An emoji takes 4 bytes in UTF-8, so 600,000 of
  // them make 2.4 MB and are refused, while 2,000,000 letters make 2 MB and pass. In JavaScript,
  // the refused string is the shorter one, with a length of 1,200,000.
  expect([await save('😀'.repeat(600_000), 'Jo'), await save('x'.repeat(2_000_000), 'Jo')]).toEqual([413, 200])
})

it("does not grant access to files that are only mentioned in a guest's text", async () => {
  const form = new FormData()
  // Attaches the file to a different note, which is not shared.
  form.append('noteId', (await create('Secret')).id)
  form.append('file', new File(['secret'], 'secret.txt'))
  const file = (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
  const link = await share({ permission: 'edit' })
  const guest = tab()
  await guest(`/shared/${link.shareToken}/content`)
  const text = { content: `![](${file.url})`, contentText: '', version: 1, guestName: 'Jo' }
  // Saving the text is allowed. The mention just must not lead to an address for the file, as the
  // next check shows.
  expect((await guest(`/shared/${link.shareToken}/content`, 'PUT', text)).status).toBe(200)
  expect((await guest(`/attachments/share-access?token=${link.shareToken}`)).body).toEqual({ urls: {} })
})

it('lets signed-in users edit until they sign out, if the link requires it', async () => {
  const link = await share({ permission: 'edit_auth' })
  const content = `/shared/${link.shareToken}/content`
  await tab()(content)
  // The version can stay 1, because just one of these saves is accepted. The last call is outdated
  // by then, but still gets `LOGIN_REQUIRED`, so the sign-in is checked before the version.
  const save = (cookie: string, site = 'same-origin') => {
    const text = { content: `By ${cookie.length} ${site}`, version: 1, guestName: 'Jo' }
    return tab()(content, 'PUT', text, { Cookie: cookie, 'Sec-Fetch-Site': site })
  }
  // A separate session for ben's account, so that signing out below is not done with the `ben`
  // client that later tests use.
  const carl = await server.signIn('ben', 'secret-password')
  const set = (await carl.ask<User>('/me')).headers.get('set-cookie') ?? ''
  // The cookie is limited to the paths of shared notes, hidden from scripts, and not sent along
  // with requests from other sites.
  expect(set).toMatch(/Path=\/api\/shared; HttpOnly; SameSite=Strict/)
  // Keeps the name and value, without the attributes that follow the first semicolon.
  const [cookie = ''] = set.split(';')
  expect((await save('')).body.code).toBe('LOGIN_REQUIRED')
  // Even with a valid cookie, a request from another origin of the same site counts as signed out.
  expect((await save(cookie, 'same-site')).body.code).toBe('LOGIN_REQUIRED')
  // The value of the cookie must not work as a session for the rest of the API.
  expect((await server.visitor(cookie.split('=')[1]).ask('/notes')).status).toBe(401)
  expect((await save(cookie)).status).toBe(200)
  await carl.ask('/auth/logout', { method: 'POST' })
  expect((await save(cookie)).body.code).toBe('LOGIN_REQUIRED')
})

it('accepts comments with a name, and shows them to the owner', async () => {
  const link = await share({ permission: 'comment' })
  const guest = tab()
  await guest(`/shared/${link.shareToken}/content`)
  const say = (body: object) =>
    guest<NoteComment & { code: string }>(`/shared/${link.shareToken}/comments`, 'POST', body)
  expect((await say({ content: 'Too small' })).body.code).toBe('GUEST_NAME_REQUIRED')
  expect((await say({ content: 'Too small', guestName: 'Jo' })).body).toMatchObject({ username: 'Jo', userId: null })
  const comments = (await ann.ask<NoteComment[]>(`/shares/note/${note.id}/comments`)).body
  expect(comments).toMatchObject([{ content: 'Too small', guestName: 'Jo', isGuest: 1 }])
  // Comments leave the version of the note alone, so they cause no conflict for someone who is
  // editing.
  expect((await ann.ask<Note>(`/notes/${note.id}`)).body.version).toBe(1)
  await ann.ask(`/shares/note/${note.id}/comments`, { method: 'POST', body: { content: 'Two, then' } })
  const shown = (await guest<NoteComment[]>(`/shared/${link.shareToken}/comments`)).body
  // Guests see the owner's name, but no user id, not even for comments by signed-in users.
  expect(shown.map(({ username, userId }) => [username, userId])).toEqual([
    ['Jo', null],
    ['ann', null],
  ])
})

it('keeps the first text of a guest comment when another one arrives with the same id', async () => {
  const link = await share({ permission: 'comment' })
  const guest = tab()
  await guest(`/shared/${link.shareToken}/content`)
  // The client chooses the id, so sending a comment again after a lost answer can't store it
  // twice.
  const id = randomUUID()
  const path = `/shared/${link.shareToken}/comments`
  const say = (content: string) => guest<NoteComment>(path, 'POST', { id, content, guestName: 'Jo' })
  expect((await say('First')).body.content).toBe('First')
  // The second request succeeds too, but answers with the comment that is already stored.
  expect((await say('Second')).body.content).toBe('First')
  expect((await guest<NoteComment[]>(path)).body.map(({ content }) => content)).toEqual(['First'])
})

it('accepts ten comments a minute from a guest, and creates no version for each save in a row', async () => {
  const link = await share({ permission: 'comment' })
  const guest = tab()
  await guest(`/shared/${link.shareToken}/content`)
  // The name is a parameter because the limit depends on it: below, Flo may still comment from the
  // tab in which Jo is blocked.
  const say = (guestName: string) =>
    guest(`/shared/${link.shareToken}/comments`, 'POST', { content: 'Again', guestName })
  const count = async () => (await ann.ask<NoteVersionPage>(`/shares/note/${note.id}/versions`)).body.total
  for (let times = 0; times < 10; times += 1) expect((await say('Jo')).status).toBe(200)
  // The version contains the text from before the guest's changes.
  expect(await count()).toBe(2)
  expect(await say('Jo')).toMatchObject({ status: 429, body: { code: 'TOO_MANY_COMMENTS' } })
  expect((await say('Flo')).status).toBe(200)
  await ann.ask(`/shares/note/${note.id}/comments`, { method: 'POST', body: { content: 'Yes' } })
  await say('Flo')
  // Two more versions for three more comments: one by Flo, one by ann and another by Flo.
  expect(await count()).toBe(4)
})

it('limits a link to the current rights of its creator, and lists it for those who manage it', async () => {
  const benId = (await ben.ask<User>('/me')).body.id
  // Writes the grant directly. A repeated call updates the existing row, so each call replaces the
  // right that ben had before.
  const grant = (right: string, mayReshare: 0 | 1) =>
    db
      .prepare(
        `INSERT INTO node_grants (node, userId, kind, right, mayReshare, createdAt) VALUES (?, ?, 'member', ?, ?, '')
         ON CONFLICT DO UPDATE SET right = excluded.right, mayReshare = excluded.mayReshare`,
      )
      .run(`note:${note.id}`, benId, right, mayReshare)
  const annsLink = await share()
  grant('write', 0)
  // Being allowed to write is not enough for creating a link. That takes `mayReshare` as well.
  expect((await ben.ask('/shares', { method: 'POST', body: { noteId: note.id } })).status).toBe(403)
  // Links of others are reported as missing, even to a user who may edit the note.
  expect((await ben.ask(`/shares/${annsLink.id}`)).status).toBe(404)
  grant('write', 1)
  const link = await share({ permission: 'edit' }, ben)
  const ids = async (visitor: TestClient) =>
    (await visitor.ask<NoteShare[]>(`/shares/note/${note.id}`)).body.map(({ id }) => id).sort()
  // Ben sees his own link, while ann as the owner of the note sees both. The ids are sorted,
  // because their order doesn't matter here.
  expect(await ids(ben)).toEqual([link.id])
  expect(await ids(ann)).toEqual([annsLink.id, link.id].sort())
  const permission = async () => (await tab()<SharedNoteContent>(`/shared/${link.shareToken}/content`)).body.permission
  expect(await permission()).toBe('edit')
  grant('read', 1)
  // The link was created for editing, but its creator may only read now. The lower of the two
  // rights applies.
  expect(await permission()).toBe('view')
  grant('read', 0)
  // Without the right to share, the link stops working completely, although ben can still read the
  // note.
  expect((await tab()(`/shared/${link.shareToken}/content`)).status).toBe(404)
})

it('a link doesn’t open after its creator may no longer share the note, until another user enables or renews it', async () => {
  const colleague = await server.register(`colleague${turn}`)
  const { id } = (await colleague.ask<User>('/me')).body
  // Always grants writing, so that the right to share is the only thing that changes in this test.
  const setGrant = (mayReshare: 0 | 1) =>
    db
      .prepare(
        `INSERT OR REPLACE INTO node_grants (node, userId, kind, right, mayReshare, createdAt)
         VALUES (?, ?, 'member', 'write', ?, '')`,
      )
      .run(`note:${note.id}`, id, mayReshare)
  setGrant(1)
  // One link is enabled again later, and the other gets a new token. The first has a password and
  // a maximum, to show that enabling keeps them.
  const enabled = await share({ permission: 'edit', password: 'rain', maxViews: 5 }, colleague)
  const renewed = await share({}, colleague)
  // Takes the token from the link that is passed in, so after a rotation it needs the new answer
  // and not the old object.
  const read = async (link: NoteShare, name: string) =>
    tab(name, link.hasPassword ? await unlock(link, 'rain') : '')(`/shared/${link.shareToken}/content`)
  expect((await read(enabled, 'first')).status).toBe(200)
  // Their links stay their own while they may share the note.
  await change(enabled, { isActive: 0 })
  await change(enabled, { isActive: 1 })
  expect((await colleague.ask(`/shares/${enabled.id}`)).status).toBe(200)

  // The ids are limited to this test's note, but the counts include ann's links from earlier
  // tests. That is why the test compares them with the counts from before.
  const list = async (status = '') => {
    const query = `/shares?management=1&status=${status}&pageSize=100`
    const { items, stats = {} as ShareStats } = (await ann.ask<ShareManagementPage>(query)).body
    return { stats, ids: items.flatMap((row) => (row.noteId === note.id ? row.id : [])).sort() }
  }
  const sharedIds = async () => (await ann.ask<string[]>('/shares/status/batch')).body
  const { stats: before } = await list()
  expect(await sharedIds()).toContain(note.id)
  // Changes just the grant. The rows of both links stay as they are.
  setGrant(0)
  // The link's own status remains active. That its creator lost the right is reported separately,
  // by name.
  const revoked = { effectiveStatus: 'active', revokedCreator: `colleague${turn}` }
  expect((await ann.ask(`/shares/${enabled.id}`)).body).toMatchObject(revoked)
  // Both links move from active to revoked: 5 and 0 would become 3 and 2. The other counts must
  // stay the same.
  expect((await list()).stats).toEqual({ ...before, active: before.active - 2, revoked: (before.revoked ?? 0) + 2 })
  // The filter for active links leaves them out, although their `effectiveStatus` still says
  // active.
  expect([(await list('active')).ids, (await list('revoked')).ids]).toEqual([[], [enabled.id, renewed.id].sort()])
  expect(await sharedIds()).not.toContain(note.id)
  // The creator can't bring the link back. This takes someone who may share the note, such as ann
  // below.
  expect((await colleague.ask(`/shares/${enabled.id}`, { method: 'PUT', body: { isActive: 1 } })).status).toBe(404)
  expect((await read(renewed, 'second')).status).toBe(404)

  const open = [await change(enabled, { isActive: 1 }), await change(renewed, { rotateToken: true })]
  for (const { body } of open) expect(body).not.toHaveProperty('revokedCreator')
  // Enabling keeps the token, the password, the maximum and the one view from before, so addresses
  // that were already sent out work again.
  expect(open[0]!.body).toMatchObject({ shareToken: enabled.shareToken, viewCount: 1, maxViews: 5, hasPassword: true })
  const answers = await Promise.all(open.map(({ body }) => read(body, 'second')))
  // Each link keeps its own permission after ann has taken it over.
  expect(answers.map(({ status, body }) => [status, (body as object as SharedNoteContent).permission])).toEqual([
    [200, 'edit'],
    [200, 'view'],
  ])
})

it('lists all links with their state, including those of deleted notes', async () => {
  // A new user has no other links, so the totals below can be exact.
  const visitor = await server.register(`lister${turn}`)
  const own = async (title: string) =>
    (await visitor.ask<Note>('/notes', { method: 'POST', body: { title, content: '' } })).body.id
  const [apples, pears] = [await own('Apples'), await own('Pears')]
  await share({ password: 'rain' }, visitor, apples)
  const gone = await share({}, visitor, pears)
  await visitor.ask(`/shares/${gone.id}`, { method: 'PUT', body: { isActive: 0 } })
  // Deletes the note but not its link, which has to stay in the list.
  await visitor.ask(`/notes/${pears}`, { method: 'DELETE' })
  const list = async (query = '') => (await visitor.ask<ShareManagementPage>(`/shares?management=1${query}`)).body
  // The page holds one link, while the total and the counts cover both. In ascending order, the
  // link without a note must not come before "Apples".
  expect(await list('&pageSize=1&sort=noteTitle&order=asc')).toMatchObject({
    items: [{ noteTitle: 'Apples', hasPassword: true, effectiveStatus: 'active' }],
    total: 2,
    stats: { total: 2, active: 1, disabled: 1, expired: 0, exhausted: 0 },
  })
  expect((await list('&status=disabled')).items).toMatchObject([{ noteTitle: '', noteMissing: true }])
  // Filters are combined: the text finds "Apples", but that link has a password.
  expect((await list('&q=appl&hasPassword=0')).total).toBe(0)
  // Lists notes with a working link, so the note whose link is disabled is missing.
  expect((await visitor.ask('/shares/status/batch')).body).toEqual([apples])
})

it('closes links to notes in locked folders, and opens them again after the password is removed', async () => {
  const make = async (name: string) =>
    (await ann.ask<{ id: string }>('/notebooks', { method: 'POST', body: { name } })).body.id
  // Diary gets the password, Letters is moved in and out of it, and Plain has no protection.
  const [diary, letters, plain] = [await make('Diary'), await make('Letters'), await make('Plain')]
  const letter = await create('Dear Ben', { notebookId: letters })
  const form = new FormData()
  form.append('noteId', letter.id)
  form.append('file', new File(['picture'], 'rose.png', { type: 'image/png' }))
  const file = (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
  await ann.ask(`/notes/${letter.id}`, { method: 'PUT', body: { content: `![](${file.url})`, version: 1 } })
  const link = await share({ permission: 'edit' }, ann, letter.id)
  // A link to a note outside these folders, to show that the password doesn't affect it.
  const beside = await share()
  const invitation = (
    await ann.ask<{ token: string }>(`/notebooks/${letters}/share-link`, { method: 'POST', body: { role: 'viewer' } })
  ).body.token
  const publication = { accessMode: 'link', permission: 'read' }
  const page = (
    await ann.ask<{ token: string }>(`/notebooks/${letters}/publication`, { method: 'PUT', body: publication })
  ).body.token
  const guest = tab()
  await guest(`/shared/${link.shareToken}/content`)
  const signed = await guest<{ urls: Record<string, string> }>(`/attachments/share-access?token=${link.shareToken}`)
  // Tries five ways in: the text, polling, the signed file address, the invitation to the
  // notebook, and its public page. The arrays `open` and `closed` list the expected statuses in
  // the same order.
  const doors = async () => [
    (await guest(`/shared/${link.shareToken}/content`)).status,
    (await guest(`/shared/${link.shareToken}/poll`)).status,
    (await server.visitor().fetch(signed.body.urls[file.id] ?? '')).status,
    (await ben.ask(`/notebooks/share/${invitation}`)).status,
    (await guest(`/shared/notebook-public/${page}/tree`)).status,
  ]
  const move = (parent: string) =>
    ann.ask(`/knowledge-tree/nodes/notebook:${letters}/move`, {
      method: 'PUT',
      body: { parentId: `notebook:${parent}` },
    })
  const [open, closed] = [
    [200, 200, 200, 200, 200],
    [403, 403, 410, 403, 403],
  ]
  const node = `/knowledge-tree/nodes/notebook:${diary}`
  await move(diary)
  // Moving alone changes nothing, because Diary has no password yet.
  expect(await doors()).toEqual(open)
  await ann.ask(`${node}/password`, { method: 'PUT', body: { newPassword: 'tulip' } })
  // Letters has no password of its own. The one on the folder above it closes all five ways.
  expect(await doors()).toEqual(closed)
  // An invitation that was received earlier can't be used for joining either.
  expect((await ben.ask(`/notebooks/share/${invitation}/join`, { method: 'POST' })).status).toBe(403)
  expect((await guest(`/shared/${beside.shareToken}/content`)).status).toBe(200)

  // The link is found among the active ones at each stage, so a password above its note doesn't
  // change its status.
  const listed = async (more = {}) =>
    (await ann.ask<ShareManagementPage>('/shares?management=1&status=active', more)).body.items.find(
      ({ id }) => id === link.id,
    )
  // This applies to ann too, who owns the note and set the password, until she sends the unlock
  // token.
  expect(await listed()).toMatchObject({ noteTitle: '', notebookName: '', shareToken: '', isBehindPassword: true })
  const { unlockToken } = (
    await ann.ask<{ unlockToken: string }>(`${node}/unlock`, { method: 'POST', body: { password: 'tulip' } })
  ).body
  // Unlocking shows the details to ann in this request. The link remains marked, because the
  // folder still has its password.
  expect(await listed({ headers: { 'X-Folder-Unlock-Tokens': unlockToken } })).toMatchObject({
    noteTitle: 'Barrel',
    shareToken: link.shareToken,
    isBehindPassword: true,
  })

  await move(plain)
  // Uses the file address signed at the beginning. Unlike after switching a link off, old
  // addresses work again here.
  expect(await doors()).toEqual(open)
  await move(diary)
  expect(await doors()).toEqual(closed)
  await ann.ask(`${node}/password`, { method: 'DELETE', body: { currentPassword: 'tulip' } })
  expect(await doors()).toEqual(open)
  expect(await listed()).toMatchObject({ isBehindPassword: false })
})

it('shows targets of links and embedded blocks in locked folders only after unlocking them', async () => {
  const { id } = (await ann.ask<{ id: string }>('/notebooks', { method: 'POST', body: { name: 'Safe' } })).body
  // Created before the folder has a password, so no unlock token is needed for it.
  const letter = await create('Dear Ben ^blk_aaaaaa', { notebookId: id })
  const node = `/knowledge-tree/nodes/notebook:${id}`
  await ann.ask(`${node}/password`, { method: 'PUT', body: { newPassword: 'tulip' } })
  const { unlockToken } = (
    await ann.ask<{ unlockToken: string }>(`${node}/unlock`, { method: 'POST', body: { password: 'tulip' } })
  ).body
  // Must be encoded, because the # would otherwise begin the fragment and cut off the block id.
  const link = encodeURIComponent(`note:${letter.id}#blk:blk_aaaaaa`)
  for (const path of [`/blocks/resolve?link=${link}`, `/blocks/${letter.id}/blk_aaaaaa`, `/blocks/note/${letter.id}`]) {
    // Even the owner gets a 404 without the token. Passing `path` to `expect` names the failing
    // address in the message.
    expect((await ann.ask(path)).status, path).toBe(404)
    expect((await ann.ask(path, { headers: { 'X-Folder-Unlock-Tokens': unlockToken } })).status, path).toBe(200)
  }
})

it('rejects a public address that clients would ignore', async () => {
  const admin = await server.signIn()
  const set = (site_public_web_origin: string) =>
    admin.ask<Record<string, string>>('/settings', { method: 'PUT', body: { site_public_web_origin } })
  // The examples have a query, a username, a scheme other than HTTP, and no scheme at all.
  for (const bad of ['https://a.example/?x=1', 'https://me@a.example', 'ftp://a.example', 'notes'])
    expect((await set(bad)).status, bad).toBe(400)
  // A path after the host is allowed, unlike the query above.
  expect((await set('https://a.example/notes/')).body.site_public_web_origin_source).toBe('settings')
  expect((await set('')).body.site_public_web_origin_source).toBe('current')
})
