/*
 * Uploads small packages of favorites to a test server, as a client would, and checks the result
 * of the job and the notes that were stored. `messages` and `history` hold the content, while
 * `send` packs it, uploads it and waits for the job. The tests share one server and one account,
 * so the notes of the first test still exist when the second one runs.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { WechatImportReport } from '@/api/favoritesImport'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import { writeZip, type ZipPart } from '../../files/zip'
import { startTestServer, type TestClient, type TestServer } from '../../tests/testServer'

/**
 * Content of the only media file in the package. It is packed under a name that ends in `.dat`, so
 * the name doesn't show that it is a picture.
 */
const dot = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

let server: TestServer
let admin: TestClient
let folder: string

beforeAll(async () => {
  server = await startTestServer()
  admin = await server.signIn()
  folder = await mkdtemp(join(tmpdir(), 'sorna-favorites-'))
})
afterAll(async () => {
  await server.close()
  await rm(folder, { recursive: true })
})

/**
 * Three entries: a text whose CDATA contains markup that must come out as plain characters, a
 * link, and a picture without a file, for which the test expects a placeholder.
 */
const history = `<recordinfo><datalist><dataitem datatype="1"><sourcename>Ana</sourcename><sourcetime>9:30</sourcetime>
<datadesc><![CDATA[Bread & <b>milk</b>]]></datadesc></dataitem><dataitem datatype="6"><datatitle>Shop</datatitle>
<weburlitem><link>https://shop.test/</link></weburlitem></dataitem><dataitem datatype="2"/></datalist></recordinfo>`

/**
 * The ids decide the grouping. The first two messages share `7_501` and become one favorite of
 * type `note`, `9_502` is a link, and `8_0` is a chat whose server id is 0. Only `list` varies
 * between calls, so only the first favorite gets a new content hash.
 */
const messages = (list: string) => [
  { id: 'favorite_7_501_text_0', createTime: 1751364000, type: 1, renderType: 'text', content: list },
  {
    id: 'favorite_7_501_attachment_d1',
    createTime: 1751364000,
    type: 2,
    renderType: 'image',
    title: '图片',
    content: '[图片]',
    offlineMedia: [{ kind: 'image', path: 'media/images/0f0f.dat' }],
  },
  {
    id: 'favorite_9_502_attachment_0',
    createTime: 1751450400,
    type: 5,
    renderType: 'link',
    linkType: 'link',
    title: 'Tea',
    content: 'How to brew',
    url: 'https://example.org/tea',
    from: 'Leaves',
    offlineMedia: [{ kind: 'image', path: 'media/images/gone.jpg' }],
  },
  { id: 'favorite_8_0_chat_history', createTime: 0, type: 14, title: 'Talk', content: 'short', recordItem: history },
]

/**
 * Returns the final state of the job, with either `result` or `failed`. `more` overrides fields of
 * the config, and `harm` can change the bytes of the finished archive. Await each call before the
 * next, since they all write to the same path.
 */
async function send(
  list: string,
  more: object = {},
  dryRun = 0,
  username = '__favorites__',
  harm: (archive: Buffer) => Buffer = (archive) => archive,
) {
  const path = join(folder, 'favorites.zip')
  const data = { account: 'demo', conversation: { username }, messages: messages(list) }
  const parts: ZipPart[] = [
    { name: 'manifest.json', bytes: '{"format":"json"}' },
    { name: 'conversations/0001_x/messages.json', bytes: JSON.stringify(data) },
    { name: 'media/images/0f0f.dat', bytes: dot },
    {
      name: 'report.json',
      bytes: JSON.stringify({ missingMedia: [{ kind: 'image', id: 'favorite_8_0_chat_history' }] }),
    },
  ]
  await writeZip(path, parts)
  const form = new FormData()
  form.append('file', new File([harm(await readFile(path)) as BlobPart], 'favorites.zip'))
  form.append('config', JSON.stringify({ selectedTypes: ['note', 'link', 'chatHistory'], ...more }))
  const route = `/api/attachments/import-wechat-favorites-package?dryRun=${dryRun}&workspaceId=personal`
  const { job } = (await (await admin.fetch(route, { method: 'POST', body: form })).json()) as { job: { id: string } }
  return vi.waitFor(
    async () => {
      const { body } = await admin.ask<{ result?: WechatImportReport; failed?: { error: string } }>(`/jobs/${job.id}`)
      // Throws as long as the answer still has a `job`, which makes `waitFor` ask again.
      expect(body).not.toHaveProperty('job')
      return body
    },
    { timeout: 20_000 },
  )
}

