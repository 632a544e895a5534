/*
 * Copies and moves notes from Ann's own folder to a team workspace through the API and checks the
 * results, often as Ben, who is a viewer there. A transfer has two steps: a preview reports
 * blockers, warnings and the versions of the notes, and the actual request sends these versions
 * back. The accounts, the workspace and both folders are created once, and nothing is cleaned up
 * between tests. Each test therefore needs titles of its own, since `inTeam` finds notes by title.
 */
import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Attachment, Note, Notebook, NoteListItem, Tag } from '@/api/records'
import type { NoteTransferPreview, NoteTransferRequest, NoteTransferResult } from '@/api/routes/noteTransfers'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient
let ben: TestClient
let teamId: string
let folder: Notebook
let own: Notebook

const make = async <T>(path: string, body: object, visitor = ann) =>
  (await visitor.ask<T>(path, { method: 'POST', body })).body

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
  ben = await server.register('ben')
  teamId = (await make<{ id: string }>('/workspaces', { name: 'Team' })).id
  const { code } = await make<{ code: string }>(`/workspaces/${teamId}/invites`, { role: 'viewer' })
  await make('/workspaces/join', { code }, ben)
  folder = await make<Notebook>('/notebooks', { name: 'Plans', workspaceId: teamId })
  own = await make<Notebook>('/notebooks', { name: 'Mine' })
})
afterAll(() => server.close())

/**
 * Returns the note as it is after saving, so that its `version` fits the next `save`.
 */
async function write(title: string, text = ''): Promise<Note> {
  const note = await make<Note>('/notes', { notebookId: own.id, title, contentFormat: 'markdown' })
  return text ? save(note, text) : note
}

async function save(note: Note, text: string): Promise<Note> {
  const body = { content: text, contentText: text, version: note.version }
  return (await ann.ask<Note>(`/notes/${note.id}`, { method: 'PUT', body })).body
}

