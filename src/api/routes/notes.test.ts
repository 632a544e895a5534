/*
 * Checks which requests the route functions send and how they turn answers into results, without a
 * network. Each test runs against one shared mock in place of the global `fetch`, then reads the
 * recorded calls back as addresses or bodies. The current workspace is module state that nothing
 * here resets, so tests that depend on it set it first. Registered services and the stubbed global
 * are undone after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { isServerOffline } from '@/lib/serverOffline'
import { apiServices, type LocalNote, registerApiServices } from '../services'
import { setCurrentWorkspace } from '../session'
import { notebookRoutes } from './notebooks'
import { noteRoutes } from './notes'
import { siteRoutes } from './site'
import { tagRoutes } from './tags'

const server = vi.fn<typeof fetch>()
/**
 * Mocks call this inside a function, so that every request gets a new `Response`: a body can be
 * read only once.
 */
const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status })
/**
 * Without a recorded call this gives the text 'undefined', so a comparison fails instead of
 * throwing.
 */
const sent = (call = 0) => String(server.mock.calls[call]?.[0]).replace('/api', '')
const sentBody = (call = 0) => JSON.parse(String(server.mock.calls[call]?.[1]?.body))

beforeEach(() => {
  vi.stubGlobal('fetch', server)
  // The reset also drops recorded calls, so call indexes start at 0 in each test.
  server.mockReset().mockImplementation(async () => json([]))
})

afterEach(() => {
  vi.unstubAllGlobals()
  // Removes the services in place, so that offline readers registered by one test don't answer in
  // the next.
  for (const name of Object.keys(apiServices())) delete (apiServices() as Record<string, unknown>)[name]
})

// Each row holds the current workspace, the expected address and the call. A workspace in the
// query wins over the current one. Tag ids are sent sorted, so ['b', 'a'] becomes `a%2Cb`, and an
// empty search text still sends `q=`.
it.each([
  ['personal', '/notes', () => noteRoutes.getNotes({})],
  ['team', '/notes?notebookId=b%2F1&workspaceId=team', () => noteRoutes.getNotes({ notebookId: 'b/1' })],
  ['team', '/notes?workspaceId=personal', () => noteRoutes.getNotes({ workspaceId: 'personal' })],
  ['personal', '/notes/trash/summary', () => noteRoutes.getTrashSummary()],
  ['team', '/notes/trash/summary?workspaceId=team', () => noteRoutes.getTrashSummary()],
  ['team', '/notebooks?workspaceId=other', () => notebookRoutes.getNotebooks('other')],
  ['team', '/notebooks', () => notebookRoutes.getNotebooks('personal')],
  ['personal', '/notes?tagIds=a%2Cb&tagMode=and', () => tagRoutes.getNotesWithTags(['b', 'a'])],
  ['personal', '/search?q=', () => noteRoutes.search('')],
  ['personal', '/notes/a%2Fb/headings', () => noteRoutes.getNoteHeadings('a/b')],
])('in the workspace %s, requests %s', async (workspace, address, call) => {
  setCurrentWorkspace(workspace)
  await call()
  expect(sent()).toBe(address)
})

it('creates notebooks in the given workspace, or in the current one', async () => {
  setCurrentWorkspace('team')
  await notebookRoutes.createNotebook({ name: 'A' })
  // null counts as a given workspace: it is sent as null and not replaced by 'team'.
  await notebookRoutes.createNotebook({ name: 'A', workspaceId: null })
  expect([sentBody(0).workspaceId, sentBody(1).workspaceId]).toEqual(['team', null])
})

it('adds an id to new notes without one', async () => {
  for (const id of [undefined, undefined, 'mine']) await noteRoutes.createNote({ notebookId: 'b', id })
  const [first, second, third] = [0, 1, 2].map((call) => sentBody(call).id)
  expect(first).toMatch(/^[\da-f-]{36}$/)
  expect(second).not.toBe(first)
  expect(third).toBe('mine')
})

it('sends no request for an empty picker search, and returns only the fields that pickers use', async () => {
  // Must run before the search below, since it expects that `fetch` wasn't called at all.
  await expect(noteRoutes.searchNotes('  ')).resolves.toEqual([])
  expect(server).not.toHaveBeenCalled()
  const hit = { id: 'n', title: 'T', notebookId: 'b', updatedAt: '', snippet: 'x' }
  // Covers the answer that wraps its hits in `items`. It holds three hits for a limit of 2, so the
  // client has to cut the list.
  server.mockImplementation(async () => json({ items: [hit, hit, hit] }))
  const { snippet, ...pick } = hit
  await expect(noteRoutes.searchNotes(' a ', 2)).resolves.toEqual([pick, pick])
})

