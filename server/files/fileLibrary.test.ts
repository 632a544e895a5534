/*
 * These tests send HTTP requests to a test server and check who can list, open, change and clean
 * up uploaded files. Two registered users, one note and a database handle are shared by the whole
 * run; the handle sets up what the requests don't, such as old dates, grants and MIME types. The
 * order of the tests matters: the first counts files exactly and so needs an empty library, and
 * the grant that Ben gets on the shared note still holds in the test after it.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Attachment, Note, Notebook } from '@/api/records'
import type { OrphanCleanup } from '@/api/routes/admin'
import type { FileDetails, FileListPage, FileStats, LibraryFile } from '@/api/routes/files'
import { openDatabase } from '../data/db'
import { fetchExternal } from '../network/fetchExternal'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { Database } from '../types'

let server: TestServer
let db: Database
let ann: TestClient
let ben: TestClient
let note: Note

/**
 * Each upload() sends these same bytes, so the files differ by name and id and not by content.
 */
const pixel = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

beforeAll(async () => {
  server = await startTestServer()
  // Needs the running server, as the database lies in its data folder.
  db = openDatabase(server.dataFolder)
  ann = await server.register('ann')
  ben = await server.register('ben')
  // Relies on a new user having at least one notebook, which takes the shared note.
  const notebook = (await ann.ask<Notebook[]>('/notebooks')).body[0]!
  note = (await ann.ask<Note>('/notes', { method: 'POST', body: { notebookId: notebook.id, title: 'Garden' } })).body
})
afterAll(async () => {
  db.close()
  await server.close()
})

/**
 * Returns the status unchecked, so that a test can also expect a refusal; `file` is meaningful
 * only after a success. Note that fetch() takes the path with /api, while ask() takes it without.
 */
async function upload(by: TestClient, path: string, name: string, fields: Record<string, string> = {}) {
  const form = new FormData()
  for (const [field, value] of Object.entries(fields)) form.append(field, value)
  form.append('file', new File([pixel], name, { type: 'image/png' }))
  const answer = await by.fetch(`/api${path}`, { method: 'POST', body: form })
  return { status: answer.status, file: (await answer.json()) as LibraryFile & Attachment }
}

/**
 * Replaces the whole content of the shared note, so references written by an earlier call are gone
 * afterwards. The note is read first because the update has to send its current version.
 */
async function write(content: string): Promise<void> {
  const { version } = (await ann.ask<Note>(`/notes/${note.id}`)).body
  const body = { content, contentText: 'x', contentFormat: 'markdown', version }
  expect((await ann.ask(`/notes/${note.id}`, { method: 'PUT', body })).status).toBe(200)
}

const list = async (by: TestClient, query = '') => (await by.ask<FileListPage>(`/files?${query}`)).body
/**
 * Clears `freeSince` too, because orphanCondition() counts from the later of the two times: a
 * recent `freeSince` would cancel the older creation date.
 */
const age = (id: string, days: number) =>
  db
    .prepare(`UPDATE attachments SET createdAt = datetime('now', ?), freeSince = NULL WHERE id = ?`)
    .run(`-${days} days`, id)

