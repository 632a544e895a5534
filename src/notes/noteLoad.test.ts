/*
 * Checks how a note is loaded: the timing and overlap of requests, the choice between the local
 * copy and the server, and the restricted mode for huge rich text. The offline module is replaced
 * by a small stub, which returns `local.row` and collects in `local.cached` what would be stored.
 * Calls to the sink are recorded as text with the elapsed milliseconds, so one comparison covers
 * both order and time.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import { applyLargeRichTextPolicy, getOriginalContentFormat, isLargeRichTextSafeMode } from './largeNotePolicy'
import { NoteLoadController, type NoteLoadOptions } from './noteLoadController'
import { loadNoteCachedFirst, shouldApplyRevalidatedNote } from './noteLoadSource'

/**
 * Vitest moves `vi.mock` above the imports, so the variables its factory uses must be hoisted too.
 */
const local = vi.hoisted(() => ({ row: undefined as object | undefined, cached: [] as unknown[] }))
vi.mock('@/offline', () => ({
  hasOrphanedDraftOf: () => false,
  rememberLocalText: () => {},
  keepConfirmed: (note: object) => note,
  localNoteWithUnsentText: async (note: object) => note,
  getNote: async () => local.row,
  // Only a row flagged as complete gives a note, without the flag. A missing or incomplete row
  // gives `undefined`.
  toCompleteNote: ({ __detailCached, ...note }: { __detailCached?: boolean } = {}) =>
    __detailCached ? note : undefined,
  cacheNoteContent: async (note: unknown) => void local.cached.push(note),
}))

const noteAt = (version: number, more: Partial<Note> = {}) =>
  ({ id: 'n', title: 'T', content: 'c', contentText: 'c', updatedAt: 'u', version, ...more }) as Note

describe('overlapping loads', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  function setUp() {
    const notified: string[] = []
    const start = Date.now()
    // The fake timers also control `Date.now()`, so the recorded times are exact.
    const notify = (what: string) => notified.push(`${what} ${Date.now() - start}`)
    const sink = {
      begin: ({ requestId }: { requestId: number }) => notify(`begin ${requestId} at`),
      show: (id: number) => notify(`show ${id} at`),
      markSlow: (id: number) => notify(`slow ${id} at`),
      finish: (id: number) => notify(`finish ${id} at`),
      fail: (id: number, message: string) => notify(`fail ${id} ${message} at`),
    }
    const controller = new NoteLoadController()
    // By default, the request answers with version 1 after the given number of milliseconds.
    const options = (after: number, more: Partial<NoteLoadOptions> = {}): NoteLoadOptions => ({
      noteId: 'n',
      summary: { title: '', notebookId: '' },
      sink,
      request: () => new Promise((resolve) => setTimeout(() => resolve(noteAt(1)), after)),
      onSuccess: () => {},
      ...more,
    })
    return { told: notified, controller, options }
  }

  // The placeholder appears after 150 ms, so an answer at 100 ms comes before it. An answer at 200
  // ms comes after it, and is held back until the placeholder has been visible for 180 ms: 150 +
  // 180 = 330.
  it.each([
    ['a quick one shows no placeholder', 100, ['begin 1 at 0', 'finish 1 at 100']],
    ['a shown placeholder does not flash', 200, ['begin 1 at 0', 'show 1 at 150', 'finish 1 at 330']],
  ])('%s', async (_, after, expected) => {
    const { told: notified, controller, options } = setUp()
    void controller.run(options(after))
    await vi.advanceTimersByTimeAsync(1000)
    expect(notified).toEqual(expected)
  })

  it('uses only the newest load, and ignores errors of older ones', async () => {
    const { told: notified, controller, options } = setUp()
    const onSuccess = vi.fn()
    const first = controller.run(options(50_000, { onSuccess }))
    const second = controller.run(options(20))
    // Long enough for the first load to reach its time limit at 10 seconds and its answer at 50.
    // Neither may be reported, as the second load has replaced it.
    await vi.advanceTimersByTimeAsync(60_000)
    expect(await first).toEqual({ status: 'cancelled' })
    expect((await second).status).toBe('success')
    expect(onSuccess).not.toHaveBeenCalled()
    expect(notified).toEqual(['begin 1 at 0', 'begin 2 at 0', 'finish 2 at 20'])
  })

  it('fails after ten seconds, and can be retried', async () => {
    const { told: notified, controller, options } = setUp()
    expect(controller.retry()).toBeNull()
    // This request never settles, so only the time limit can end the load.
    void controller.run(options(0, { request: () => new Promise(() => {}) }))
    await vi.advanceTimersByTimeAsync(10_000)
    expect(notified.at(-1)).toMatch(/^fail 1 .+ at 10000$/)
    // The retry begins synchronously, with a new request id and no need to advance the timers.
    void controller.retry()
    expect(notified.at(-1)).toBe('begin 2 at 10000')
    controller.cancel()
    expect(notified.at(-1)).toBe('finish 2 at 10000')
    // Cancelling also forgets the load, so there is nothing left to retry.
    expect(controller.retry()).toBeNull()
  })
})

