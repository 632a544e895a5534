/*
 * Tests the export of notes as a Markdown archive through the HTTP interface of a test server. The
 * tests share one server and two accounts: `owner` creates the notes and files, and `reader` shows
 * what another user gets. Most tests build note records as a client would send them, let `packed`
 * run the whole job, and compare the unpacked archive or the status of a refusal. The last one
 * checks the list of notes that a folder offers for export.
 */
import { randomUUID } from 'node:crypto'
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Attachment, Note, Notebook } from '@/api/records'
import type { ExportedNote, MarkdownExportJob } from '@/api/routes/transfer'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let owner: TestClient
let reader: TestClient

beforeAll(async () => {
  server = await startTestServer()
  owner = await server.register('owner')
  reader = await server.register('reader')
})
afterAll(() => server.close())

const post = <T>(visitor: TestClient, path: string, body: object) => visitor.ask<T>(path, { method: 'POST', body })

/**
 * The content is plain text whatever the type says: the tests look at names, types and ids.
 */
async function upload(noteId: string, name: string, type: string): Promise<Attachment> {
  const form = new FormData()
  form.append('file', new Blob([`content of ${name}`], { type }), name)
  form.append('noteId', noteId)
  return (await owner.fetch('/api/attachments', { method: 'POST', body: form })).json()
}

/**
 * Goes the whole way of a client: start the job, ask every 10 ms until it is neither queued nor
 * building, then download and unpack the archive. A request refused at the start gives only its
 * status, which is why `files` and `text` are optional for callers.
 */
async function packed(visitor: TestClient, body: object) {
  const started = await post<{ job: MarkdownExportJob }>(visitor, '/export/markdown-package/jobs', body)
  if (started.status !== 200) return { status: started.status }
  let { job } = started.body
  while (job.state === 'queued' || job.state === 'building') {
    await new Promise((resolve) => setTimeout(resolve, 10))
    job = (await visitor.ask<{ job: MarkdownExportJob }>(`/export/markdown-package/jobs/${job.id}`)).body.job
  }
  const answer = await visitor.fetch(`/api/export/download/${job.downloadToken}`)
  const files = unzipSync(new Uint8Array(await answer.arrayBuffer()))
  return { status: 200, job, files, text: (name: string) => strFromU8(files[name] as Uint8Array) }
}

/**
 * `record({}, …)` has no id, and JSON leaves out undefined fields. Such a note is packed without
 * any lookup on the server, under the title "Plan" in the folder "Work".
 */
const record = (note: Partial<Note>, markdown: string) => ({
  id: note.id,
  title: note.title ?? 'Plan',
  notebookName: 'Work',
  createdAt: 'a',
  updatedAt: 'b',
  contentFormat: 'markdown',
  markdown,
  inlineAssets: [] as object[],
})