it('while offline, lists the stored notes of the workspace, newest first and without content', async () => {
  // The id doubles as `updatedAt`, so the ids in a result show its sort order.
  const note = (id: string, own: object) => ({ id, updatedAt: id, content: 'text', __detailCached: true, ...own })
  registerApiServices({
    // Goes straight to the local reader, so the network reader never runs.
    readWithOfflineFallback: (_network, local) => local(),
    getAllNotes: async () =>
      [
        note('1', { isTrashed: 0 }),
        note('2', { isTrashed: 1 }),
        note('3', { workspaceId: 'team' }),
        note('4', { isFavorite: 1 }),
      ] as LocalNote[],
  })
  setCurrentWorkspace('team')
  const list = async (query: Parameters<typeof noteRoutes.getNotes>[0]) =>
    (await noteRoutes.getNotes({ workspaceId: 'personal', ...query })).map(({ id }) => id)
  // Note 2 is in the trash and note 3 belongs to 'team'. Notes without a workspace count as
  // personal, which leaves 4 and 1.
  expect(await list({})).toEqual(['4', '1'])
  expect(await list({ isTrashed: '1' })).toEqual(['2'])
  expect(await list({ isFavorite: '1' })).toEqual(['4'])
  expect(await list({ dateFrom: '2026-05-01', dateTo: '2026-05-01' })).toEqual([])
  // Without a query, the current workspace applies. Comparing whole objects shows that `content`
  // and `__detailCached` are gone.
  expect(await noteRoutes.getNotes()).toEqual([{ id: '3', updatedAt: '3', workspaceId: 'team' }])
})

it('uses the default settings if the server responds with an error', async () => {
  server.mockImplementation(async () => json({}, 500))
  await expect(siteRoutes.getSiteSettingsPublic()).resolves.toMatchObject({ site_title: 'sorna-note' })
  await expect(siteRoutes.getLatestRelease()).resolves.toEqual({ available: false, reason: 'HTTP 500' })
  // Now no answer arrives at all: the settings call rejects, while the release call still resolves
  // with a reason.
  server.mockRejectedValue(new TypeError('refused'))
  await expect(siteRoutes.getSiteSettingsPublic()).rejects.toThrow('connection failed')
  await expect(siteRoutes.getLatestRelease()).resolves.toEqual({
    available: false,
    reason: 'Network connection failed',
  })
})

it('repeats a reorder request after a lost response, before it sends the next one', async () => {
  vi.useFakeTimers()
  server.mockRejectedValueOnce(new TypeError('Failed to fetch')).mockImplementation(async () => json({ success: true }))
  const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id }))
  const place = (...ids: string[]) => ids.map((id, sortOrder) => ({ id, sortOrder }))
  const first = noteRoutes.reorderNotes(place('b', 'a', 'c'), [a, b, c] as { id: string }[])
  // Sent without awaiting the first request. Its merge base is the order that the first one sets:
  // b, a, c.
  const next = noteRoutes.reorderNotes(place('c', 'b', 'a'), [b, a, c] as { id: string }[])
  await vi.runAllTimersAsync()
  await expect(Promise.all([first, next])).resolves.toEqual([{ success: true }, { success: true }])
  const orders = server.mock.calls.map((_, call) =>
    sentBody(call)
      .items.map(({ id }: { id: string }) => id)
      .join(''),
  )
  // The first 'bac' is lost and repeated, and 'cba' waits until the repeat has succeeded.
  expect(orders).toEqual(['bac', 'bac', 'cba'])

  // While the server is offline, it fails at once.
  isServerOffline.set(true)
  // Every call fails from here on. The fake timers aren't advanced again, so a repeat that waited
  // for a timer would leave the promise unsettled.
  server.mockRejectedValue(new TypeError('Failed to fetch'))
  await expect(noteRoutes.reorderNotes(place('a'), [])).rejects.toThrow('broke before the server answered')
  isServerOffline.set(false)
  vi.useRealTimers()
})