async function upload(noteId: string): Promise<Attachment> {
  const form = new FormData()
  form.append('noteId', noteId)
  form.append('file', new File(['waves'], 'photo.txt'))
  return (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
}

const requestFor = (notes: Note[], changes: Partial<NoteTransferRequest> = {}): NoteTransferRequest => ({
  sourceNoteIds: notes.map(({ id }) => id),
  targetWorkspaceId: teamId,
  targetNotebookId: folder.id,
  mode: 'copy',
  includeAttachments: true,
  includeTags: true,
  ...changes,
})

/**
 * Sends the transfer even if the preview reports blockers, so tests can also check how the server
 * answers a request that can't be executed.
 */
async function transfer(request: NoteTransferRequest) {
  const check = await make<NoteTransferPreview>('/note-transfers/preview', request)
  const body = { ...request, expectedVersions: check.sourceVersions }
  return { check, answer: await ann.ask<NoteTransferResult>('/note-transfers', { method: 'POST', body }) }
}

/**
 * Reads as Ben, so a found note also shows that a viewer of the team can open it. Gives undefined
 * if no note has the title.
 */
const inTeam = async (title: string) => {
  const { body } = await ben.ask<NoteListItem[]>(`/notes?workspaceId=${teamId}`)
  const found = body.find((note) => note.title === title)
  return found && (await ben.ask<Note>(`/notes/${found.id}`)).body
}

it('moves notes with their files, tags and the links between them', async () => {
  const second = await write('Second')
  const draft = await write('First')
  const photo = await upload(draft.id)
  // The first link leads to a note that moves along, the second holds the id of a folder. In the
  // copy, the first has to point to the new `Second`, while the other stays as it was.
  const first = await save(draft, `![](${photo.url}) [[note:${second.id}]] [[note:${folder.id}]]`)
  const tag = await make<Tag>('/tags', { name: 'sea' })
  await make(`/tags/note/${first.id}/tag/${tag.id}`, {})

  const { check, answer } = await transfer(requestFor([first, second], { mode: 'move' }))
  expect(check).toMatchObject({ canExecute: true, noteCount: 2, tagCount: 1, attachmentCount: 1, attachmentBytes: 5 })
  expect(check.warnings).toHaveLength(1)
  expect(answer.body).toMatchObject({
    mode: 'move',
    copiedNoteCount: 2,
    copiedAttachmentCount: 1,
    movedSourceNoteCount: 2,
  })

  const copy = await inTeam('First')
  const other = await inTeam('Second')
  expect(copy).toMatchObject({ notebookId: folder.id, createdAt: first.createdAt, tags: [{ name: 'sea' }] })
  expect(copy?.content).toContain(`[[note:${other?.id}]] [[note:${folder.id}]]`)
  // Takes the file's path from the copied text. A path other than the old one shows that the team
  // got its own attachment.
  const file = /\/api\/attachments\/[\w-]+/.exec(copy?.content ?? '')?.[0] ?? ''
  expect(file).not.toBe(photo.url)
  expect(await (await ben.fetch(file)).text()).toBe('waves')
  expect((await ann.ask<Note>(`/notes/${first.id}`)).body.isTrashed).toBe(1)
})

it('refuses changes to a note that was moved to another space, until it is restored from the trash', async () => {
  const note = await save(await write('Leaving'), 'early')
  await transfer(requestFor([note], { mode: 'move' }))
  // Each call sends the version of the first save, even the last one after restoring. The
  // different answers thus come from the state of the note and the content sent, not from a
  // changed version.
  const put = async (body: object) =>
    (await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { version: note.version, ...body } })).status
  const exchanged = () => ann.ask(`/notes/${note.id}/yjs/exchange`, { method: 'POST', body: { updateBase64: 'AAA=' } })
  expect(await put({ content: 'early and late', contentText: 'early and late' })).toBe(403)
  expect(await exchanged()).toMatchObject({ status: 409, body: { reason: 'forbidden' } })
  // Repeating a save that succeeded before is fine.
  expect(await put({ content: 'early', contentText: 'early' })).toBe(200)
  expect((await ann.ask<Note>(`/notes/${note.id}`)).body.content).toBe('early')
  expect(await put({ isTrashed: 0 })).toBe(200)
  expect(await put({ content: 'early and late', contentText: 'early and late' })).toBe(200)
})

it('warns about links to moved notes from notes that stay behind', async () => {
  const target = await write('Linked to')
  const linking = await save(await write('Linking'), `[[note:${target.id}]]`)
  // If `target` moves alone, `linking` stays behind and its one link is counted. If both move, or
  // `target` is only copied, no link loses its note.
  const warned = async (notes: Note[], mode: 'move' | 'copy') =>
    (await make<NoteTransferPreview>('/note-transfers/preview', requestFor(notes, { mode }))).warnings.join()
  expect(await warned([target], 'move')).toContain('moved ones: 1')
  expect(await warned([target, linking], 'move')).toBe('')
  expect(await warned([target], 'copy')).toBe('')
})

it('gives no access to files that are not transferred', async () => {
  const draft = await write('Lonely')
  const photo = await upload(draft.id)
  // The copy must lose the link to the photo, and Ben must not reach the original through its old
  // address either.
  await transfer(requestFor([await save(draft, `![](${photo.url})`)], { includeAttachments: false }))
  const copy = await inTeam('Lonely')
  expect(copy?.content).not.toContain(photo.id)
  expect((await ben.fetch(photo.url)).status).toBe(404)
})