const notes = async () => (await admin.ask<NoteListItem[]>('/notes')).body

test('imports favorites once, and updates notes from a newer package unless they were edited', async () => {
  const look = (await send('Packing list\nSocks', {}, 1)).result
  // Three references: the packed picture, `gone.jpg`, which isn't in the archive, and the file
  // that `report.json` lists as missing for the chat. Only the first is available.
  expect(look).toMatchObject({
    counts: { total: 3, duplicateExisting: 0 },
    stats: { types: { note: 1, link: 1, chatHistory: 1 }, mediaReferences: 3, mediaAvailable: 1, mediaMissing: 2 },
  })
  expect((await notes()).length).toBe(0)

  const first = (await send('Packing list\nSocks')).result
  // The link and the chat each lack a file, so they count as partial and not as imported.
  expect(first?.counts).toMatchObject({ imported: 1, partial: 2, failed: 0, attachments: 1 })
  const listed = await notes()
  expect(listed.map(({ title }) => title)).toEqual(['Packing list', 'Tea', 'Talk'])
  // Finds the id in the list from after the first import, so it keeps reading the same notes later
  // on.
  const read = async (title: string) =>
    (await admin.ask<Note>(`/notes/${listed.find((note) => note.title === title)?.id}`)).body
  const packing = await read('Packing list')
  expect(packing).toMatchObject({ createdAt: '2025-07-01 10:00:00', contentText: expect.stringContaining('Socks') })
  expect(packing.content).toMatch(/"src":"\/api\/attachments\//)
  expect((await read('Talk')).contentText).toMatch(/Ana · 9:30[\s\S]*Bread & <b>milk<\/b>[\s\S]*Shop[\s\S]*\[图片\]/)
  const { body: folders } = await admin.ask<Notebook[]>('/notebooks')
  expect(folders.map(({ name }) => name)).toEqual(expect.arrayContaining(['WeChat Favorites', '2025']))

  // The link and the chat are skipped here too: `skipped` replaces their `partial`.
  expect((await send('Packing list\nSocks')).result?.counts).toMatchObject({ imported: 0, skipped: 3 })
  const update = { duplicateStrategy: 'update' }
  // Only the content of the first favorite differs, so the other two are skipped even with this
  // strategy.
  expect((await send('Packing list\nShoes', update)).result?.counts).toMatchObject({ updated: 1, skipped: 2 })
  const renewed = await read('Packing list')
  expect(renewed.contentText).toContain('Shoes')

  // Changes `content`, which is part of the hash stored at import. That is how the next import
  // notices the edit.
  const body = { contentText: 'mine', content: '{"type":"doc","content":[]}', version: renewed.version }
  await admin.ask(`/notes/${packing.id}`, { method: 'PUT', body })
  const last = (await send('Packing list\nHat', update)).result
  expect(last?.items[0]).toMatchObject({ status: 'skipped', warnings: [expect.stringContaining('edited here')] })
  expect((await read('Packing list')).contentText).toBe('mine')
  expect((await notes()).length).toBe(3)
})

test('imports a favorite with a damaged picture, and reports it', async () => {
  const name = 'media/images/0f0f.dat'
  // Overwrites the three bytes after the first occurrence of the name. A ZIP entry has its name in
  // front of its data, and the directory at the end stays intact, so the file is still listed but
  // can't be read. The message list, which is packed earlier, contains the same path, so this
  // needs a list that is compressed.
  const harm = (archive: Buffer) => {
    const at = archive.indexOf(name) + name.length
    return archive.fill(0xff, at, at + 3)
  }
  // The first test has already imported this favorite. `duplicate` turns off the search for that
  // note, so a new one is made.
  const { result } = await send(
    'Picnic',
    { selectedTypes: ['note'], duplicateStrategy: 'duplicate' },
    0,
    undefined,
    harm,
  )
  expect(result?.items).toMatchObject([{ title: 'Picnic', status: 'partial', warnings: ['Damaged files: 1'] }])
})

test('refuses other packages, and names their kind', async () => {
  // Without the special username the list isn't taken for favorites, but the archive still has a
  // `messages.json`, which is the sign of a chat export.
  expect((await send('x', {}, 1, 'wxid_friend')).failed?.error).toBe('This package contains chats, not favorites.')
})
