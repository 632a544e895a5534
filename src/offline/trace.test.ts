/*
 * Runs the step recorder against an in-memory IndexedDB. Resetting modules stands for a new page:
 * variables such as pending steps and the open connection start afresh, while the database stays.
 * Writes happen in the background, so a test either reads through the same module, which waits for
 * them, or retries.
 */
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, it, vi } from 'vitest'
import { closeAllPages, openPage, signIn, TestServer } from './testBench'

beforeEach(() => {
  vi.resetModules()
  signIn('u1')
})

it('records the processing of a text without its content, and keeps it after the page is closed', async () => {
  const { traceStep } = await import('./trace')
  traceStep('n1', 'save.sent', {
    own: { version: 3, title: 'Secret', content: 'Nobody reads this' },
    base: null,
    count: 2,
  })
  traceStep('n1', 'save.confirmed', { own: { content: '17:00000000' } })
  // The newly loaded module can't wait for writes started by the first one, so reading is repeated
  // until both steps appear.
  await vi.waitFor(async () => {
    vi.resetModules()
    const next = await import('./trace')
    const { n1 } = await next.readTrace()
    expect(n1).toEqual([
      expect.stringMatching(/Z \w{4} save\.sent own=v3,title:6:[0-9a-f]{8},text:17:[0-9a-f]{8} count=2$/),
      expect.stringMatching(/save\.confirmed own=text:17:00000000$/),
    ])
  })
  // The same steps are still stored, but reading skips those recorded under another scope.
  signIn('u2')
  expect(await (await import('./trace')).readTrace()).toEqual({})
})

it('keeps the latest steps of each note, however many another one has', async () => {
  const { readTrace, traceStep } = await import('./trace')
  traceStep('quiet', 'save.sent')
  // The loop finishes before the database opens, so all 301 steps form one batch. 300 exceeds 200
  // + 50, so the oldest 100 are deleted and counts 100 to 299 remain.
  for (let count = 0; count < 300; count += 1) traceStep('busy', 'save.sent', { count })
  const { quiet, busy } = await readTrace()
  expect([quiet?.length, busy?.length]).toEqual([1, 200])
  expect(busy?.at(-1)).toMatch('count=299')
})

it('does not prevent saving if storage is full', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { readTrace, traceStep } = await import('./trace')
  vi.spyOn(IDBFactory.prototype, 'open').mockImplementation(() => {
    throw new Error('no room')
  })
  traceStep('n1', 'save.sent')
  expect(await readTrace()).toEqual({})
  vi.restoreAllMocks()
})

it('records the creation of a note after a lost response, and why its text was queued and refused', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const server = new TestServer()
  const page = await openPage()
  server.losesNextAnswer = true
  const note = await page.api.createNote({ id: 'new', notebookId: 'nb', title: 'New', contentFormat: 'markdown' })
  await page.type(note, 'words')
  await page.syncNow()
  // The delivered PUT raised the version from 1 to 2. With the note gone, the next save meets a
  // 404.
  server.notes.delete('new')
  await page.type({ ...note, version: 2 }, 'more words')
  const { new: lines = [] } = await page.readTrace()
  // Drops time, page and fingerprints, leaving the rule and its codes.
  const notified = lines.map((line) => line.replace(/^\S+ \S+ | (own|queued|server|base)=\S+/g, ''))
  expect(notified).toEqual([
    'queue.creates why=noAnswer',
    'queue.joinsCreate why=newNote',
    'save.waits',
    'queue.sent request=POST',
    'queue.refused request=POST status=409 code=NOTE_ID_CONFLICT',
    'meet.goesOn',
    'queue.sent request=PUT',
    'queue.delivered',
    'save.refused request=GET status=404',
    'conflict.filed',
  ])
  await page.syncNow()
  expect(server.texts()).toEqual(['more words'])
  closeAllPages()
})