it('changes nothing if a note was edited since the preview, or may not be moved', async () => {
  const note = await write('Changing', 'old')
  const request = requestFor([note], { mode: 'move' })
  const { sourceVersions } = await make<NoteTransferPreview>('/note-transfers/preview', request)
  // The upload and the save follow the preview, which makes `sourceVersions` outdated. Files are
  // counted after the upload, so a higher number later would come from copies that the refused
  // transfer left behind.
  const photo = await upload(note.id)
  await save(note, `new ![](${photo.url})`)
  const files = () => readdirSync(join(server.dataFolder, 'files'), { recursive: true }).length
  const before = files()
  const late = await ann.ask('/note-transfers', {
    method: 'POST',
    body: { ...request, expectedVersions: sourceVersions },
  })
  expect(late).toMatchObject({ status: 409, body: { code: 'SOURCE_VERSION_CONFLICT' } })
  expect(files()).toBe(before)
  expect(await inTeam('Changing')).toBeUndefined()

  await ann.ask(`/notes/${note.id}`, { method: 'PUT', body: { isLocked: 1 } })
  // `transfer` asks for a new preview, so the versions are current again and the lock is the only
  // blocker.
  const { check } = await transfer(request)
  expect(check).toMatchObject({ canExecute: false, blockers: [{ code: 'SOURCE_LOCKED' }] })
  // Ben may only view the team and can't see Ann's own note, so both reasons are reported, in this
  // order.
  const byReader = await make<NoteTransferPreview>('/note-transfers/preview', requestFor([note]), ben)
  expect(byReader.blockers.map(({ code }) => code)).toEqual(['TARGET_FORBIDDEN', 'SOURCE_NOT_FOUND'])
})

it('moves hundreds of notes in their order, or none of them', async () => {
  const titles = Array.from({ length: 230 }, (_, index) => `Many ${index}`)
  const list = titles.map((title) => ({ title, content: title, contentFormat: 'markdown' }))
  const { notes } = await make<{ notes: Note[] }>('/export/import', { notebookId: own.id, notes: list })
  const many = async (workspaceId = '') =>
    (await ann.ask<NoteListItem[]>(`/notes?workspaceId=${workspaceId}`)).body
      .map(({ title }) => title)
      .filter((title) => title.startsWith('Many'))
  const request = requestFor(notes, { mode: 'move' })
  const { sourceVersions } = await make<NoteTransferPreview>('/note-transfers/preview', request)
  const body = { ...request, expectedVersions: sourceVersions }
  // Not awaited, so that the polling and the edit below can run during the transfer.
  const sent = ann.ask('/note-transfers', { method: 'POST', body })
  // Edits a note during the transfer, if the machine is fast enough. Then nothing is moved.
  const last = notes.at(-1) as Note
  const change = { title: 'Many more', version: last.version }
  // Asks again until copies are visible in the team, which is the case at the latest when the
  // transfer has succeeded.
  while ((await many(teamId)).length === 0);
  const { status: changed } = await ann.ask(`/notes/${last.id}`, { method: 'PUT', body: change })
  const { status } = await sent
  // With 409 the edit won: it is kept, the team has none of the notes and all 230 are still in
  // Ann's space. `Many more` also starts with `Many`, so the edited note is counted. The second
  // attempt succeeds because it uses a new preview.
  if (status === 409) {
    expect([changed, await many(teamId), (await many()).length]).toEqual([200, [], 230])
    expect((await transfer(request)).answer.body.movedSourceNoteCount).toBe(230)
  }
  // The last title is left out, since it can be `Many 229` or `Many more`, depending on which
  // request won.
  expect((await many(teamId)).slice(0, 229)).toEqual(titles.slice(0, 229))
})

it('reports a reason only once for thousands of notes', async () => {
  // Random ids, so no note has them. Listing each one in an answer would take at least 20,000 × 36
  // = 720,000 characters, far above the limit of 2000 checked below.
  const unknown = Array.from({ length: 20_000 }, () => ({ id: randomUUID() }) as Note)
  const { check, answer } = await transfer(requestFor(unknown))
  expect(check).toMatchObject({ canExecute: false, blockers: [{ code: 'SOURCE_NOT_FOUND' }] })
  expect(answer.status).toBe(409)
  expect(JSON.stringify([check, answer.body]).length).toBeLessThan(2000)
})
