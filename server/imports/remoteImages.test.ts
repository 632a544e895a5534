/*
 * Tests the picture jobs through a running test server, with the download of pictures replaced by
 * a mock that builds its answer from the URL. The first cases call the two text functions
 * directly. The other tests write notes through the HTTP routes, start a job and poll it until it
 * has ended. They share one server and one account, so notes, files and jobs of earlier tests are
 * still there in later ones. The hook `whileFetching` lets a test act in the middle of a download.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ImageLocalizationJob, ImageLocalizationScan } from '@/api/imageLocalization'
import type { ContentFormat, Note } from '@/api/records'
import { invalid } from '../httpError'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { findRemotePictures, replacePictures } from './pictureAddresses'

const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/**
 * The mock awaits this before it answers. A test can replace it to hold a download open or to
 * change a note meanwhile.
 */
let whileFetching = async () => {}

// Vitest moves this call above the imports, so the server gets the mock as well. `whileFetching`
// and `dot` are only read when a picture is fetched, and both are set by then.
vi.mock('../network/webPictures', () => ({
  fetchPicture: async (address: string) => {
    await whileFetching()
    if (address.includes('gone')) throw invalid('There is no picture at this address.', '该地址不是图片')
    // A different picture for each URL.
    const bytes = Buffer.concat([Buffer.from(dot, 'base64'), Buffer.from(address)])
    return { bytes, mimeType: 'image/png', filename: 'dot.png' }
  },
}))

let server: TestServer
let admin: TestClient

beforeAll(async () => {
  server = await startTestServer()
  admin = await server.signIn()
})
afterAll(() => server.close())

const base = '/attachments/remote-image-localization'

async function write(content: string, contentFormat: ContentFormat = 'markdown'): Promise<Note> {
  const body = { title: 'Trip', content, contentText: '', contentFormat }
  return (await admin.ask<Note>('/notes', { method: 'POST', body })).body
}

const read = async ({ id }: Note) => (await admin.ask<Note>(`/notes/${id}`)).body

/**
 * Starts a job or a retry and polls it. The failed expectation makes `vi.waitFor` try again as
 * long as the job is queued or running.
 */
async function finish(path: string, body: object): Promise<ImageLocalizationJob> {
  const { id } = (await admin.ask<ImageLocalizationJob>(base + path, { method: 'POST', body })).body
  return vi.waitFor(async () => {
    const { body: job } = await admin.ask<ImageLocalizationJob>(`${base}/jobs/${id}`)
    expect(job.status).not.toMatch(/queued|running/)
    return job
  })
}

// Each row has a text, its format and the number of remote pictures in it. The second has two
// pictures, but one is in code, which leaves 1. The fourth has an own attachment, a plain link and
// a data URL, which leaves 0.
test.each([
  ['![a](http://x.test/img_(1).png "t") ![b](<http://x.test/b c.png>)', 'markdown', 2],
  ['`![a](http://x.test/a.png)` and ![c](http://x.test/c.png)', 'markdown', 1],
  ['```\n<img src="http://x.test/a.png">\n```\n<img alt="" src="http://x.test/a.png?b=1&amp;c=2">', 'markdown', 1],
  [
    '![own](https://here.test/api/attachments/1) [link](http://x.test/a.png) ![d](data:image/png;base64,AA)',
    'markdown',
    0,
  ],
  ['<p><img class="a" src=\'http://x.test/a.png\'></p>', 'html', 1],
  ['![a][b] <img src=http://x.test/a.png>\n\n[b]: <http://x.test/b.png> "B"', 'markdown', 2],
] as const)('finds and replaces remote pictures in %s', async (content, contentFormat, count) => {
  const text = { content, contentFormat }
  expect(await findRemotePictures(text)).toHaveLength(count)
  const replaced = await replacePictures(text, (address) => (address.startsWith('http://x.test') ? '/new' : undefined))
  expect(await findRemotePictures({ content: replaced, contentFormat })).toHaveLength(0)
  // Two replaced URLs split the text into three parts. A URL replaced inside code would add a part
  // and fail here.
  expect(replaced.split('/new')).toHaveLength(count + 1)
})

