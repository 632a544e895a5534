/*
 * Tests the endpoints for notes, folders, the tree, search and tags against a complete app with
 * its own temporary data folder. Requests are injected into the app, so no port is opened. The app
 * and the login token are created once and shared, and so is the database: what one test stores is
 * still there for the next. Tests therefore compare ids they created themselves or search for
 * words that no other test uses. Most requests go through send, which insists on status 200, or
 * through refused, which hands back the error for comparison.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { FastifyInstance } from 'fastify'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Note, Notebook, NoteListItem, SearchHit } from '@/api/records'
import { computeMarkdownBlockPatch } from '@/content/markdownBlocks'
import { maxNoteText } from '@/content/noteLimits'
import { buildApp } from '../app'
import { openDatabase } from '../data/db'
import { localDay } from '../requests/clientTime'

const dataFolder = mkdtempSync(join(tmpdir(), 'sorna-notes-'))
let app: FastifyInstance
/**
 * Empty until the login has answered. The helper answer() leaves out the authorization header as
 * long as it is, which lets the login itself use send.
 */
let token = ''

beforeAll(async () => {
  app = await buildApp({ dataFolder, adminPassword: 'a good password', clientFolder: dataFolder })
  token = (await send<{ token: string }>('POST', '/auth/login', { username: 'admin', password: 'a good password' }))
    .token
})

afterAll(async () => {
  // The app is closed before its data folder is deleted.
  await app.close()
  rmSync(dataFolder, { recursive: true, force: true })
})

interface Failure {
  status: number
  code: string
  currentVersion?: number
}

