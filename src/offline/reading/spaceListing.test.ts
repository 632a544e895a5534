/*
 * Checks how the listing of notes is loaded, kept up to date and shown offline, by running
 * simulated pages against a test server. Requests for the listing never reach that server: a
 * stubbed `fetch` takes the next prepared object from `answers` and records the marker it was sent
 * in `marks`. Each test therefore has to fill `answers` in request order before it triggers a load
 * or a sync, and `marks` then shows whether a complete listing or only changes were requested.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { FolderRow, ListedRights, ListingAnswer, NoteRow } from '@/api/listingRecords'
import { closeAllPages, openPage, signIn, TestServer } from '../testBench'

const rights = { folder: {}, note: {}, told: {} } as ListedRights
/**
 * The values are identified by position, so tests make variants by slicing: index 4 holds the
 * folder and index 10 the flags, where `1 << 4` marks a trashed note. The version also goes into
 * the title, so `row('kept', 2)` is recognizable as "Title 2".
 */
const row = (id: string, version = 1): NoteRow => [
  ...([id, `Title ${version}`, 'Text', 4, null, null, 'markdown', version] as const),
  ...(['2026-01-01 00:00:00', '2026-01-01 00:00:00', 0, null, 0, 0, 0] as const),
]

/**
 * `more` is spread before `parts` and so can't replace them. Tests that need other parts spread
 * the result and override them there.
 */
const answer = (mark: number, notes: NoteRow[], more: Partial<ListingAnswer> = {}, deleted: string[] = []) => ({
  mark,
  rights: 'r',
  isWhole: false,
  ...more,
  parts: [
    {
      userId: 'u1',
      workspaceId: null,
      looseFolder: 'u1',
      people: [['u1', 'Ada']],
      rights: [rights],
      folders: [],
      notes,
      gone: deleted,
    },
  ],
})

let server: TestServer
let answers: object[]
/** The marker that each page sent with its requests. */
let marks: string[]

beforeEach(() => {
  signIn('u1')
  server = new TestServer()
  answers = []
  marks = []
  // Taken before the stub is installed. Calling the global inside the stub would call the stub
  // itself without end.
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    if (!url.includes('/knowledge-tree/?')) return fetch(url, init)
    marks.push(new URL(url, 'http://x').searchParams.get('since') ?? '')
    // Each request uses up one answer. Once none are left, `Response.json(undefined)` throws, so a
    // request too many fails instead of getting an old answer again.
    return Response.json(answers.shift())
  })
})
afterEach(() => {
  closeAllPages()
  vi.unstubAllGlobals()
})

it('loads the complete listing once, then only changes, and updates the local store', async () => {
  const first = await openPage()
  server.add({ id: 'kept', content: 'Text' })
  server.add({ id: 'written', content: 'Text' })
  answers = [answer(5, [row('kept'), row('written'), row('gone')], { isWhole: true }), answer(5, [])]
  expect((await first.api.getNotes()).map(({ id }) => id).sort()).toEqual(['gone', 'kept', 'written'])
  answers = [answer(5, [])]
  await first.syncNow()
  const note = await first.api.getNote('written')
  server.isDown = true
  await first.type(note, 'Text, and more')

  const next = await openPage()
  // The listing still arrives while `server.isDown` is set, because the stub answers it without
  // asking the server. It reports `written` as deleted although that note was just edited, and the
  // edit must not bring it back into the list.
  answers = [answer(9, [row('kept', 2)], {}, ['note:gone', 'note:written']), answer(9, [])]
  expect((await next.api.getNotes()).map(({ id, title }) => [id, title])).toEqual([['kept', 'Title 2']])
  server.isDown = false
  await next.syncNow()
  // An empty marker requests the complete listing. After that, each request sends the marker of
  // the latest answer, even from a new page: 5 until the answer with 9 has arrived.
  expect(marks).toEqual(['', '5', '5', '5', '9'])
  expect(await next.getNote('gone')).toBeUndefined()
  expect(await next.getNote('kept')).toMatchObject({ title: 'Title 2', __detailCached: false })
})

it('finds the titles of notes for links, except in locked folders', async () => {
  const page = await openPage()
  const folder = (id: string, parentId: string | null, isProtected: 0 | 1): FolderRow => [
    ...([id, id, '', null, parentId, 0, 0, isProtected] as const),
    ...(['2026-01-01 00:00:00', '2026-01-01 00:00:00', 0, 0] as const),
  ]
  // The note is in `inner`, which isn't protected itself but is inside the protected `safe`. Its
  // title must be hidden because of the outer folder.
  const secret = [...row('secret').slice(0, 4), 'notebook:inner', 0, ...row('secret').slice(6)] as NoteRow
  const whole = answer(5, [row('open'), secret], { isWhole: true })
  const [part] = whole.parts
  answers = [
    { ...whole, parts: [{ ...part, folders: [folder('safe', null, 1), folder('inner', 'safe', 0)] }] },
    answer(5, []),
  ]
  await page.api.getNotes()
  const { findListedTitle } = await import('./spaceListing')
  const { setFolderUnlockToken } = await import('@/api/folderUnlock')
  expect(['open', 'secret'].map(findListedTitle)).toEqual(['Title 1', undefined])
  // Only the middle section of the token is filled, with the id of the user who is signed in.
  // Unlocking `safe` is enough to reveal the note in `inner`.
  setFolderUnlockToken('notebook:safe', `.${btoa(JSON.stringify({ userId: 'u1' }))}.`)
  expect(findListedTitle('secret')).toBe('Title 1')
})