test('stores remote pictures as files; failed ones keep their URL and can be retried', async () => {
  // Two references, since the URL between backticks is code. With the rich text below, that makes
  // 3 references to 2 different URLs.
  const plain = await write('![a](http://x.test/a.png) `![](http://x.test/a.png)` ![b](http://x.test/gone.png)')
  const image = { type: 'image', attrs: { src: 'http://x.test/a.png', alt: 'A' } }
  const rich = await write(JSON.stringify({ type: 'doc', content: [image] }), 'tiptap-json')
  const other = await write('no pictures')
  const noteIds = [plain.id, rich.id, other.id]
  const { body: scan } = await admin.ask<ImageLocalizationScan>(`${base}/scan`, { method: 'POST', body: { noteIds } })
  expect(scan).toMatchObject({
    noteCount: 3,
    notesWithRemoteImages: 2,
    remoteReferenceCount: 3,
    uniqueRemoteUrlCount: 2,
  })

  const job = await finish('/jobs', scan.snapshot ?? {})
  expect(job).toMatchObject({ status: 'partial', summary: { processedNotes: 2, updatedNotes: 2, failedUrls: 1 } })
  expect(job.failures).toMatchObject([{ noteId: plain.id, url: 'http://x.test/gone.png' }])
  const { content } = await read(plain)
  const [, place = ''] = /^!\[a\]\((\/api\/attachments\/[\w-]+)\) `!\[\]\(http:.*gone\.png\)$/.exec(content) ?? []
  expect((await admin.fetch(place)).status).toBe(200)
  // Both notes had the same URL, so they share one stored file.
  expect(JSON.parse((await read(rich)).content).content).toMatchObject([{ attrs: { src: place, alt: 'A' } }])

  // Only the first note is tried again. Its last remote URL fails once more, so nothing is updated
  // and the job is `failed` instead of `partial`.
  const again = await finish(`/jobs/${job.id}/retry`, {})
  expect(again).toMatchObject({ status: 'failed', noteResults: [{ noteId: plain.id, status: 'failed' }] })
  const stranger = await server.register('stranger')
  expect((await stranger.ask(`${base}/jobs/${job.id}`)).status).toBe(404)
})

test('ignores unknown notes, and limits the number of jobs per user', async () => {
  const unknown = Array.from({ length: 20_000 }, () => randomUUID())
  const start = async (noteIds: string[]) =>
    (await admin.ask(`${base}/jobs`, { method: 'POST', body: { noteIds } })).status
  expect(await start(unknown)).toBe(400)
  const { id } = await write('no pictures')
  expect((await finish('/jobs', { noteIds: [...unknown, id] })).noteResults).toEqual([
    { noteId: id, status: 'completed' },
  ])
  let go = () => {}
  // Holds the first job in its download, so that the later ones queue up behind it.
  const isFetching = new Promise<void>((resolve) => {
    go = resolve
  })
  whileFetching = () => isFetching
  const slow = await write('![a](http://x.test/slow.png)')
  const answers: number[] = []
  for (let count = 0; count < 7; count += 1) answers.push(await start([slow.id]))
  whileFetching = async () => {}
  go()
  expect(answers).toEqual([200, 200, 200, 200, 200, 429, 429])
  // Finished jobs no longer count, so a start succeeds again after some attempts.
  await vi.waitFor(async () => expect(await start([slow.id])).toBe(200))
})

test('keeps text that was written during the download, and reports a conflict', async () => {
  const form = new FormData()
  // The same bytes that the mock returns for this URL, so the job finds this upload by its hash.
  form.set('file', new File([Buffer.from(dot, 'base64'), 'http://x.test/late.png'], 'mine.png', { type: 'image/png' }))
  const own = (await (await admin.fetch('/api/files/upload', { method: 'POST', body: form })).json()) as { url: string }
  const note = await write('![a](http://x.test/late.png)')
  // Runs during the first download only, as it replaces itself at once. The job has checked the
  // version by then, so it notices the edit when it saves.
  whileFetching = async () => {
    whileFetching = async () => {}
    const body = { content: 'new words ![a](http://x.test/late.png)', version: note.version }
    await admin.ask(`/notes/${note.id}`, { method: 'PUT', body })
  }
  const job = await finish('/jobs', { noteIds: [note.id], expectedVersions: { [note.id]: note.version } })
  expect(job.noteResults).toEqual([{ noteId: note.id, status: 'conflict' }])
  expect((await read(note)).content).toBe('new words ![a](http://x.test/late.png)')
  // The user had uploaded the same picture before, so it must not be deleted.
  expect((await admin.fetch(own.url)).status).toBe(200)
  // A retry expects no version, so it accepts the edited note.
  expect((await finish(`/jobs/${job.id}/retry`, {})).status).toBe('completed')
  expect((await read(note)).content).toMatch(/^new words !\[a\]\(\/api\/attachments\//)
})