it('lists a pasted picture with its note, and only cleans up unused files after their grace period', async () => {
  // One file for each case: pasted.png gets into the text of the note, waiting.png is uploaded to
  // the note but not mentioned in it, and direct.png goes to the library without a note.
  const { file: pasted } = await upload(ann, '/attachments', 'pasted.png', { noteId: note.id })
  const { file: waiting } = await upload(ann, '/attachments', 'waiting.png', { noteId: note.id })
  const { file: direct } = await upload(ann, '/files/upload', 'direct.png')
  await write(`![](/api/attachments/${pasted.id})`)

  // Sorting by name gives pasted.png the fixed index 1, which the next checks use.
  const found = await list(ann, 'sort=name_asc')
  expect(found.items.map(({ filename }) => filename)).toEqual(['direct.png', 'pasted.png', 'waiting.png'])
  expect(found.items[1]?.primaryNote).toMatchObject({ id: note.id, title: 'Garden' })
  expect(found.items[1]?.hash).toMatch(/^[0-9a-f]{64}$/)
  // The note counts for pasted.png through its text and for waiting.png through the upload;
  // direct.png has no link to it.
  expect((await list(ann, `noteId=${note.id}`)).total).toBe(2)
  expect((await list(ben)).total).toBe(0)
  expect((await ben.ask(`/files/${pasted.id}`)).status).toBe(404)

  const clean = async (query: string) =>
    (await ann.ask<OrphanCleanup>(`/data-file/cleanup-orphans?${query}`, { method: 'POST' })).body.totalRemovedItems
  // Three days are 72 hours. That is past the default of 24, but waiting.png has not been named by
  // a text and so has 30 × 24 = 720 hours.
  for (const { id } of [pasted, waiting, direct]) age(id, 3)
  expect(await clean('dryRun=1')).toBe(0)
  // 31 days are 744 hours, so the grace period of waiting.png is over and just a text that holds
  // its id can still keep it.
  age(waiting.id, 31)
  // The id counts wherever it stands in a text, here in the title of a template's item and behind
  // the address of another route.
  const items = [{ title: `![](/api/task-attachments/${waiting.id})` }]
  const template = await ann.ask<{ id: string }>('/task-templates', { method: 'POST', body: { name: 'Week', items } })
  expect(await clean('dryRun=1')).toBe(0)
  await ann.ask(`/task-templates/${template.body.id}`, { method: 'DELETE' })
  expect(await clean('dryRun=1')).toBe(1)
  // The dry runs deleted nothing, so there are still three files. The two counts of 1 mean
  // different files: `myUploads.unreferenced` is direct.png, which no note shows, and the last one
  // is waiting.png, which can be cleaned up.
  expect((await ann.ask<FileStats>('/files/stats')).body).toMatchObject({
    total: 3,
    images: { count: 3 },
    myUploads: { total: 1, referenced: 0, unreferenced: 1 },
    unreferenced: { count: 1 },
  })
  expect((await list(ann, 'filter=unreferenced')).items.map(({ id }) => id)).toEqual([waiting.id])
  expect(await clean('')).toBe(1)
  expect((await list(ann)).total).toBe(2)
  expect((await ann.fetch(`/api/attachments/${waiting.id}`)).status).toBe(404)
  expect((await ann.ask<FileDetails>(`/files/${pasted.id}`)).body.references).toMatchObject([
    { id: note.id, isPrimary: true, isTrashed: 0 },
  ])
})

it('lists the tasks and moments that show a file, and reports that there are uses hidden from the user', async () => {
  const { file } = await upload(ann, '/files/upload', 'roof.png')
  const { id } = file
  // Gives the number of notes, then the tasks and moments as "kind text", then whether there are
  // more uses than these.
  const usesFor = async (by: TestClient) => {
    const { references, otherUses, hasHiddenUses } = (await by.ask<FileDetails>(`/files/${id}`)).body
    return [references?.length, otherUses?.map(({ kind, text }) => `${kind} ${text}`), hasHiddenUses]
  }
  expect(await usesFor(ann)).toEqual([0, [], false])
  const description = `![](/api/attachments/${id})`
  await ann.ask('/tasks', { method: 'POST', body: { title: 'Mend the roof', description } })
  const media = [{ id, type: 'image' }]
  await ann.ask('/diary', { method: 'POST', body: { contentText: 'Rain', mood: '', media, images: [id] } })
  expect(await usesFor(ann)).toEqual([0, ['task Mend the roof', 'moment Rain'], false])

  // A use that Ann can't see: the note is Ben's own, and the row in `file_uses` links it to her
  // file without any text.
  const benNote = (await ben.ask<Note>('/notes', { method: 'POST', body: { title: 'Copied' } })).body
  db.prepare('INSERT INTO file_uses (attachmentId, noteId) VALUES (?, ?)').run(id, benNote.id)
  // One note and two other uses make 3, but Ann sees 0 + 2, so something is hidden from her.
  expect(await usesFor(ann)).toEqual([0, ['task Mend the roof', 'moment Rain'], true])
  // Ben sees his note but neither the task nor the moment: 3 uses against 1 + 0.
  expect(await usesFor(ben)).toEqual([1, [], true])
})

it('creates no thumbnails of pictures that need too much memory', async () => {
  const { default: sharp } = await import('sharp')
  // Both pictures have 6500 × 6500 pixels of 3 bytes, about 127 MB unpacked, and differ only in
  // interlacing. A plain PNG can be decoded row by row, while an interlaced one has to be held in
  // memory as a whole.
  const shownAs = async (isProgressive: boolean) => {
    const picture = sharp({ create: { width: 6500, height: 6500, channels: 3, background: 'teal' } })
    const form = new FormData()
    const bytes = await picture.png({ progressive: isProgressive, compressionLevel: 1 }).toBuffer()
    form.append('file', new File([new Uint8Array(bytes)], 'map.png', { type: 'image/png' }))
    const answer = await ann.fetch('/api/files/upload', { method: 'POST', body: form })
    const file = (await answer.json()) as Attachment
    return (await ann.fetch(`/api/attachments/${file.id}?size=480`)).headers.get('content-type')
  }
  // WebP is the thumbnail. PNG means that none was made and the picture came in its own format.
  expect([await shownAs(false), await shownAs(true)]).toEqual(['image/webp', 'image/png'])
})