it('packs notes with the files that the user may download, with names that are valid on every system', async () => {
  const { body: note } = await post<Note>(owner, '/notes', { title: 'Files' })
  const pdf = await upload(note.id, '100% #1.pdf', 'application/pdf')
  const film = await upload(note.id, 'film.mp4', 'video/mp4')
  const lost = await upload(note.id, 'lost.png', 'image/png')
  // Removes the file but leaves its row in the database, so that the export has to notice the loss
  // on the disk.
  rmSync(join(server.dataFolder, 'files', lost.id.slice(0, 2), lost.id))
  // One mention of each sort: a link, the same path as code, a signed address in HTML, a lost
  // file, and the same path on another host.
  const text = [
    `[paper](/api/attachments/${pdf.id}) \`/api/attachments/${pdf.id}\``,
    `<video src="/api/attachments/${film.id}?exp=1&amp;sig=2"></video>`,
    `![gone](/api/attachments/${lost.id}) https://elsewhere.test/api/attachments/${pdf.id}`,
  ].join('\n\n')
  // Three titles differ only in case, which would be one file on some systems. The fourth has 200
  // characters of three bytes each, so 600 bytes, while many file systems allow 255 for a name.
  const notes = [
    { ...record(note, text), inlineAssets: [{ relPath: 'assets/ab.png', base64: 'QUI=' }] },
    record({ title: 'files' }, 'a'),
    record({ title: 'FILES' }, 'b'),
    record({ title: '长'.repeat(200) }, 'c'),
  ]
  const { job, files, text: read } = (await packed(owner, { notes })) as Required<Awaited<ReturnType<typeof packed>>>
  const names = Object.keys(files)
  // The order is part of the test: the files of a note come before its text, first the assets sent
  // along, then attachments as they are mentioned.
  expect(names.slice(0, 6)).toEqual([
    'Work/assets/ab.png',
    'Work/assets/100% #1.pdf',
    `Work/assets/att-${film.id}.mp4`,
    'Work/Files.md',
    'Work/files_2.md',
    'Work/FILES_3.md',
  ])
  expect(Math.max(...names.map((name) => Buffer.byteLength(name.split('/').at(-1) ?? '')))).toBeLessThan(256)
  // "%", "#" and the space are encoded in the link but not in the name of the file. The signature
  // of the film's address is gone, while the code, the lost file and the other host keep their
  // text.
  expect(read('Work/Files.md')).toBe(
    [
      '---\ntitle: "Files"\ncontentFormat: "markdown"\ncreated: a\nupdated: b\n---',
      `[paper](./assets/100%25%20%231.pdf) \`/api/attachments/${pdf.id}\`\n`,
      `<video src="./assets/att-${film.id}.mp4"></video>\n`,
      `![gone](/api/attachments/${lost.id}) https://elsewhere.test/api/attachments/${pdf.id}`,
    ].join('\n'),
  )
  expect(job).toMatchObject({ state: 'done', warnings: 1, message: expect.stringContaining(lost.id) })
  expect(JSON.parse(read('export-warnings.json')).failures).toMatchObject([{ src: `/api/attachments/${lost.id}` }])
  expect(JSON.parse(read('metadata.json'))).toMatchObject({ scope: 'workspace', totalNotes: 4 })
  // The stored request and its list of titles are removed after the job, so the archive is all
  // that stays.
  expect(readdirSync(join(server.dataFolder, 'work/markdown'))).toEqual([`${job.id}.zip`])

  const { body: outer } = await post<Notebook>(owner, '/notebooks', { name: 'Outer' })
  const { body: inner } = await post<Notebook>(owner, '/notebooks', { name: 'Inner', parentId: outer.id })
  const { body: deep } = await post<Note>(owner, '/notes', { title: 'Deep', notebookId: inner.id })
  const again = await packed(owner, { notes: [record(deep, 'a'), record({}, 'b')] })
  // The folders come from the server where it knows the note: "Deep" is sent with "Work" but lies
  // in Outer/Inner. A note without an id falls back to its folder in the archive.
  expect(JSON.parse(again.text?.('metadata.json') ?? '').places).toEqual([
    { id: deep.id, title: 'Deep', file: 'Work/Deep.md', folders: ['Outer', 'Inner'] },
    { id: '', title: 'Plan', file: 'Work/Plan.md', folders: ['Work'] },
  ])

  // References to others' files are ignored, and jobs are private.
  const stolen = await packed(reader, { notes: [record({}, text)], layout: 'flat' })
  // With the flat layout no name has a folder before it. The attachments are missing and reported,
  // since `reader` may not download them.
  expect(Object.keys(stolen.files ?? {})).toEqual(['Plan.md', 'metadata.json', 'export-warnings.json'])
  expect((await reader.ask(`/export/markdown-package/jobs/${job.id}`)).status).toBe(404)
})

it('converts links between the exported notes to relative paths', async () => {
  // None of these ids exists on the server: links are resolved from the exported list alone, and
  // `elsewhere` is not in it.
  const [from, plums, elsewhere] = [randomUUID(), randomUUID(), randomUUID()]
  const text = [
    `See [[note:${plums}]], [[note:${plums}|the *ripe* ones]] and [[note:${plums}#blk:blk_123456|Plums]].`,
    `[**bold**](note:${plums}) <a href="note:${plums}" rel="sorna-title-auto">关联笔记</a> \`[[note:${plums}]]\``,
    `![[note:${plums}#blk:blk_123456]] [[note:${elsewhere}|far]] [[note:${from}]]`,
  ].join('\n')
  const { text: read } = await packed(owner, {
    notes: [
      { ...record({ title: 'Jam' }, text), id: from },
      { ...record({ title: 'Plums' }, ''), id: plums, notebookName: 'My Garden' },
    ],
  })
  // Splitting at the front matter's marks leaves the text as the third part. The asterisks of a
  // label are escaped, a link marked as having an automatic title gets the current one, and code,
  // embedded blocks and unknown notes stay as they were. The link of the note to itself needs no
  // folder.
  expect(read?.('Work/Jam.md').split('---\n')[2]?.split('\n')).toEqual([
    'See [Plums](../My%20Garden/Plums.md), [the \\*ripe\\* ones](../My%20Garden/Plums.md) and [Plums](../My%20Garden/Plums.md#^blk_123456).',
    `[**bold**](../My%20Garden/Plums.md) <a href="../My%20Garden/Plums.md" rel="sorna-title-auto">Plums</a> \`[[note:${plums}]]\``,
    `![[note:${plums}#blk:blk_123456]] [[note:${elsewhere}|far]] [Jam](Jam.md)`,
  ])
})