describe('the copy on this device', () => {
  beforeEach(() => {
    // Just the list of stored notes is reset; each test here sets `local.row` itself.
    local.cached = []
  })

  it('opens immediately when complete, and is revalidated in the background', async () => {
    local.row = { ...noteAt(5), __detailCached: true }
    const onRevalidated = vi.fn()
    const fetchRemote = () => new Promise<Note>((resolve) => setTimeout(() => resolve(noteAt(6)), 20))
    // Version 5 is returned while the server still needs 20 ms for version 6, which then arrives
    // through the callback together with the copy it may replace.
    expect(await loadNoteCachedFirst({ noteId: 'n', fetchRemote, onRevalidated })).toEqual(noteAt(5))
    await vi.waitFor(() => expect(onRevalidated).toHaveBeenCalledWith(noteAt(6), noteAt(5)))
    expect(local.cached).toEqual([noteAt(6)])
  })

  it('is not used when the note is already available, or while it is incomplete', async () => {
    local.row = { ...noteAt(5), __detailCached: true }
    // The server's answer is available immediately, so version 7 is preferred to the complete
    // local version 5.
    expect(await loadNoteCachedFirst({ noteId: 'n', fetchRemote: async () => noteAt(7) })).toEqual(noteAt(7))
    local.row = { ...noteAt(5), __detailCached: false }
    const late = () => new Promise<Note>((resolve) => setTimeout(() => resolve(noteAt(6)), 20))
    expect(await loadNoteCachedFirst({ noteId: 'n', fetchRemote: late })).toEqual(noteAt(6))
  })

  // Everything here allows the replacement: the shown note equals the cached one, and the remote
  // version is newer. Each case changes at most one field, so a `false` can be traced to that
  // condition.
  const untouched = { current: noteAt(5), cached: noteAt(5), remote: noteAt(6), hasDraft: false, pendingNoteId: null }
  it.each([
    ['a newer copy replaces an untouched note', {}, true],
    ['not the same version', { remote: noteAt(5) }, false],
    ['not over a draft', { hasDraft: true }, false],
    ['not while another note opens', { pendingNoteId: 'other' }, false],
    ['not over changed text', { current: noteAt(5, { content: 'typed' }) }, false],
    ['not over another note', { current: noteAt(5, { id: 'other' }) }, false],
  ])('%s', (_, change, expected) => {
    expect(shouldApplyRevalidatedNote({ ...untouched, ...change })).toBe(expected)
  })
})

it('marks a huge rich-text note until it is small again, without changing its format', () => {
  const text = (length: number) =>
    JSON.stringify({
      type: 'doc',
      content: [{ type: 'paragraph', content: [{ type: 'text', text: 'x'.repeat(length) }] }],
    })
  const huge = noteAt(1, { content: text(1_100_000), contentFormat: 'tiptap-json' })
  const opened = applyLargeRichTextPolicy(huge)
  expect(opened).toMatchObject({ contentFormat: 'tiptap-json', content: huge.content })
  expect([getOriginalContentFormat(opened), isLargeRichTextSafeMode(opened)]).toEqual(['tiptap-json', true])

  // The spread copies the mark from `opened`, so the policy must remove it for short text, not
  // just add it for long text.
  const small = applyLargeRichTextPolicy({ ...opened, version: 2, content: text(10) })
  expect(isLargeRichTextSafeMode(small)).toBe(false)

  // An open note stays editable while others make it longer, until it is far beyond the limit.
  const showLonger = (length: number) =>
    applyLargeRichTextPolicy({ ...huge, content: text(length) }, { shownNote: small })
  // 1.2 million characters are more than the 1.1 million that were marked above, but the shown
  // note was editable, so it stays so. At 2.1 million, this tolerance ends.
  expect([1_200_000, 2_100_000].map((length) => isLargeRichTextSafeMode(showLonger(length)))).toEqual([false, true])

  // Markdown is never marked here, even at nearly three times the length: the limit concerns rich
  // text.
  const markdown = noteAt(1, { id: 'md', content: 'x'.repeat(3_000_000), contentFormat: 'markdown' })
  expect(isLargeRichTextSafeMode(applyLargeRichTextPolicy(markdown))).toBe(false)
})