it('creates thumbnails, and direct links that work until the file is deleted', async () => {
  const { file } = await upload(ann, '/files/upload', 'shared.png')
  const { directUrl = '', thumbnailUrl = '' } = (await ann.ask<FileDetails>(`/files/${file.id}`)).body
  const stranger = server.visitor()
  // Without fake timers this moves only Date, here by 30 days, to show that the link doesn't
  // expire within that time.
  vi.setSystemTime(Date.now() + 30 * 86_400_000)
  expect((await stranger.fetch(directUrl)).status).toBe(200)
  vi.useRealTimers()
  // The link is bound to the user named in it, so putting in another id makes it invalid.
  expect((await stranger.fetch(directUrl.replace(/user=[^&]+/, `user=${randomUUID()}`))).status).toBe(404)
  expect((await ann.fetch(thumbnailUrl)).headers.get('content-type')).toBe('image/webp')

  // Spaces around the name are removed. The Chinese character matters for the download below,
  // since a header can't carry it unencoded.
  const renamed = await ann.ask(`/files/${file.id}`, { method: 'PATCH', body: { filename: ' 图 1.png ' } })
  expect(renamed.body).toEqual({ filename: '图 1.png', unchanged: false })
  const download = await stranger.fetch(`${directUrl}&download=1`)
  expect(download.headers.get('content-disposition')).toContain('attachment; filename=')
  expect(download.headers.get('cache-control')).toBe('no-store')

  // An unknown id is reported in `failed` and doesn't keep the other file from being deleted.
  const answer = await ann.ask('/files/batch-delete', { method: 'POST', body: { ids: [file.id, randomUUID()] } })
  expect(answer.body).toMatchObject({ deleted: 1, failed: [{ reason: 'This no longer exists.' }] })
  expect((await stranger.fetch(directUrl)).status).toBe(404)
})

it('lets viewers of a workspace see its files, but not change them', async () => {
  const workspaceId = (await ann.ask<{ id: string }>('/workspaces', { method: 'POST', body: { name: 'Team' } })).body.id
  const benId = (await ben.ask<{ id: string }>('/me')).body.id
  // Makes Ben a viewer directly in the table, without an invitation.
  db.prepare("INSERT INTO workspace_members VALUES (?, ?, 'viewer', '')").run(workspaceId, benId)
  const inSpace = `workspaceId=${workspaceId}`
  const { file } = await upload(ann, `/files/upload?${inSpace}`, 'team.png')
  expect((await list(ben, inSpace)).items).toMatchObject([{ id: file.id }])
  // The answer is 403 and not 404, because Ben may see this file.
  expect((await ben.ask(`/files/${file.id}`, { method: 'PATCH', body: { filename: 'mine.png' } })).status).toBe(403)
  expect((await ben.ask(`/files/${file.id}`, { method: 'DELETE' })).status).toBe(403)
  expect((await upload(ben, `/files/upload?${inSpace}`, 'no.png')).status).toBe(403)
  // Without a workspace in the query, the list covers the personal space, even for the uploader.
  expect((await list(ann)).items.map(({ id }) => id)).not.toContain(file.id)
})

it('only shows pictures to readers without the right to download', async () => {
  const { file } = await upload(ann, '/attachments', 'seen.png', { noteId: note.id })
  await write(`![](/api/attachments/${file.id})`)
  const benId = (await ben.ask<{ id: string }>('/me')).body.id
  // Ben may read the shared note from here on, but not download. The next test needs this grant as
  // well.
  db.prepare(
    `INSERT INTO node_grants (node, userId, kind, right, mayDownload, createdAt) VALUES (?, ?, 'member', 'read', 0, '')`,
  ).run(`note:${note.id}`, benId)
  const { urls } = (await ben.ask<{ urls: Record<string, string> }>(`/attachments/access/urls?noteId=${note.id}`)).body
  const address = urls[file.id] ?? ''
  expect((await server.visitor().fetch(address)).status).toBe(200)
  expect((await server.visitor().fetch(`${address}&download=1`)).status).toBe(403)
  expect((await ben.fetch(`/api/attachments/${file.id}?download=1`)).status).toBe(403)
  expect((await ben.ask<FileDetails>(`/files/${file.id}`)).body.directUrl).toBeUndefined()
  // Changes the type after the address was signed. The same address is now refused, so the type
  // counts when it is used and not just when it is made.
  db.prepare("UPDATE attachments SET mimeType = 'application/pdf' WHERE id = ?").run(file.id)
  expect((await server.visitor().fetch(address)).status).toBe(403)
})

