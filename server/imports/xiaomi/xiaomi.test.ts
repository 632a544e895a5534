import { Readable } from 'node:stream'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import type { MiCloudImportJob } from '@/api/routes/phoneImports'
import { openDatabase } from '../../data/db'
import { startTestServer, type TestClient, type TestServer } from '../../tests/testServer'
import { parseDate } from '../memos'
import { cloudTextToHtml, titleFromContent } from './text'

const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const harbour = `<new-format/><text indent="1"><size>Harbour</size></text>
<input type="checkbox" indent="1" level="3" checked="true" />Ticket
<text indent="1">Boat at <b>9</b> &lt;sharp&gt;</text>
<img fileid="55.Xy1" imgshow="0" imgdes="" />`

const longId = '40011234567890123456'
const entries = [
  `{"id":${longId},"type":"note","status":"normal","folderId":"1000","createDate":1735700000000,"modifyDate":1735800000000,"extraInfo":"{\\"title\\":\\"Harbour\\"}"`,
  '{"id":"2","type":"note","status":"normal","folderId":0,"subject":"Broken"',
]

/** Mocks the cloud. */
vi.mock('../../network/fetchExternal', async (original) => ({
  ...(await original<object>()),
  requestExternal: async (address: string, { headers }: { headers: Record<string, string> }) => {
    const url = new URL(address)
    const answer = (data: string | Buffer, status = 200) => ({
      status,
      headers: {},
      url: address,
      body: Object.assign(Readable.from([Buffer.from(data)]), { headers: {} }),
    })
    if (headers.Cookie !== 'serviceToken=good') return answer('', 401)
    if (url.pathname === '/file/full') return answer(Buffer.from(dot, 'base64'))
    if (url.pathname.startsWith('/note/note/')) {
      if (!url.pathname.includes(longId)) return answer('{"code":10,"result":"error","description":"no"}')
      return answer(`{"code":0,"result":"ok","data":{"entry":${entries[0]},"content":${JSON.stringify(harbour)}}}}`)
    }
    const isSecond = url.searchParams.get('syncTag') === 't1'
    const folders = '[{"id":"1000","type":"folder","subject":"Travel"}]'
    return answer(
      `{"code":0,"result":"ok","data":{"lastPage":${isSecond},"syncTag":"t1","folders":${isSecond ? '[]' : folders},"entries":[${entries[isSecond ? 1 : 0]}}]}}`,
    )
  },
}))

vi.mock('../../scheduling/contentWorker', async (load) => {
  const real = await load<typeof import('../../scheduling/contentWorker')>()
  const convertText: typeof real.convertText = async (job) => {
    if (job.text.includes('<div class="unreadable">')) throw new Error('This took too long.')
    return real.convertText(job)
  }
  return { ...real, convertText }
})

let server: TestServer
let admin: TestClient

beforeAll(async () => {
  server = await startTestServer()
  admin = await server.signIn()
})
afterAll(() => server.close())

const cookie = 'serviceToken=good'
const post = <T>(path: string, body: object) => admin.ask<T>(path, { method: 'POST', body })

test.each([
  [
    '<bullet indent="1" />a\n<bullet indent="2" />b\n<bullet indent="1" />c',
    '<ul><li><p>a</p><ul><li><p>b</p></li></ul></li><li><p>c</p></li></ul>',
  ],
  [
    '<order indent="1" inputNumber="3" />a\n<order indent="1" inputNumber="0" />b',
    '<ol start="3"><li><p>a</p></li><li><p>b</p></li></ol>',
  ],
  [
    '<quote><text indent="1">a</text>\n<text indent="1">b</text></quote>\nold',
    '<blockquote><p>a</p><p>b</p></blockquote><p>old</p>',
  ],
  ['<b>a<i>b</b>c</i> <odd>d</odd> 1 < 2', '<p><strong>a<em>b</em></strong><em>c</em> d 1 &lt; 2</p>'],
  ['to <ann@example.com> with <p> in it', '<p>to &lt;ann@example.com&gt; with &lt;p&gt; in it</p>'],
  ['☺ 12.ab<0/><Sea/>', '<p><img src="/12.ab" alt="Sea"></p>'],
  [
    `<MiMind Prdfix>${JSON.stringify({ content: JSON.stringify({ data: { label: 'a', children: [{ label: 'b' }] } }) })}`,
    '<ul><li><p>a</p><ul><li><p>b</p></li></ul></li></ul>',
  ],
])('converts %s to %s', (text, html) => expect(cloudTextToHtml(text, (id) => `/${id}`)).toBe(html))

test('never cuts an emoji in half for a title', () =>
  expect(titleFromContent(`${'a'.repeat(49)}😀`)).toBe('a'.repeat(49)))

