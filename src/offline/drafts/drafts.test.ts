/*
 * Breaks off the storing of drafts at awkward moments and checks that the text read back or merged
 * afterwards is complete. The first test replays local storage as it was after each single write.
 * The second also clears the merge bases in the database, so later windows have to merge without
 * them. The last one leaves too little room for a merge base.
 */
import { IDBFactory } from 'fake-indexeddb'
import { openDB } from 'idb'
import { afterEach, expect, it, vi } from 'vitest'
import { closeAllPages, createSeededRandom, fillStorage, openPage, signIn, TestServer, usedStorage } from '../testBench'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  closeAllPages()
})

/**
 * Its 67 characters, repeated 800 times, make 53,600, so a stored change is easy to tell from a
 * full text by its length.
 */
const paragraph = 'A line of a journal that has grown over the years and says little. '

it('restores a complete long draft wherever the page is interrupted between two writes', async () => {
  signIn('u1')
  const page = await openPage()
  vi.useFakeTimers()
  const moments: Record<string, string>[] = []
  // Copies the state after each write or removal: a page that died at this point would leave
  // exactly this behind.
  const snap = () => moments.push(Object.fromEntries(Object.entries({ ...localStorage })))
  for (const name of ['setItem', 'removeItem'] as const) {
    const original = Storage.prototype[name] as (...args: string[]) => void
    vi.spyOn(Storage.prototype, name).mockImplementation(function write(this: Storage, ...args: string[]) {
      original.apply(this, args)
      snap()
    })
  }
  const roll = createSeededRandom(7)
  const text = { noteId: 'n1', editorMode: 'tiptap' as const, title: 'Title', baseVersion: 1 }
  let content = paragraph.repeat(800)
  let before: string | undefined
  let smallWrites = 0
  for (let step = 0; step < 60; step += 1) {
    const at = roll(content.length)
    const length = roll(10) === 0 ? roll(20_000) : roll(40)
    // Includes surrogate pairs, and an edit that removes text.
    content = content.slice(0, at) + (roll(3) ? `w${step}😀` : '') + content.slice(at + (roll(3) ? 0 : length))
    if (roll(12) === 0) content = paragraph.repeat(800 + step)
    moments.length = 0
    expect(page.saveDraft({ ...text, content, contentText: content, savedAt: Date.now() })).toBe(true)
    if (roll(6) === 0) vi.advanceTimersByTime(5000)
    const now = { ...localStorage }
    // `splice` empties the list before the loop, because putting a moment back calls the spied
    // `setItem`, which records new moments. Iterating over the list itself would never end.
    for (const moment of moments.splice(0)) {
      localStorage.clear()
      for (const [key, value] of Object.entries(moment)) localStorage.setItem(key, value)
      const kept = page.readDraft('n1')
      // The old and the new text are both acceptable, a mixture isn't. In the first step `before`
      // is undefined, which allows for no draft at all.
      expect([before, content]).toContain(kept?.content)
      expect(kept?.contentText).toBe(kept?.content)
    }
    localStorage.clear()
    for (const [key, value] of Object.entries(now)) localStorage.setItem(key, value)
    // If no change is stored, the length of the whole text counts instead. The check after the
    // loop ensures that small changes were really in use.
    if ((localStorage.getItem('sorna-typed-draft-n1')?.length ?? content.length) < 5000) smallWrites += 1
    before = content
  }
  expect(smallWrites).toBeGreaterThan(20)
  page.forceClearDraft('n1')
  expect(Object.keys(localStorage).filter((key) => key.includes('draft-n1'))).toEqual([])
})

// The number says how many more windows take over the text without the server and crash. With 2,
// the typed text ends as `begun 1 2`.
it.each([
  ['a short note', 'a', 0],
  ['a long note', paragraph.repeat(800).trim(), 0],
  ['a note that was written on without the server, by windows that died as early', 'a', 2],
])('merges text that a window had just begun with that of another one after a crash: %s', async (_, mine, times) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.stubGlobal('indexedDB', new IDBFactory())
  signIn('u1')
  const server = new TestServer()
  function write(...lines: string[]): string {
    const content = lines.map((text, at) => {
      return { type: 'paragraph', attrs: { blockId: `blk_line${at}` }, content: [{ type: 'text', text }] }
    })
    return JSON.stringify({ type: 'doc', content })
  }
  /** Database writes that the windows have begun never complete. */
  async function crash(): Promise<void> {
    server.crashBrowser()
    await (await openDB('sorna-grown-from')).clear('texts')
  }
  server.add({ id: 'n1', content: write(mine, 'b'), contentFormat: 'tiptap-json' })
  const [page, other] = [await openPage(), await openPage()]
  const note = await page.api.getNote('n1')
  // A promise that never settles holds back requests that contain `begun`, so the server gets the
  // other window's edit first. The next call isn't awaited for the same reason.
  server.beforeRequest = ({ body }) => (body.content?.includes('begun') ? new Promise(() => {}) : undefined)
  void page.type(note, write(`${mine} begun`, 'b'))
  await other.type(await other.api.getNote('n1'), write(mine, 'b of the other'))
  await other.syncNow()
  await crash()

  server.isDown = true
  let typedText = 'begun'
  let writer = page.pageId
  for (let time = 1; time <= times; time += 1) {
    const next = await openPage()
    const read = await next.api.getNote('n1')
    const waiting = next.takeOverQueuedText('n1')
    expect(waiting?.content).toContain(typedText)
    typedText += ` ${time}`
    await next.type({ ...read, version: waiting!.baseVersion! }, write(`${mine} ${typedText}`, 'b'))
    // The queue has the closed window's text: the next draft must contain the merge base itself.
    next.forceClearDraft('n1', writer)
    writer = next.pageId
    await crash()
  }
  server.isDown = false
  server.beforeRequest = () => undefined
  const last = await openPage()
  await vi.waitFor(async () => {
    await last.syncNow()
    expect(server.texts().join()).toContain(typedText)
  })
  const texts = [...server.notes.values()].map(({ contentText }) => contentText.split(/\n+/))
  // A single note with both edits: neither was lost, and the conflict didn't produce a second
  // note.
  expect(texts).toEqual([[`${mine} ${typedText}`, 'b of the other']])
})

it('stores a draft without its merge base if a long removed paragraph does not fit', async () => {
  signIn('u1')
  const server = new TestServer()
  const note = server.add({ id: 'n1', content: 'x'.repeat(5000) })
  const page = await openPage()
  await page.api.getNote('n1')
  // A patch from `kept` back to the 5000 characters must contain them all, which exceeds the 2000
  // left. The draft alone fits.
  fillStorage(usedStorage() + 2000)
  const text = { content: 'kept', contentText: 'kept', title: note.title }
  expect(page.saveDraft({ noteId: 'n1', editorMode: 'md', ...text, baseVersion: 1, savedAt: Date.now() })).toBe(true)
  expect(page.readDraft('n1')?.content).toBe('kept')
})