it('gives them no document through other routes, copies or tasks', async () => {
  const { file } = await upload(ann, '/attachments', 'plan.pdf', { noteId: note.id })
  // upload() sends image/png whatever the name is, so the type has to be set in the table.
  db.prepare("UPDATE attachments SET mimeType = 'application/pdf' WHERE id = ?").run(file.id)
  await write(`[plan](/api/attachments/${file.id})`)
  const { urls } = (await ben.ask<{ urls: Record<string, string> }>(`/diary/attachments/access/urls?ids=${file.id}`))
    .body
  const address = urls[file.id] ?? ''
  // The address is handed out even for a document, but its scope is limited to viewing.
  expect(address).toContain('scope=view')
  // Moving the signed address to the diary route must not widen what it allows.
  expect((await ben.fetch(address.replace('/api/', '/api/diary/'))).status).toBe(403)
  expect((await ben.fetch(`/api/diary/attachments/${file.id}`)).status).toBe(403)
  expect((await ben.fetch(`/api/task-attachments/${file.id}`)).status).toBe(403)

  const own = (await ben.ask<Notebook>('/notebooks', { method: 'POST', body: { name: 'Mine' } })).body
  // Ben can write any id into a note of his own. Saving it works, but as the last check shows, the
  // reference gives him no right to the file.
  const content = `[plan](/api/attachments/${file.id})`
  const copy = { notebookId: own.id, title: 'Copy', content, contentText: 'plan', contentFormat: 'markdown' }
  expect((await ben.ask('/notes', { method: 'POST', body: copy })).status).toBe(200)
  const task = (await ben.ask<{ id: string }>('/tasks', { method: 'POST', body: { title: 'Copy' } })).body
  const bound = await ben.ask(`/task-attachments/${file.id}/bind`, { method: 'PATCH', body: { taskId: task.id } })
  expect(bound.status).toBe(404)
  expect((await ben.fetch(`/api/attachments/${file.id}`)).status).toBe(403)
})

it('hides files of notes in locked folders', async () => {
  const folder = (await ann.ask<Notebook>('/notebooks', { method: 'POST', body: { name: 'Private' } })).body
  const body = { notebookId: folder.id, title: 'Secret' }
  const hidden = (await ann.ask<Note>('/notes', { method: 'POST', body })).body
  const { file } = await upload(ann, '/attachments', 'hidden.png', { noteId: hidden.id })
  // The query matches the file name, so other files of Ann don't matter here.
  const isListed = async () => (await list(ann, 'q=hidden')).items.some(({ id }) => id === file.id)
  expect(await isListed()).toBe(true)
  // Ann owns both the folder and the file, so this shows that the lock outweighs ownership in
  // lists.
  db.prepare("UPDATE notebooks SET passwordHash = 'x' WHERE id = ?").run(folder.id)
  expect(await isListed()).toBe(false)
})

it('keeps the files of a deleted folder', async () => {
  const folder = (await ann.ask<{ id: string }>('/attachment-folders', { method: 'POST', body: { name: 'Trips' } }))
    .body
  const { file } = await upload(ann, '/files/upload', 'trip.png', { folderId: folder.id })
  expect(file.folderId).toBe(folder.id)
  expect((await ben.ask(`/attachment-folders/${folder.id}`, { method: 'DELETE' })).status).toBe(404)
  await ann.ask(`/attachment-folders/${folder.id}`, { method: 'DELETE' })
  // Deleting the folder empties `folderId` and leaves the file itself in place.
  expect((await ann.ask<FileDetails>(`/files/${file.id}`)).body.folderId).toBeNull()
})

// Different ways to reach the machine itself: loopback in IPv4, in IPv6 and as IPv4 mapped into
// IPv6, as a single integer (127 × 16777216 + 1), by host name, and through the file scheme.
it.each([
  'http://127.0.0.1:1/x.png',
  'http://[::1]/x.png',
  'http://[::ffff:127.0.0.1]/x.png',
  'http://2130706433/',
  'http://localhost/x.png',
  'file:///etc/passwd',
])('fetches nothing from %s', async (address) => {
  await expect(fetchExternal(address, { maxBytes: 100, timeout: 2000 })).rejects.toThrow()
})

it('serves exports made by the client as downloads only, never as pages or scripts', async () => {
  // A type and a name that a browser would run or render if the server passed them on. The name is
  // percent-encoded because headers can't hold these characters.
  const headers = { 'Content-Type': 'text/javascript', 'X-Export-Filename': encodeURIComponent('笔记.html') }
  const answer = await ann.fetch('/api/export/download-jobs', { method: 'POST', headers, body: '<p>' })
  const { downloadToken, size } = (await answer.json()) as { downloadToken: string; size: number }
  expect(size).toBe(3)
  // The visitor isn't signed in: the token in the address is all that the download needs.
  const download = await server.visitor().fetch(`/api/export/download/${downloadToken}`)
  expect(await download.text()).toBe('<p>')
  expect(download.headers.get('content-disposition')).toContain('attachment; filename=')
  expect(download.headers.get('content-type')).toBe('application/octet-stream')
  expect(download.headers.get('content-security-policy')).toBe('sandbox')
  expect((await server.visitor().fetch('/api/export/download/x')).status).toBe(404)
})