test('imports notes with folder, dates and pictures, and reports failed ones', async () => {
  expect((await post('/micloud/verify', { cookie })).body).toEqual({ valid: true })
  const { body: list } = await post<{ notes: { id: string }[] }>('/micloud/notes', { cookie })
  expect(list.notes).toMatchObject([
    { id: longId, title: 'Harbour', folderName: 'Travel' },
    { id: '2', title: 'Broken' },
  ])

  // The note that fails comes first, and must not prevent the others.
  const order = { cookie, noteIds: list.notes.map(({ id }) => id).reverse() }
  const { body } = await post<{ job: MiCloudImportJob }>('/micloud/import-jobs', order)
  expect((await post('/micloud/import-jobs', order)).status).toBe(409)
  const events = await (await admin.fetch(`/api/micloud/import-jobs/${body.job.id}/events`)).text()
  const last = JSON.parse(events.trim().split('\n\n').at(-1)?.slice(6) ?? '') as MiCloudImportJob
  expect(last).toMatchObject({ status: 'partial', processed: 2, succeeded: 1, failed: 1 })
  expect(last.errors).toEqual(['Broken: The cloud refused access to this note.'])

  const { body: notes } = await admin.ask<NoteListItem[]>('/notes')
  const { body: note } = await admin.ask<Note>(`/notes/${notes.find(({ title }) => title === 'Harbour')?.id}`)
  expect(note).toMatchObject({ createdAt: '2025-01-01 02:53:20', updatedAt: '2025-01-02 06:40:00' })
  expect(note.contentText).toMatch(/Harbour[\s\S]*Ticket[\s\S]*Boat at 9 <sharp>/)
  expect(note.content).toMatch(/"checked":true[\s\S]*\/api\/attachments\//)
  const { body: folders } = await admin.ask<Notebook[]>('/notebooks')
  const travel = folders.find(({ id }) => id === note.notebookId)
  expect([travel?.name, folders.find(({ id }) => id === travel?.parentId)?.name]).toEqual(['Travel', 'Mi Cloud Notes'])

  const again = await post<{ job: MiCloudImportJob }>(`/micloud/import-jobs/${last.id}/retry-failed`, { cookie })
  expect(again.body.job).toMatchObject({ total: 1 })
})

test('an interrupted job can be retried after a restart, without the notes that were imported', async () => {
  const writer = await server.register('writer')
  const db = openDatabase(server.dataFolder)
  const { userId } = JSON.parse(Buffer.from(writer.token.split('.')[1] ?? '', 'base64url').toString())
  const job = { id: 'left', status: 'running', total: 3, processed: 1, succeeded: 1, failed: 0, errors: [] }
  db.prepare('INSERT INTO cloud_jobs VALUES (?, ?, ?, ?)').run(
    userId,
    JSON.stringify(job),
    JSON.stringify([longId, '2']),
    '{"workspaceId":null}',
  )
  db.close()
  const { body } = await writer.ask<{ job: MiCloudImportJob }>('/micloud/import-jobs/left')
  expect(body.job).toMatchObject({ status: 'partial', processed: 3, failed: 2 })
  const path = '/micloud/import-jobs/left/retry-failed'
  const again = await writer.ask<{ job: MiCloudImportJob }>(path, { method: 'POST', body: { cookie } })
  expect(again.body.job).toMatchObject({ total: 2 })
  await (await writer.fetch(`/api/micloud/import-jobs/${again.body.job.id}/events`)).text()
  expect((await writer.ask<NoteListItem[]>('/notes')).body.map(({ title }) => title)).toEqual(['Harbour'])
})

test('does not respond with 401 if the cloud refuses the cookie', async () => {
  const { status, body } = await post('/micloud/verify', { cookie: 'old' })
  expect({ status, body }).toMatchObject({ status: 200, body: { valid: false } })
  expect((await post('/micloud/notes', { cookie: 'old' })).status).toBe(422)
})

test('imports copied memos as text or HTML, with their absolute dates', async () => {
  const notes = [
    { title: 'Plain', content: 'a < b\nc', date: '2024/3/5 09:30' },
    { title: 'Signs', content: 'Put it into <p>, says <ann@example.com>' },
    { title: 'Rich', content: '<div>x<img src="x" onerror="y()"></div>', folder: 'Recipes', date: 'yesterday' },
    { title: 'Unreadable', content: '<div class="unreadable">the core</div>' },
  ]
  const { body } = await post<{ job: { id: string } }>('/icloud/import', { notes })
  await vi.waitFor(async () => {
    expect((await admin.ask(`/jobs/${body.job.id}`)).body).toEqual({ result: { success: true, count: 4 } })
  }, 30_000)
  const { body: listed } = await admin.ask<NoteListItem[]>('/notes')
  const signs = listed.find(({ title }) => title === 'Signs')
  expect(signs?.contentText).toBe('Put it into <p>, says <ann@example.com>')
  expect(listed.find(({ title }) => title === 'Unreadable')?.contentText).toContain('the core')
  expect(listed.find(({ title }) => title === 'Plain')).toMatchObject({
    contentText: 'a < b\nc',
    createdAt: '2024-03-05 09:30:00',
  })
  const { body: rich } = await admin.ask<Note>(`/notes/${listed.find(({ title }) => title === 'Rich')?.id}`)
  expect(rich.content).not.toContain('y()')
  expect(parseDate('2024年3月5日 9:30', 'Asia/Shanghai')).toBe('2024-03-05 01:30:00')
  expect(parseDate('昨天 12:30', 'UTC')).toBeUndefined()
})
