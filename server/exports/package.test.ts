/*
 * Exports packages over HTTP from a running test server, opens the zip in the answer and compares
 * its entries with the data created before. Each test sets up its folders through the API as Ann,
 * requests a package and either reads it with `open` or expects a refusal. The server, Ann's
 * account and the list of opened archives are shared, and data of earlier tests stays. The exact
 * counts in the first test therefore hold only while nothing else has been created in Ann's own
 * space.
 */
import { readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Attachment, Note, Notebook, Tag } from '@/api/records'
import { type Archive, openZip } from '../files/zip'
import { filePathOf, type PackageFile, type PackageManifest, type PackageNote, recordFileNames } from '../packageFormat'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient
const archives: Archive[] = []

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(async () => {
  for (const archive of archives) archive.close()
  await server.close()
})

/**
 * Returns the body without checking the status. The default visitor is looked up at each call, so
 * it works although `ann` is only set in `beforeAll`.
 */
const make = async <T>(path: string, body: object, visitor = ann) =>
  (await visitor.ask<T>(path, { method: 'POST', body })).body

async function upload(noteId: string, content: string, name: string): Promise<Attachment> {
  const form = new FormData()
  form.append('noteId', noteId)
  form.append('file', new File([content], name))
  return (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
}

/**
 * Saves the answer and opens it as an archive. The file is numbered by the archives opened so far,
 * so calls must follow each other: two at once would write to the same path.
 */
async function open(answer: Response) {
  const path = join(server.dataFolder, `read-${archives.length}.zip`)
  await writeFile(path, Buffer.from(await answer.arrayBuffer()))
  const archive = await openZip(path)
  archives.push(archive)
  // Gives undefined for an entry that doesn't exist, which lets a test tell an absent
  // `permissions.json` from one without members.
  const read = async (name: string) => (await archive.entries.get(name)?.bytes())?.toString()
  const lines = async <T>(name: string) =>
    ((await read(name)) ?? '')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line) as T)
  return { archive, read, lines }
}

it('contains a whole space, and reports missing files', async () => {
  const trip = await make<Notebook>('/notebooks', { name: 'Trip' })
  const inner = await make<Notebook>('/notebooks', { name: 'Days', parentId: trip.id })
  const tag = await make<Tag>('/tags', { name: 'sea' })
  const note = await make<Note>('/notes', { notebookId: inner.id, title: 'First day', contentFormat: 'markdown' })
  const photo = await upload(note.id, 'waves', 'photo.txt')
  const lost = await upload(note.id, 'gone', 'lost.txt')
  await ann.ask(`/notes/${note.id}`, {
    method: 'PUT',
    body: { content: `![](${photo.url}) [x](${lost.url})`, contentText: 'x', version: note.version },
  })
  await ann.ask(`/tags/note/${note.id}/tag/${tag.id}`, { method: 'POST', body: {} })
  const trashed = await make<Note>('/notes', { notebookId: inner.id, title: 'Trashed' })
  await ann.ask(`/notes/${trashed.id}`, { method: 'PUT', body: { isTrashed: 1 } })
  // Removes only the stored bytes. The attachment's row stays, so the export still lists the file
  // but finds no matching size for it.
  await rm(join(server.dataFolder, 'files', lost.id.slice(0, 2), lost.id))

  const answer = await ann.fetch('/api/settings/import-batches/package?')
  expect(answer.headers.get('content-disposition')).toMatch(/sorna-note-\d{4}-\d\d-\d\d\.sorna\.zip/)
  expect(JSON.parse(decodeURIComponent(answer.headers.get('x-missing-files') ?? ''))).toEqual({
    failed: 1,
    failures: [{ src: 'lost.txt', noteTitle: 'First day' }],
  })
  const { read, lines } = await open(answer)
  // The three folders are Trip, Days and the default one. The trashed note isn't counted, but the
  // lost file is.
  const manifest = JSON.parse((await read('manifest.json')) ?? '') as PackageManifest
  // Includes the default folder of each account.
  expect(manifest).toMatchObject({ formatVersion: 2, counts: { notebooks: 3, notes: 1, tags: 1, attachments: 2 } })
  expect(await lines<PackageNote>(recordFileNames.notes)).toMatchObject([
    { id: note.id, title: 'First day', parent: `notebook:${inner.id}`, tagIds: [tag.id] },
  ])
  expect(await read(filePathOf(photo.id))).toBe('waves')
  const files = await lines<PackageFile>(recordFileNames.files)
  expect(files.find(({ id }) => id === lost.id)).toMatchObject({ isMissing: true })
  // The temporary folder is deleted when the zip stream closes, and `open` has read the answer to
  // its end by now.
  expect(await readdir(join(server.dataFolder, 'work', 'packages'))).toEqual([])

  // The package of a single folder only contains tags of its notes.
  const other = await make<Notebook>('/notebooks', { name: 'Other' })
  const ofFolder = await open(await ann.fetch(`/api/settings/import-batches/package?notebookId=${other.id}`))
  expect(await ofFolder.lines(recordFileNames.notebooks)).toHaveLength(1)
  expect(await ofFolder.lines(recordFileNames.tags)).toEqual([])
})

it('is refused while a folder in it is locked, with the name of the folder', async () => {
  // The password stays on this folder, so it would also affect later exports of Ann's whole space.
  // The next test exports a workspace instead.
  const secret = await make<Notebook>('/notebooks', { name: 'Diary' })
  await ann.ask(`/knowledge-tree/nodes/notebook:${secret.id}/password`, {
    method: 'PUT',
    body: { password: 'a-good-one', newPassword: 'a-good-one' },
  })
  const refused = await ann.ask('/settings/import-batches/package')
  expect(refused).toMatchObject({ status: 403, body: { code: 'FOLDER_UNLOCK_REQUIRED' } })
  expect(refused.body.error).toContain('Diary')
})

it('only contains members if a manager requests them', async () => {
  const team = await make<{ id: string }>('/workspaces', { name: 'Team' })
  const ben = await server.register('ben')
  const { code } = await make<{ code: string }>(`/workspaces/${team.id}/invites`, { role: 'viewer' })
  await make('/workspaces/join', { code }, ben)
  const path = `/api/settings/import-batches/package?workspaceId=${team.id}`
  // A viewer may export the workspace, just without its members. Asking for them gives 403, not a
  // package that silently leaves them out.
  expect(await (await open(await ben.fetch(path))).read('permissions.json')).toBeUndefined()
  expect((await ben.fetch(`${path}&includePermissions=true`)).status).toBe(403)
  const { read } = await open(await ann.fetch(`${path}&includePermissions=true`))
  expect(JSON.parse((await read('permissions.json')) ?? '')).toMatchObject({
    principals: [
      { username: 'ann', workspaceRole: 'owner' },
      { username: 'ben', workspaceRole: 'viewer' },
    ],
  })
})