type Request = [method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE', path: string, body?: object]

/**
 * Without a body the payload stays undefined, so GET and DELETE requests send none.
 */
async function answer(...[method, path, body]: Request) {
  const response = await app.inject({
    method,
    url: `/api${path}`,
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    payload: body && JSON.stringify(body),
  })
  return { status: response.statusCode, body: response.json() as unknown }
}

async function send<T>(...request: Request): Promise<T> {
  const { status, body } = await answer(...request)
  // Status and body are compared together so that a failing test prints the error of the server
  // and not just a wrong number.
  expect({ status, body }).toMatchObject({ status: 200 })
  return body as T
}

async function refused(...request: Request): Promise<Failure> {
  const { status, body } = await answer(...request)
  // The status comes last so that the HTTP status wins over a field of the same name in the body.
  return { ...(body as Failure), status }
}

/**
 * Without a parentId the folder is created at the top level.
 */
const folder = (name: string, parentId: string | null = null) =>
  send<Notebook>('POST', '/notebooks', { name, parentId })

const note = (fields: object) => send<Note>('POST', '/notes', fields)
const read = (id: string) => send<Note>('GET', `/notes/${id}`)
/**
 * Looks in the flat node list of the personal space. The result is undefined for a node that isn't
 * in the tree, which the tests use to prove that a note has left it. Ids have a prefix here, such
 * as "note:" or "notebook:", unlike those of the notes and folders themselves.
 */
const treeNode = async (id: string) =>
  (
    await send<{ nodes: { id: string; parentId: string | null }[] }>('GET', '/knowledge-tree/?workspaceId=personal')
  ).nodes.find((node) => node.id === id)

describe('saving a note', () => {
  it('increases the version for text but not for flags, and accepts a repeated request', async () => {
    const { id: notebookId } = await folder('Saves')
    // The client may choose the id of a new note. Using it a second time is a conflict, not an
    // update.
    const id = crypto.randomUUID()
    const created = await note({ id, notebookId, title: 'One', content: '{"type":"doc"}', contentText: '' })
    expect(created).toMatchObject({ id, version: 1, notebookId, contentFormat: 'tiptap-json', tags: [] })
    expect(await refused('POST', '/notes', { id, notebookId })).toMatchObject({ status: 409, code: 'NOTE_ID_CONFLICT' })

    const text = { title: 'Two', content: '{"a": 1}', contentText: 'two', version: 1 }
    expect(await send<Note>('PUT', `/notes/${id}`, text)).toMatchObject({ version: 2, content: '{"a": 1}' })
    // The same request again still names version 1 although the note is at 2. It is accepted
    // because the stored text already equals the sent one, and the version stays at 2.
    expect(await send<Note>('PUT', `/notes/${id}`, text)).toMatchObject({ version: 2 })
    expect(await send<Note>('PUT', `/notes/${id}`, { isPinned: 1, isLocked: 1 })).toMatchObject({
      version: 2,
      isPinned: 1,
    })
    // Same outdated version, but a different title: this would overwrite version 2, so it is
    // refused and the current version is reported.
    const stale = await refused('PUT', `/notes/${id}`, { title: 'Three', version: 1 })
    expect(stale).toMatchObject({ status: 409, code: 'VERSION_CONFLICT', currentVersion: 2 })
    expect((await read(id)).title).toBe('Two')
  })

  it('rejects offline text for a locked note, but accepts text of an editor that was still open', async () => {
    const { id, version } = await note({ title: 'Kept', content: 'as it is' })
    // The version from the creation stays usable through the first steps, since locking and
    // unchanged text don't increase it.
    const save = (fields: object) => ['PUT', `/notes/${id}`, { version, content: 'typed before', ...fields }] as const
    await send('PUT', `/notes/${id}`, { isLocked: 1 })
    expect(await refused(...save({ unlessLocked: true }))).toMatchObject({ status: 409, code: 'NOTE_LOCKED' })
    // Text equal to the stored one passes despite the lock, because there is nothing to change.
    expect(await send(...save({ unlessLocked: true, content: 'as it is' }))).toMatchObject({ version })
    // Unlocking in the same request lifts the refusal. This is the first save that changes the
    // text, so the version goes up by one.
    expect(await send(...save({ unlessLocked: true, isLocked: 0 }))).toMatchObject({ content: 'typed before' })
    await send('PUT', `/notes/${id}`, { isLocked: 1 })
    // Without unlessLocked the text is stored even though the note is locked, and the lock
    // remains. The version is one higher because of the save above.
    expect(await send(...save({ version: version + 1, content: 'the last word' }))).toMatchObject({ isLocked: 1 })
  })

  it('stores the text of a note with an extremely long title', async () => {
    const { id } = await note({ title: 'Short' })
    // The title is cut to 1000 characters instead of failing the whole save. On the second round
    // the cut title has to count as unchanged: version 1 is outdated by then, and comparing the
    // full 5000 characters would end in a conflict.
    const change = { title: '长'.repeat(5000), content: 'kept', contentText: 'kept', version: 1 }
    // Sent again, it is the same title.
    for (let time = 0; time < 2; time += 1) {
      const { title, content, version } = await send<Note>('PUT', `/notes/${id}`, change)
      expect([title.length, content, version]).toEqual([1000, 'kept', 2])
    }
  })

  it('rejects texts above the maximum length', async () => {
    const { id } = await note({ title: 'Short' })
    // Only the content is one character too long. The plain text is short, so it can't be what
    // triggers the refusal.
    const text = { contentFormat: 'markdown', content: 'a'.repeat(maxNoteText + 1), contentText: 'a', version: 1 }
    const tooLong = { status: 413, code: 'NOTE_TOO_LONG' }
    expect(await refused('POST', '/notes', text)).toMatchObject(tooLong)
    expect(await refused('PUT', `/notes/${id}`, text)).toMatchObject(tooLong)
  })

  it('finds a note that was sent without its plain text', async () => {
    const { id: notebookId } = await folder('From elsewhere')
    const document = {
      type: 'doc',
      content: [{ type: 'paragraph', content: [{ type: 'text', text: 'quince jelly' }] }],
    }
    // Markdown, HTML and editor JSON, each without a format or plain text. The snippets below
    // contain neither asterisks, tags nor JSON, so the searchable text must have been derived from
    // the content.
    for (const content of ['# A *quince* tart', '<p>quince cheese</p>', JSON.stringify(document)]) {
      await note({ notebookId, title: 'Recipe', content })
    }
    const found = await send<SearchHit[]>('GET', '/search?q=quince')
    expect(found.map(({ snippet }) => snippet).sort()).toEqual(['A quince tart', 'quince cheese', 'quince jelly'])
  })

  it('stores nothing of a partly rejected request', async () => {
    const { id: notebookId } = await folder('Whole or nothing')
    const { id } = await note({ notebookId, title: 'Before' })
    const missing = crypto.randomUUID()
    // The title alone would be valid. The unknown folder fails the request, and the title must not
    // be stored either.
    expect((await refused('PUT', `/notes/${id}`, { title: 'After', version: 1, notebookId: missing })).status).toBe(404)
    expect(await read(id)).toMatchObject({ title: 'Before', version: 1 })
  })

  it('applies a block patch once, however often it arrives', async () => {
    const { id: notebookId } = await folder('Blocks')
    const before = 'First ^blk_aaaaaa\n\nSecond ^blk_bbbbbb'
    const after = 'First ^blk_aaaaaa\n\nSecond, longer ^blk_bbbbbb'
    const { id } = await note({ notebookId, contentFormat: 'markdown', content: before, contentText: 'First\nSecond' })
    // The operations are computed once, from version 1, and sent unchanged in all three requests.
    // Only the operationId differs in the last one.
    const operations = computeMarkdownBlockPatch(before, after)?.operations
    const patch = { expectedNoteVersion: 1, operationId: 'block-patch-1', operations }
    const first = await send<Note>('POST', `/blocks/${id}/patch`, patch)
    expect(first).toMatchObject({ version: 2, content: after })
    // The block markers belong to the content and must not show up in the plain text.
    expect(first.contentText).not.toContain('blk_')
    // The operationId identifies the repetition, so the first answer comes back although
    // expectedNoteVersion is outdated by now. Under a new id the same patch is a version conflict.
    expect(await send('POST', `/blocks/${id}/patch`, patch)).toEqual(first)
    const next = await refused('POST', `/blocks/${id}/patch`, { ...patch, operationId: 'block-patch-2' })
    expect(next).toMatchObject({ status: 409, code: 'VERSION_CONFLICT', currentVersion: 2 })
  })

  it('applies all operations of a rich-text patch, or none', async () => {
    const { id: notebookId } = await folder('Rich blocks')
    // The one-letter name completes the block id: "a" gives blk_aaaaaa and "b" gives blk_aaaaab.
    const paragraph = (name: string, text: string) => ({
      type: 'paragraph',
      attrs: { textAlign: null, indent: 0, lineHeight: null, blockId: `blk_aaaaa${name}` },
      content: [{ type: 'text', text }],
    })
    const document = (text: string) =>
      JSON.stringify({ type: 'doc', content: [paragraph('a', 'One'), paragraph('b', text)] })
    const { id } = await note({ notebookId, content: document('Two'), contentText: 'One\nTwo' })
    const change = { type: 'update', blockId: 'blk_aaaaab', text: 'Two, longer' }
    // Each operation is sent after a valid update, so a server that applied operations one by one
    // would leave "Two, longer" behind. The type "constructor" is included because every plain
    // object inherits a property of that name, so a simple lookup by type would find something.
    const refusals: [code: string, operation: object][] = [
      ['BLOCK_NOT_FOUND', { type: 'delete', blockId: 'blk_missing' }],
      ['BLOCK_ID_CONFLICT', { ...change, type: 'create', blockType: 'paragraph' }],
      ['INVALID_BLOCK_NODE', { type: 'replace', blockId: 'blk_aaaaaa', node: { type: 'script' } }],
      ['INVALID_PATCH', { type: 'explode', blockId: 'blk_aaaaaa' }],
      ['INVALID_PATCH', { type: 'constructor', blockId: 'blk_aaaaaa' }],
    ]
    const patch = (operationId: string, ...operations: object[]) =>
      ['POST', `/blocks/${id}/patch`, { expectedNoteVersion: 1, operationId, operations }] as const
    for (const [code, operation] of refusals) {
      expect(await refused(...patch(code, change, operation))).toMatchObject({ status: 400, code })
    }
    // Five refusals later the note is still at version 1, which is also why the valid patch below
    // may expect that version.
    expect(await read(id)).toMatchObject({ version: 1, content: document('Two') })
    const patched = await send(...patch('right', change))
    expect(patched).toMatchObject({ version: 2, content: document('Two, longer'), contentText: 'One\nTwo, longer' })
  })
})

describe('the tree', () => {
  it('moves notes with their folder, rejects cycles, and never leaves a node below a trashed one', async () => {
    const outer = await folder('Outer')
    const inner = await folder('Inner', outer.id)
    const parent = await note({ notebookId: inner.id, title: 'Parent' })
    // The child is placed below a note, not directly in a folder. It still reports the folder of
    // its parent as its notebookId.
    const child = await send<{ id: string; resourceId: string }>('POST', '/knowledge-tree/nodes?workspaceId=personal', {
      parentId: `note:${parent.id}`,
      nodeType: 'markdown',
      title: 'Child',
    })
    expect(await read(child.resourceId)).toMatchObject({ notebookId: inner.id, contentFormat: 'markdown' })
    // The child lies below the outer folder by way of the inner folder and the parent note, so
    // this move would put the folder inside itself.
    const circle = await refused('PUT', `/knowledge-tree/nodes/notebook:${outer.id}/move`, { parentId: child.id })
    expect(circle).toMatchObject({ status: 400, code: 'INVALID_MOVE' })

    // Only the parent is moved. The child has to follow, which shows in its own notebookId.
    await send('PUT', `/notes/${parent.id}`, { notebookId: outer.id })
    expect(await treeNode(`note:${parent.id}`)).toMatchObject({ parentId: `notebook:${outer.id}` })
    expect(await read(child.resourceId)).toMatchObject({ notebookId: outer.id })

    // The trashed note leaves the tree, and its child moves up to the folder that contained it
    // instead of disappearing with it.
    await send('PUT', `/notes/${parent.id}`, { isTrashed: 1 })
    expect(await treeNode(`note:${parent.id}`)).toBeUndefined()
    expect(await treeNode(child.id)).toMatchObject({ parentId: `notebook:${outer.id}` })
  })

  it('restores a folder together with a restored note, without the other notes', async () => {
    const outer = await folder('Gone')
    const inner = await folder('Gone too', outer.id)
    const wanted = await note({ notebookId: inner.id, title: 'Wanted' })
    const other = await note({ notebookId: inner.id, title: 'Other' })
    // Deleting the outer folder also trashes the notes of the inner one. Both lists are sorted
    // because the order of the ids doesn't matter.
    const removed = await send<{ trashedNoteIds: string[] }>('DELETE', `/notebooks/${outer.id}`)
    expect(removed.trashedNoteIds.sort()).toEqual([wanted.id, other.id].sort())

    // The note lies two folders deep, and both must come back for it to have a place. The other
    // note of the same folder stays in the trash.
    await send('PUT', `/notes/${wanted.id}`, { isTrashed: 0 })
    const alive = (await send<Notebook[]>('GET', '/notebooks')).map(({ id }) => id)
    expect(alive).toEqual(expect.arrayContaining([outer.id, inner.id]))
    expect(await treeNode(`note:${wanted.id}`)).toMatchObject({ parentId: `notebook:${inner.id}` })
    expect((await read(other.id)).isTrashed).toBe(1)
  })

  it('lists notes outside of folders with the id of their space, and ignores the folder that older clients send', async () => {
    const first = await folder('First')
    // The negative order is there to make this the first folder, the one that the rule for older
    // clients further down is about.
    await send('PUT', `/notebooks/${first.id}`, { sortOrder: -2 })
    const free = await note({ title: 'Free' })
    // A note outside of folders still has a notebookId, namely the id of its space. It can be used
    // to filter the list and to create notes at the top level, but it is not among the folders.
    const place = free.notebookId
    const folders = await send<Notebook[]>('GET', '/notebooks')
    expect(folders.map(({ id }) => id)).not.toContain(place)
    expect(folders.find(({ id }) => id === first.id)?.noteCount).toBe(0)
    const listed = (notebookId: string) => send<NoteListItem[]>('GET', `/notes?notebookId=${notebookId}`)
    expect(await listed(first.id)).toEqual([])
    expect((await listed(place)).map(({ id }) => id)).toContain(free.id)
    const copy = await note({ notebookId: place, title: 'Copy' })
    expect(await treeNode(`note:${copy.id}`)).toMatchObject({ parentId: null })

    // Reads the version before each change, since the previous one may have increased it. The
    // result is null at the top level and undefined if the note isn't in the tree at all.
    const parentAfter = async (change: object) => {
      const { version } = await read(free.id)
      await send('PUT', `/notes/${free.id}`, { version, ...change })
      return (await treeNode(`note:${free.id}`))?.parentId
    }
    // Older clients assigned such notes to the first folder.
    expect(await parentAfter({ title: 'Free still', notebookId: first.id })).toBeNull()
    // The flag isMoved marks the folder as intended, so the note moves even though a title is sent
    // along.
    expect(await parentAfter({ title: 'Moved', notebookId: first.id, isMoved: 1 })).toBe(`notebook:${first.id}`)
    expect(await parentAfter({ notebookId: place })).toBeNull()
    // A notebookId without any text is taken as a move, also without the flag.
    expect(await parentAfter({ notebookId: first.id })).toBe(`notebook:${first.id}`)
  })

  it('empties the trash except for locked notes and folders', async () => {
    const { id: notebookId } = await folder('Trash')
    const locked = await note({ notebookId, isTrashed: 1, isLocked: 1 })
    const loose = await note({ notebookId, isTrashed: 1 })
    const { id: closed } = await folder('Closed')
    const hidden = await note({ notebookId: closed, isTrashed: 1 })
    const countTrashed = async () => (await send<{ count: number }>('GET', '/notes/trash/summary')).count
    // Counted while the folder is still open. Giving it a password then hides its trashed note, so
    // the count drops by exactly one.
    const before = await countTrashed()
    await send('PUT', `/knowledge-tree/nodes/notebook:${closed}/password`, { newPassword: 'four-words' })
    expect(await countTrashed()).toBe(before - 1)
    const emptied = await send<{ noteIds: string[]; skipped: number }>('DELETE', '/notes/trash/empty')
    expect(emptied.noteIds).toContain(loose.id)
    expect(emptied.noteIds).not.toContain(locked.id)
    expect(emptied.noteIds).not.toContain(hidden.id)
    // The two are the locked note and the one in the folder with the password.
    expect(emptied.skipped).toBe(2)
    expect((await refused('GET', `/notes/${loose.id}`)).status).toBe(404)
  })

  it('deletes a large folder including notes added meanwhile, and applies a new order completely or not at all', async () => {
    const { id: notebookId } = await folder('Large')
    const notes = Array.from({ length: 250 }, (_, index) => ({ title: `Large ${index}`, content: '' }))
    const { notes: stored } = await send<{ notes: Note[] }>('POST', '/export/import', { notebookId, notes })
    const orders = async () => (await send<Note[]>('GET', `/notes?notebookId=${notebookId}`)).map(({ id }) => id)
    const before = await orders()
    // The orders run from 0 down to -249, so the note stored last comes first and the list is
    // reversed.
    const items = stored.map(({ id }, index) => ({ id, sortOrder: -index }))
    const missing = { id: randomUUID(), sortOrder: 1 }
    // All 250 items are valid except the added one with an unknown id. It fails the batch, and the
    // order must be the same as before.
    expect((await refused('PUT', '/notes/reorder/batch', { items: [...items, missing] })).status).toBe(404)
    expect(await orders()).toEqual(before)
    await send('PUT', '/notes/reorder/batch', { items })
    expect(await orders()).toEqual(before.toReversed())

    // Deliberately not awaited, so the next request arrives while the folder is being deleted. The
    // new note may be refused, which gives undefined, or stored. If it is stored, it must end up
    // in the trash like the others.
    const deletion = send('DELETE', `/notebooks/${notebookId}`)
    const late = await note({ notebookId }).catch(() => undefined)
    await deletion
    if (late) expect((await read(late.id)).isTrashed).toBe(1)
    expect((await send<Note[]>('GET', '/notes')).filter(({ title }) => title.startsWith('Large'))).toEqual([])
  })

  it('opens a locked folder only with its password', async () => {
    const { id } = await folder('Secret')
    // The node id contains a colon and is encoded to serve as one segment of the path.
    const path = `/knowledge-tree/nodes/${encodeURIComponent(`notebook:${id}`)}`
    await send('PUT', `${path}/password`, { newPassword: 'sesame' })
    expect((await refused('POST', `${path}/unlock`, { password: 'guess' })).status).toBe(403)
    // The client missed the first answer, and another device doesn't know the password yet.
    await send('PUT', `${path}/password`, { newPassword: 'sesame' })
    // Setting the same password again succeeds, but a different one is refused. Otherwise a second
    // device could replace a password without knowing it.
    expect(await refused('PUT', `${path}/password`, { newPassword: 'poppy' })).toMatchObject({
      status: 409,
      code: 'FOLDER_PASSWORD_SET',
    })
    const { unlockToken } = await send<{ unlockToken: string }>('POST', `${path}/unlock`, { password: 'sesame' })
    // The middle part of the token is JSON in base64url, readable without a key. toEqual allows no
    // further fields, so nothing else, such as the password, may get into it.
    const payload = JSON.parse(Buffer.from(unlockToken.split('.')[1] ?? '', 'base64url').toString())
    expect(payload).toEqual({
      userId: expect.any(String),
      lock: expect.any(String),
      exp: expect.any(Number),
      folderId: `notebook:${id}`,
    })
    expect((await refused('DELETE', `${path}/password`, { currentPassword: 'guess' })).status).toBe(403)
  })
})

it('rejects requests to a disabled module, and keeps its data', async () => {
  // A second connection to the database of the running app. The space, its member and the disabled
  // modules are written directly as rows.
  const db = openDatabase(dataFolder)
  const [workspaceId, userId] = ['team', (await send<{ id: string }>('GET', '/me')).id]
  db.prepare("INSERT INTO workspaces (id, name, createdAt) VALUES (?, 'Team', '')").run(workspaceId)
  db.prepare("INSERT INTO workspace_members VALUES (?, ?, 'owner', '')").run(workspaceId, userId)
  const { id } = await note({ workspaceId, title: 'Ours', isFavorite: 1 })
  const list = `/notes?workspaceId=${workspaceId}`
  const off = { status: 403, code: 'FEATURE_DISABLED' }

  const disable = db.prepare('INSERT INTO disabled_features VALUES (?, ?)')
  // Without favorites, filtering by them is refused, but the normal list still works and keeps the
  // flag.
  disable.run(workspaceId, 'favorites')
  expect(await refused('GET', `${list}&isFavorite=1`)).toMatchObject(off)
  expect(await send<NoteListItem[]>('GET', list)).toMatchObject([{ id, isFavorite: 1 }])
  // With notes disabled, the list, a single note, search and saving are all refused.
  disable.run(workspaceId, 'notes')
  for (const path of [list, `/notes/${id}`, `/search?q=ours&workspaceId=${workspaceId}`]) {
    expect(await refused('GET', path)).toMatchObject(off)
  }
  expect(await refused('PUT', `/notes/${id}`, { title: 'New', version: 1 })).toMatchObject(off)
  // Once the module is enabled again the note is back with its old title, so the refused save has
  // changed nothing.
  db.exec('DELETE FROM disabled_features')
  expect(await read(id)).toMatchObject({ title: 'Ours' })
  db.close()
})

describe('search', () => {
  it('finds the code of Markdown notes, which previews leave out', async () => {
    const { id: notebookId } = await folder('Code')
    // The word rsync occurs only in the code block and not in the contentText sent below, so a
    // search of the plain text alone would miss it.
    const content = 'Start\n\n```sh\nrsync --archive\n```'
    const { id } = await note({ notebookId, content, contentText: 'Start', contentFormat: 'markdown' })
    const [hit] = await send<SearchHit[]>('GET', '/search?q=rsync')
    expect(hit).toMatchObject({ id, matchCount: 1, snippetHtml: 'Start <mark>rsync</mark> --archive' })
  })

  // Query, title and the expected title with the match marked; undefined means that the note must
  // not be found. Characters have to be adjacent and in order, so 程会 doesn't match 周会议程. Symbols
  // count, so "C#" doesn't match "Vitamin C". Case, accents and the shape of apostrophes are
  // ignored, but the title is marked as written: "cafe" marks "Café". HTML in titles is escaped
  // both inside and outside the mark.
  const cases: [string, string, string | undefined][] = [
    ['会议', '周会议程', '周<mark>会议</mark>程'],
    ['meet', 'The meeting', 'The <mark>meet</mark>ing'],
    ['<b>x', 'Tags <b>x</b> & more', 'Tags <mark>&lt;b&gt;x</mark>&lt;/b&gt; &amp; more'],
    ['"quoted', 'He said "quoted"', 'He said <mark>&quot;quoted</mark>&quot;'],
    ['程会', '周会议程 二', undefined],
    ['C#', 'Learn C# today', 'Learn <mark>C#</mark> today'],
    ['C#', 'Vitamin C', undefined],
    ['C++', 'C++ is no C#', '<mark>C++</mark> is no C#'],
    ['.net', 'The .NET network', 'The <mark>.NET</mark> network'],
    ['🎉', 'Party 🎉', 'Party <mark>🎉</mark>'],
    ['🎉 party', 'Party at last', undefined],
    ['❤', 'With ❤️', 'With <mark>❤️</mark>'],
    ['cafe', 'Café au lait', '<mark>Café</mark> au lait'],
    ["don't", 'I don’t know', 'I <mark>don’t</mark> know'],
  ]

  it.each(cases)('finds %s in "%s"', async (query, title, titleHtml) => {
    const { id: notebookId } = await folder('Search')
    const { id } = await note({ notebookId, title })
    // The query must be encoded, because "#" would otherwise end the URL and "+" could be read as
    // a space.
    const hits = await send<SearchHit[]>('GET', `/search?q=${encodeURIComponent(query)}`)
    // Notes of earlier cases are still in the database and may match as well, for example those
    // for "C#", so the hit is picked by its id.
    expect(hits.find((hit) => hit.id === id)?.titleHtml).toBe(titleHtml)
  })

  it('does not split emoji', async () => {
    await note({ title: 'Party', contentText: `x${'😀'.repeat(30)} needle` })
    // An emoji takes two UTF-16 units, so cutting at a fixed number of units could leave half of
    // one. Of the 30 emoji 19 remain whole, and the ellipsis stands for the rest.
    expect((await send<SearchHit[]>('GET', '/search?q=needle'))[0]?.snippet).toBe(`…${'😀'.repeat(19)} needle`)
  })
})

describe('tags', () => {
  it('filter the list to notes that have all of them', async () => {
    const { id: notebookId } = await folder('Tagged')
    const [red, blue] = await Promise.all(
      ['red', 'blue'].map((name) => send<{ id: string }>('POST', '/tags', { name })),
    )
    const both = await note({ notebookId, title: 'both' })
    const one = await note({ notebookId, title: 'one' })
    // The second note gets the red tag twice. The repetition must neither fail nor count as a
    // second tag, or the note would pass a filter that asks for two.
    for (const [noteId, tagId] of [
      [both.id, red?.id],
      [both.id, blue?.id],
      [one.id, red?.id],
      [one.id, red?.id],
    ]) {
      await send('POST', `/tags/note/${noteId}/tag/${tagId}`)
    }
    const rows = await send<NoteListItem[]>('GET', `/notes?tagIds=${red?.id},${blue?.id}&tagMode=and`)
    expect(rows.map(({ title }) => title)).toEqual(['both'])
    // The tags come back ordered by name, although red was assigned first.
    expect((await read(both.id)).tags?.map(({ name }) => name)).toEqual(['blue', 'red'])
  })
})

it('lists the notes of a day in the time zone of the device', async () => {
  const { id } = await note({ title: 'This morning' })
  const isListed = async (day: string, zone: string) => {
    // Calls the app directly because answer() can't set the header for the time zone.
    const url = `/api/notes?dateFrom=${day}&dateTo=${day}`
    const headers = { authorization: `Bearer ${token}`, 'x-time-zone': zone }
    return (await app.inject({ url, headers })).json<NoteListItem[]>().some((row) => row.id === id)
  }
  // Never on the same day.
  const [east, west] = ['Pacific/Kiritimati', 'Pacific/Pago_Pago']
  // The two zones are 25 hours apart, so their dates always differ. The new note belongs to the
  // current day of each zone, but the eastern date is still in the future for the western device.
  const today = localDay(east)
  expect([await isListed(today, east), await isListed(today, west), await isListed(localDay(west), west)]).toEqual([
    true,
    false,
    true,
  ])
  // A date that can't be read is an error and isn't silently ignored.
  expect(await refused('GET', '/notes?dateFrom=yesterday')).toMatchObject({ status: 400 })
})

it('lists new notes first in all folders, and stores the open pages', async () => {
  const [notebook] = await send<Notebook[]>('GET', '/notebooks')
  const folder = await send<{ resourceId: string }>('POST', '/knowledge-tree/nodes', { title: 'B', nodeType: 'folder' })
  for (const title of ['one', 'two']) await send('POST', '/notes', { notebookId: notebook?.id, title })
  // The tree answers with a prefixed id, so the folder is passed as resourceId, the plain id that
  // notes refer to.
  const { id } = await send<Note>('POST', '/notes', { notebookId: folder.resourceId, title: 'three' })
  // Pinned notes, such as the one from the first test, are left out. Among the others the newest
  // must come first, although it lies in a different folder than the two created before it.
  expect((await send<NoteListItem[]>('GET', '/notes')).filter((note) => !note.isPinned)[0]?.id).toBe(id)

  // A note can be expanded like a folder. The state is sent as a boolean and comes back as the
  // number 1.
  await send('PATCH', `/knowledge-tree/nodes/note:${id}`, { isExpanded: true })
  const { nodes } = await send<{ nodes: { id: string; isExpanded: number }[] }>('GET', '/knowledge-tree/')
  expect(nodes.find((node) => node.id === `note:${id}`)?.isExpanded).toBe(1)
})
