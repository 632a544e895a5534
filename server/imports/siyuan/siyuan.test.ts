/*
 * Tests the SiYuan import from end to end: archives are built here, uploaded to a test server, and
 * the answer and the stored notes are compared with what the documents held. `send` zips, posts
 * and polls the job until it is over; `notesIn` then reads the notes back. The tests share one
 * server, one signed-in client and one temporary folder, which are closed or deleted after the
 * last test.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import type { SiyuanImportAnswer } from '@/api/routes/transfer'
import { writeZip, type ZipPart } from '../../files/zip'
import { startTestServer, type TestClient, type TestServer } from '../../tests/testServer'

let server: TestServer
let admin: TestClient
const folder = mkdtempSync(join(tmpdir(), 'sorna-siyuan-'))
const dot = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

beforeAll(async () => {
  server = await startTestServer()
  admin = await server.signIn()
})
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

interface Failed {
  failed: { status: number; code: string; error: string }
}

/**
 * Resolves for refused imports too: `failed` is then set and the fields of the answer are missing,
 * while a success leaves `failed` undefined in spite of the type. Each call overwrites the same
 * `a.zip`, so calls must run one after the other.
 */
async function send(parts: ZipPart[], query = ''): Promise<SiyuanImportAnswer & Failed> {
  await writeZip(join(folder, 'a.zip'), parts)
  const body = new FormData()
  body.append('file', new Blob([readFileSync(join(folder, 'a.zip'))]), 'Notes.sy.zip')
  // The expected dates depend on this zone, which is 8 hours ahead of UTC.
  const headers = { 'X-Time-Zone': 'Asia/Shanghai', 'Accept-Language': 'en' }
  const started = await admin.fetch(`/api/export/import/siyuan-package${query}`, { method: 'POST', body, headers })
  const { job } = (await started.json()) as { job: { id: string } }
  // A job that never ends runs into the test's timeout, as the loop has no limit of its own.
  for (;;) {
    const { body: look } = await admin.ask<{ result?: SiyuanImportAnswer; failed?: object }>(`/jobs/${job.id}`)
    if (look.result || look.failed) return { ...look.result, failed: look.failed } as SiyuanImportAnswer & Failed
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
}

/**
 * The first 14 digits of an ID are a time, from which the creation time of the note is expected.
 */
const [garden, seeds, tools] = ['20250102030405-abc1234', '20250102030406-abc1235', '20250102030407-abc1236'] as const
const text = (data: string) => ({ Type: 'NodeText', Data: data })
const paragraph = (...children: object[]) => ({ Type: 'NodeParagraph', Children: children })
/**
 * `type` may hold several marks separated by spaces, like `block-ref strong`; `rest` adds the
 * fields that a mark needs, such as the ID it refers to.
 */
const mark = (type: string, content: string, rest = {}) => ({
  Type: 'NodeTextMark',
  TextMarkType: type,
  TextMarkTextContent: content,
  ...rest,
})

const file = (id: string, title: string, children: object[], properties = {}) =>
  JSON.stringify({
    ID: id,
    Spec: '2',
    Type: 'NodeDocument',
    Properties: { id, title, updated: '20250203040506', ...properties },
    Children: children,
  })

const box = 'data-20250304050607/20240101010101-box0001'
/**
 * Seeds lies in a folder named after the ID of Garden, which makes it Garden's child. The
 * documents also hold what can't be carried over one to one: a link to a block that isn't there, a
 * video whose file is missing, unclosed HTML and an unknown node type.
 */
const notebook: ZipPart[] = [
  { name: `${box}/.siyuan/conf.json`, bytes: JSON.stringify({ name: '花园', icon: '1f331', sortMode: 6 }) },
  { name: `${box}/.siyuan/sort.json`, bytes: JSON.stringify({ [tools]: 1, [garden]: 2 }) },
  {
    name: `${box}/${garden}.sy`,
    bytes: file(
      garden,
      'Garden &amp; house',
      [
        paragraph(
          text('See \u200b'),
          mark('block-ref strong', 'how to sow', { TextMarkBlockRefID: '20250102030409-item001' }),
          text(' and '),
          mark('block-ref', 'gone', { TextMarkBlockRefID: '20200101010101-nowhere' }),
          mark('inline-memo', 'well', { TextMarkInlineMemoContent: 'ask Ann' }),
        ),
        paragraph({
          Type: 'NodeImage',
          Children: [
            { Type: 'NodeBang' },
            { Type: 'NodeLinkText', Data: 'bed' },
            { Type: 'NodeLinkDest', Data: 'assets/bed-20250102030405-abc1234.png' },
          ],
        }),
        { Type: 'NodeVideo', Data: '<video controls src="assets/tour.mp4" data-src="assets/old.mp4"></video>' },
        {
          Type: 'NodeHTMLBlock',
          Data: '<div><b>bold</b><script>alert(1)</script><img src=x onerror="alert(2)"></div>',
        },
        { Type: 'NodeHTMLBlock', Data: '<div><b>never closed' },
        { Type: 'NodeAttributeView', AttributeViewID: '20250102030405-view001' },
        { Type: 'NodeSomethingNew', Children: [paragraph(text('from the future'))] },
      ],
      { icon: '1f9d1-200d-1f4bb', tags: 'green,house' },
    ),
  },
  {
    name: `${box}/${garden}/${seeds}.sy`,
    bytes: file(seeds, 'Seeds', [
      {
        Type: 'NodeList',
        ListData: { Typ: 3 },
        Children: [
          {
            Type: 'NodeListItem',
            ID: '20250102030408-item000',
            ListData: { Typ: 3 },
            Children: [
              { Type: 'NodeTaskListItemMarker', TaskListItemChecked: true },
              { ...paragraph(text('sow')), ID: '20250102030409-item001' },
            ],
          },
        ],
      },
      {
        Type: 'NodeCodeBlock',
        Children: [
          { Type: 'NodeCodeBlockFenceInfoMarker', CodeBlockInfo: Buffer.from('js').toString('base64') },
          { Type: 'NodeCodeBlockCode', Data: 'a < b\n' },
        ],
      },
      { Type: 'NodeCallout', CalloutType: 'TIP', CalloutTitle: 'Water', Children: [paragraph(text('daily'))] },
    ]),
  },
  { name: `${box}/${tools}.sy`, bytes: file(tools, 'Tools', [paragraph(text('spade'))]) },
  { name: 'data-20250304050607/assets/bed-20250102030405-abc1234.png', bytes: dot },
  { name: 'data-20250304050607/assets/unused.png', bytes: dot },
  {
    name: 'data-20250304050607/storage/av/20250102030405-view001.json',
    bytes: JSON.stringify({
      name: 'Beds',
      keyValues: [
        {
          key: { id: 'k1', name: 'Bed', type: 'block' },
          values: [{ blockID: 'r1', isDetached: true, block: { content: 'North' } }],
        },
        {
          key: { id: 'k2', name: 'Sown', type: 'date' },
          values: [{ blockID: 'r1', date: { content: Date.UTC(2025, 0, 31, 20), isNotTime: true } }],
        },
      ],
      views: [{ itemIds: ['r1'], table: { columns: [{ id: 'k1' }, { id: 'k2' }] } }],
    }),
  },
]

/**
 * `Promise.all` keeps the order of the list, and the tests rely on it.
 */
async function notesIn(answer: SiyuanImportAnswer & { notebookId?: string }): Promise<Note[]> {
  const { body } = await admin.ask<Note[]>(`/notes?notebookId=${answer.notebookId}`)
  return Promise.all(body.map(async ({ id }) => (await admin.ask<Note>(`/notes/${id}`)).body))
}

test('imports a workspace with its tree, order, icons, links and files, and reports simplified content', async () => {
  const answer = await send(notebook, '?contentFormat=markdown')
  expect(answer.failed).toBeUndefined()
  expect(answer.count).toBe(3)
  expect(answer.stats?.unsupportedNodes).toEqual({ 'inline-memo': 1, NodeVideo: 1, NodeAttributeView: 1, unknown: 2 })
  // `assets/tour.mp4` comes from the `src` of the video; its `data-src` isn't reported. The lost
  // link is `gone`, whose block is in no document.
  expect(answer.warnings).toEqual([
    'Files missing from the archive (1): assets/tour.mp4',
    'Links to content outside the archive are plain text now (1).',
    'Files that no document shows were left out (1): unused.png',
  ])
  const notes = await notesIn(answer)
  // `sort.json` puts Tools (1) before Garden (2), and the child follows its parent.
  expect(notes.map(({ title }) => title)).toEqual(['Tools', 'Garden & house', 'Seeds'])
  const [, first, second] = notes
  // The ID says 03:04:05 on January 2 in Shanghai, which is 19:04:05 on January 1 in UTC.
  expect(first?.createdAt).toBe('2025-01-01 19:04:05')
  expect(first?.tags?.map(({ name }) => name)).toEqual(['green', 'house'])
  // Catches the note and the block that the link names. The part before `#blk:` must be Seeds, and
  // the part after it is looked for in the text of Seeds below.
  const [, target] = /\[\[note:([\w-]+#blk:blk_[\w-]+)\|how to sow\]\]/.exec(first?.content ?? '') ?? []
  expect(target?.split('#blk:')[0]).toBe(second?.id)
  // The anchor after `sow` must be the one in the link, or the link would lead nowhere. The
  // language `js` is in base64 in the document.
  expect(second?.content).toBe(
    `- [x] sow ^${target?.split('#blk:')[1]}\n\n\`\`\`js\na < b\n\`\`\`\n\n> [!TIP] Water\n>\n> daily`,
  )
  // A reference without a target keeps its text, and a memo follows its word in brackets.
  expect(first?.content).toMatch(/ and gonewell \(ask Ann\)\n\n!\[bed\]\(\/api\/attachments\/[\w-]+\)/)
  // 20:00 UTC on January 31 is already 04:00 on February 1 in Shanghai.
  expect(first?.content).toContain('| North | 2025-02-01 |')
  expect(first?.content).toContain('from the future')
  expect(first?.content).toContain('never closed')
  expect(first?.content).not.toMatch(/alert|onerror/)
  const { body: tree } = await admin.ask<{ nodes: { id: string; parentId: string | null }[] }>('/knowledge-tree/')
  // The fallback matters: with an empty string, `endsWith` would match the first node.
  expect(tree.nodes.find(({ id }) => id.endsWith(second?.id ?? '?'))?.parentId).toContain(first?.id)
  const { body: icons } = await admin.ask<{ icons: object }>(`/user-preferences/note-icons?ids=${first?.id}`)
  // The icon `1f9d1-200d-1f4bb` is a list of code points in hex, which become one emoji.
  expect(icons.icons).toEqual({ [first?.id ?? '']: '🧑‍💻' })
  const { body: notebooks } = await admin.ask<Notebook[]>('/notebooks')
  expect(notebooks.find(({ name }) => name === '花园')?.icon).toBe('🌱')
  const { body: files } = await admin.ask<{ items: { filename: string }[] }>(`/files?noteId=${first?.id}`)
  // The ID in `bed-20250102030405-abc1234.png` is cut from the name.
  expect(files.items.map(({ filename }) => filename)).toEqual(['bed.png'])
})

test('imports single documents into the chosen folder, as rich text', async () => {
  const { body: target } = await admin.ask<Notebook>('/notebooks', { method: 'POST', body: { name: 'Here' } })
  // Without `contentFormat=markdown`, the content is the JSON of a rich text, so it is parsed
  // below.
  const answer = await send(
    [
      {
        name: `Tools/${tools}.sy`,
        bytes: file(tools, 'Tools', [
          paragraph(text('a'), mark('em', 'b &lt; c')),
          {
            Type: 'NodeList',
            ListData: { Typ: 1, Start: 3 },
            Children: [{ Type: 'NodeListItem', Children: [paragraph(text('third'))] }],
          },
        ]),
      },
    ],
    `?targetNotebookId=${target.id}`,
  )
  expect(answer.count).toBe(1)
  const [note] = await notesIn({ ...answer, notebookId: target.id })
  const [first, list] = JSON.parse(note?.content ?? '').content
  // `Typ` 1 stands for an ordered list here, and its `Start` must survive.
  expect(list).toMatchObject({ type: 'orderedList', attrs: { start: 3 } })
  expect(first.content).toEqual([
    { type: 'text', text: 'a' },
    { type: 'text', marks: [{ type: 'italic' }], text: 'b < c' },
  ])
})

test('refuses archives without readable documents', async () => {
  expect((await send([{ name: 'a.md', bytes: '# a' }])).failed.code).toBe('NO_SIYUAN_DOCUMENTS')
  // The document isn't readable JSON either, yet the answer must name the encryption, which
  // `conf.json` declares.
  const locked = { name: 'data/box/.siyuan/conf.json', bytes: '{"name":"Secret","encrypted":true}' }
  expect((await send([locked, { name: `data/box/${tools}.sy`, bytes: 'xxx' }])).failed.code).toBe('SIYUAN_ENCRYPTED')
})