it('deletes local copies of notes that the user may no longer read', async () => {
  const page = await openPage()
  server.add({ id: 'plan', userId: 'u2', workspaceId: 'their team', content: 'Salaries' })
  const [own] = answer(5, []).parts
  const shared = { ...own, userId: 'u2', workspaceId: 'their team', notes: [row('plan')] }
  answers = [
    { ...answer(5, [], { isWhole: true }), parts: [own, shared] },
    { ...answer(5, []), parts: [own, shared] },
  ]
  await page.api.getNotes()
  await page.api.getNote('plan')
  // In an answer that isn't whole, a missing note only means that it hasn't changed, so the local
  // copy has to stay.
  answers = [{ ...answer(5, []), parts: [own, { ...shared, notes: [] }] }]
  await page.syncNow()
  expect(await page.getNote('plan')).toMatchObject({ content: 'Salaries' })
  // This listing is whole and lacks the other workspace altogether. Here, absence means that the
  // user has lost access, and the copy must go.
  answers = [answer(6, [], { isWhole: true, rights: 'fewer' }), answer(6, [], { rights: 'fewer' })]
  await page.syncNow()
  expect(await page.getNote('plan')).toBeUndefined()
})

it('deletes local copies of trashed notes once, and again after they were opened', async () => {
  const page = await openPage()
  server.add({ id: 'old', content: 'Text' })
  const trashed = [...row('old').slice(0, 10), 1 << 4, ...row('old').slice(11)] as NoteRow
  answers = [answer(5, [row('old'), row('kept')], { isWhole: true }), answer(5, []), answer(5, [])]
  await page.api.getNotes()
  await page.syncNow()
  expect(await page.getNote('old')).toBeDefined()
  const drop = vi.spyOn(IDBObjectStore.prototype, 'delete')
  // Counts only deletions with this note's key, as other records may be deleted from the same
  // database.
  const dropped = () => drop.mock.calls.filter(([id]) => id === 'old').length
  async function change(mark: number, notes: NoteRow[]): Promise<void> {
    answers = [answer(mark, notes)]
    await page.syncNow()
  }
  await change(6, [trashed])
  await change(7, [row('kept', 2)])
  expect(dropped()).toBe(1)
  // Opening the trashed note stores its text again, so the next change has to delete it a second
  // time: the count goes from 1 to 2.
  await page.api.getNote('old')
  await change(8, [row('kept', 3)])
  expect(dropped()).toBe(2)
  expect(await page.getNote('old')).toBeUndefined()
  drop.mockRestore()
})

it('shows the trash offline from the stored listing, without notes deleted since', async () => {
  const page = await openPage()
  const trashed = (id: string) => [...row(id).slice(0, 10), 1 << 4, ...row(id).slice(11)] as NoteRow
  answers = [answer(5, [row('kept'), trashed('old'), trashed('older')], { isWhole: true }), answer(5, [])]
  await page.api.getNotes()
  server.isDown = true
  // Setting `server.isDown` doesn't affect the stubbed listing, so `fetch` itself is made to fail,
  // with the error type that browsers use for network failures.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  await page.api.deleteNote('older')
  // `toMatchObject` also compares the array's length, so this fails if `older`, whose deletion is
  // still waiting to be sent, is listed.
  expect(await page.api.getNotes({ isTrashed: '1' })).toMatchObject([{ id: 'old', title: 'Title 1' }])
})

it('fetches a complete listing only once on a slow connection', async () => {
  const page = await openPage()
  vi.useFakeTimers({ toFake: ['setTimeout'], shouldAdvanceTime: true })
  try {
    let receiveContent = () => {}
    const arriving = new Promise<void>((resolve) => {
      receiveContent = resolve
    })
    const { fetch } = globalThis
    vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
      // The inner stub records the marker before the response is held back, so `marks` counts
      // requests when they are sent, not when they are answered.
      const response = await fetch(url, init)
      if (url.includes('/knowledge-tree/?')) await arriving
      return response
    })
    answers = [answer(5, [row('kept')], { isWhole: true }), answer(5, []), answer(5, [])]
    const first = page.api.getNotes()
    // Makes sure that the first request is under way before the sync starts. Otherwise the test
    // wouldn't show that the sync waits for it.
    await vi.waitFor(() => expect(marks).toEqual(['']))
    const second = page.syncNow()
    await vi.advanceTimersByTimeAsync(40_000)
    await new Promise((resolve) => setTimeout(resolve, 200))
    expect(marks).toEqual([''])
    receiveContent()
    await Promise.all([first, second])
    expect(marks).toEqual(['', '5', '5'])
  } finally {
    vi.useRealTimers()
  }
})