it('refuses invalid lists of notes, and assets with paths outside their folder', async () => {
  // Begins with the right folder, but climbs out of it afterwards.
  const escaping = { ...record({}, ''), inlineAssets: [{ relPath: 'assets/../../x', base64: '' }] }
  const long = { ...record({}, ''), inlineAssets: [{ relPath: `assets/${'x'.repeat(2000)}`, base64: '' }] }
  // In order: no list, an empty list, a note without text, a path with further slashes, and a path
  // beyond the length limit.
  for (const body of [{}, { notes: [] }, { notes: [{ title: 1 }] }, { notes: [escaping] }, { notes: [long] }]) {
    expect(await packed(owner, body)).toEqual({ status: 400 })
  }
  // The body ends in the middle of a note, so the JSON is never completed.
  const cut = await owner.fetch('/api/export/markdown-package/jobs', { method: 'POST', body: '{"notes":[{"title"' })
  expect(cut.status).toBe(400)
})

it('refuses notes with too many JSON values', async () => {
  // Few bytes but 200,000 objects, twice the number of values allowed. The flood is tried in a
  // second note, after the count has started anew, and in a field that the export doesn't use.
  const flood = { ...record({}, ''), inlineAssets: Array.from({ length: 200_000 }, () => ({})) }
  expect((await packed(owner, { notes: [record({}, ''), flood] })).status).toBe(413)
  expect((await packed(owner, { unknown: flood.inlineAssets, notes: [record({}, '')] })).status).toBe(413)
})

it('refuses notes that the user may not download', async () => {
  const { body: note } = await post<Note>(owner, '/notes', { title: 'To read' })
  const db = openDatabase(server.dataFolder)
  const id = db.prepare("SELECT id FROM users WHERE username = 'reader'").pluck().get()
  // Written straight into the database: `reader` may read the note but not download it. The next
  // check makes sure that the grant works, so that the 403 has the expected cause.
  db.prepare(
    `INSERT INTO node_grants (node, userId, kind, right, mayDownload, createdAt) VALUES (?, ?, 'member', 'read', 0, '')`,
  ).run(`note:${note.id}`, id)
  db.close()
  expect((await reader.ask<Note>(`/notes/${note.id}`)).body.mayDownload).toBe(false)
  expect(await packed(reader, { notes: [record(note, '')] })).toEqual({ status: 403 })
})

it('lists the notes of a folder and its subfolders, except locked ones', async () => {
  const { body: outer } = await post<Notebook>(owner, '/notebooks', { name: 'Outer' })
  const { body: inner } = await post<Notebook>(owner, '/notebooks', { name: 'Inner', parentId: outer.id })
  const { body: other } = await post<Notebook>(owner, '/notebooks', { name: 'Other' })
  for (const [notebookId, title] of [
    [outer.id, 'one'],
    [inner.id, 'two'],
    [other.id, 'three'],
  ]) {
    await post(owner, '/notes', { notebookId, title })
  }
  // Gives the sorted titles, then the number of locked notes as the text of the header, or just
  // the status if the request is refused.
  const titles = async (visitor: TestClient, query: string) => {
    const { status, body, headers } = await visitor.ask<ExportedNote[]>(`/export/notes${query}`)
    return status === 200 ? [...body.map(({ title }) => title).sort(), headers.get('x-locked-notes')] : status
  }
  const folder = `?notebookId=${outer.id}`
  expect(await titles(owner, folder)).toEqual(['one', 'two', '0'])
  expect(await titles(reader, folder)).toBe(404)

  const body = { newPassword: 'a-long-password' }
  await owner.ask(`/knowledge-tree/nodes/notebook:${inner.id}/password`, { method: 'PUT', body })
  // The password on "Inner" takes "two" out of the list, and the header counts it instead.
  expect(await titles(owner, folder)).toEqual(['one', '1'])
})
