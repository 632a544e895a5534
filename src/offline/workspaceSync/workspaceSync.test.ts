/*
 * Runs the whole offline download against an in-memory server that answers through a stubbed
 * `fetch`, and then reads the results from the local store. Most tests fill the server, run
 * `sync`, change something on the server or the device, and run `sync` again. The position in
 * `server.log` serves as the change sequence, so a note has to be altered through `put` or
 * `remove` for the list of changes to mention it. The `before` hook acts in the middle of a run,
 * to break, pause or redirect it. All tests share the one `server` object, which is refilled
 * before each of them.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { OfflineAttachmentDescriptor, OfflineNoteItem } from '@/api/offlineSync'
import type { Note } from '@/api/records'
import { enqueueOfflineWrite } from '../queue/coalesce'
import { getOfflineAttachmentsByNote } from '../store/attachments'
import { setCurrentUser } from '../store/db'
import { getAllNotes, getNote } from '../store/notes'
import { getOfflineStorageStats } from '../store/stats'
import { signIn } from '../testBench'
import { setOfflineSyncUser, startOfflineWorkspaceSync } from './index'
import { getOfflineSyncState } from './progress'
import { clearOfflineWorkspaceCopy, pauseOfflineWorkspaceSync, resumeOfflineWorkspaceSync } from './run'
import { loadOfflineSyncSettings, normalizeOfflineWorkspaceSettings, updateOfflineSyncSettings } from './settings'

/** A server with two workspaces, its change log, and all requests received. */
const server = {
  spaces: {} as Record<string, Map<string, OfflineNoteItem>>,
  log: [] as { space: string; noteId: string }[],
  requests: [] as string[],
  rights: 'all',
  forgets: false,
  /** Runs before each request, and may return a response. */
  before: async (_path: string): Promise<Response | undefined> => undefined,

  // Stores a note and logs the change. The version is one above the stored one, so it is 1 for a
  // new id and 2 after a second `put`. `fields` is spread last and can override anything, while
  // files replace the earlier list: calling it without files removes them from the note.
  put(id: string, fields: Partial<Note> = {}, files: Partial<OfflineAttachmentDescriptor>[] = [], space = 'personal') {
    const version = (server.spaces[space]?.get(id)?.note.version ?? 0) + 1
    const text = { title: id, content: `text of ${id}`, contentText: id }
    const workspaceId = space === 'personal' ? null : space
    server.spaces[space]?.set(id, {
      note: { id, userId: 'me', notebookId: 'nb', workspaceId, version, ...text, ...fields } as Note,
      attachments: files.map((file) => ({
        id: 'f',
        noteId: id,
        filename: 'f',
        mimeType: 'image/png',
        size: 4,
        ...file,
      })),
      attachmentDownloadAllowed: true,
    })
    server.log.push({ space, noteId: id })
  },
  // Only the id is logged. As the note is then missing from its space, `answer` turns that entry
  // into a delete operation.
  remove(id: string, space = 'personal') {
    server.spaces[space]?.delete(id)
    server.log.push({ space, noteId: id })
  },

  answer(path: string, query: URLSearchParams): unknown {
    const space = query.get('workspaceId') ?? ''
    const notes = [...(server.spaces[space]?.values() ?? [])]
    if (path === '/workspaces') return [{ id: 'team', name: 'Team' }]
    if (path.endsWith('/plan')) {
      const accessFingerprint = server.rights
      // The length of the log is the sequence number of the latest change. It counts the entries
      // of both spaces together, so it can be used directly as an index into the log.
      const counts = { noteCount: notes.length, serverSequence: server.log.length }
      return { notebooks: [], tags: [], ...counts, accessFingerprint, resetRequired: false }
    }
    // Pages hold two notes in order of id, and the cursor is the last id sent. With a, b and c,
    // the first page has a and b, three notes remained so `hasMore` is true, and cursor b then
    // gives c alone.
    if (path.endsWith('/snapshot')) {
      const rest = notes.filter(({ note }) => note.id > (query.get('cursor') ?? ''))
      const items = rest.sort((a, b) => (a.note.id < b.note.id ? -1 : 1)).slice(0, 2)
      const snapshotSequence = Number(query.get('snapshotSequence'))
      return { items, hasMore: rest.length > 2, nextCursor: items.at(-1)?.note.id ?? null, snapshotSequence }
    }
    if (path.endsWith('/changes')) {
      // The reset is reported for one request only. If the flag stayed set, the download that
      // follows the reset would be told to start over again.
      const resetRequired = server.forgets
      server.forgets = false
      // Slicing has to come before filtering, because `after` counts the entries of all spaces. A
      // note that changed twice is listed twice, both times in its present state.
      const changed = server.log.slice(Number(query.get('after'))).filter((entry) => entry.space === space)
      const items = changed.map(({ noteId }) => server.spaces[space]?.get(noteId) ?? { operation: 'delete', noteId })
      return { items, nextSequence: server.log.length, hasMore: false, resetRequired }
    }
    return {}
  },
}

/**
 * Requests are recorded before they are answered, so one that fails is counted too, and the
 * `before` hook already sees the current one in this number.
 */
const snapshots = () => server.requests.filter((path) => path.includes('snapshot')).length
const sync = (force = true) => startOfflineWorkspaceSync({ force })
const ids = async () => (await getAllNotes()).map(({ id }) => id).sort()
const kept = async (noteId: string) => (await getOfflineAttachmentsByNote(noteId)).map(({ id }) => id)

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  signIn('me')
  // The properties are replaced on the same object, since the stubbed `fetch` and the helpers
  // above hold on to `server` itself.
  Object.assign(server, { spaces: { personal: new Map(), team: new Map() }, log: [], requests: [], rights: 'all' })
  server.before = async () => undefined
  vi.stubGlobal('fetch', async (address: string, { signal }: RequestInit = {}) => {
    const { pathname, searchParams } = new URL(address, 'http://localhost')
    const path = pathname.replace('/api', '')
    server.requests.push(path)
    const given = await server.before(path)
    // The signal is checked after the hook has run. A hook that pauses the run or switches the
    // user thereby makes the request fail as an aborted `fetch` does.
    signal?.throwIfAborted()
    if (given) return given
    // The body is 4 bytes long, which matches the default size that `put` announces. The storage
    // limits in the tests below are calculated with this number.
    if (path.startsWith('/attachments/')) return new Response('file', { headers: { 'Content-Type': 'image/png' } })
    const headers = { 'Content-Type': 'application/json' }
    return new Response(JSON.stringify(server.answer(path, searchParams)), { headers })
  })
  // Selecting nobody first makes 'me' a real change of user, even if the previous test ended with
  // the same one.
  for (const select of [setOfflineSyncUser, setCurrentUser]) {
    select(null)
    select('me')
  }
  updateOfflineSyncSettings({ enabled: true })
})

it('replaces invalid settings', () => {
  // Numbers are brought into range and rounded down: '0' becomes 1, 5000 becomes 1440 and 2.9
  // becomes 2. Values that can't be used are replaced, such as 'often' by 5 and a negative size by
  // 5368709120 (5 × 1024³). A size of null becomes 0, which means no limit at all, as the test of
  // the limit shows.
  const cases: [object, object][] = [
    [{ intervalMinutes: '0' }, { intervalMinutes: 1 }],
    [{ intervalMinutes: 5000 }, { intervalMinutes: 1440 }],
    [{ intervalMinutes: 2.9 }, { intervalMinutes: 2 }],
    [{ intervalMinutes: 'often' }, { intervalMinutes: 5 }],
    [{ maxAttachmentBytes: -1 }, { maxAttachmentBytes: 5368709120 }],
    [{ maxAttachmentBytes: 1.7 }, { maxAttachmentBytes: 1 }],
    [{ maxAttachmentBytes: null }, { maxAttachmentBytes: 0 }],
    [{ workspaceIds: ['a', '', 'a', 3] }, { workspaceIds: ['a'] }],
    [{ workspaceMode: 'SELECTED' }, { workspaceMode: 'all' }],
    [{ attachmentMode: 'some' }, { attachmentMode: 'images', enabled: false }],
  ]
  for (const [given, expected] of cases) expect(normalizeOfflineWorkspaceSettings(given)).toMatchObject(expected)
})

// The number of snapshot requests tells both ways of downloading apart: it must not grow in the
// second run, which has to learn everything from the change log.
it('downloads all notes once, then only changes', async () => {
  for (const id of ['a', 'b', 'c']) server.put(id)
  server.put('d', {}, [], 'team')
  expect(await sync()).toMatchObject({ state: 'ready', lastError: null })
  expect(await ids()).toEqual(['a', 'b', 'c', 'd'])
  expect((await getNote('c'))?.content).toBe('text of c')

  const before = snapshots()
  server.put('a', { content: 'newer' })
  server.remove('b')
  // The note was moved to the other workspace, whose changes may be applied before or after.
  server.remove('c')
  // The id stays the same, so the delete logged for the personal space must not take away the copy
  // that belongs to the team.
  server.put('c', {}, [], 'team')
  await sync()
  expect(snapshots()).toBe(before)
  expect(await ids()).toEqual(['a', 'c', 'd'])
  expect((await getNote('a'))?.content).toBe('newer')

  // Not forced, and the interval hasn't passed.
  const asked = server.requests.length
  await sync(false)
  expect(server.requests).toHaveLength(asked)
})

it.each([
  ['rights have changed', () => Object.assign(server, { rights: 'less' })],
  ['the server no longer has the changes', () => Object.assign(server, { forgets: true })],
  ['a workspace is no longer selected', () => updateOfflineSyncSettings({ workspaceMode: 'selected' })],
])('compares all notes again when %s', async (_, happen) => {
  for (const id of ['a', 'b']) server.put(id)
  server.put('d', {}, [], 'team')
  await sync()
  // Deleted directly and not through `remove`, so the log has no entry for it. Only a comparison
  // with the full list of notes can reveal that b is gone.
  server.spaces.personal?.delete('b')
  happen()
  await sync()
  // The last case selects no workspace by id, so the team's note d has to disappear together with
  // b.
  const hasTeam = loadOfflineSyncSettings().workspaceMode === 'all'
  expect(await ids()).toEqual(hasTeam ? ['a', 'd'] : ['a'])
})

it('continues an interrupted download without missing anything', async () => {
  for (const id of ['a', 'b', 'c', 'd', 'e', 'f']) server.put(id)
  server.before = async (path) => {
    // The third page request fails the way `fetch` does without a connection. By then the pages a,
    // b and c, d are stored, and e, f is missing.
    if (path.endsWith('/snapshot') && snapshots() === 3) throw new TypeError('Failed to fetch')
    return undefined
  }
  expect(await sync()).toMatchObject({ state: 'error' })
  expect(await ids()).toEqual(['a', 'b', 'c', 'd'])
  // The log had 6 entries when the download began, and these three changes become entries 7 to 9.
  // The pages with a and b aren't requested again, so their changes arrive only if the second run
  // asks for everything after the sequence of the first, not after the current one.
  server.remove('a')
  server.put('b', { content: 'newer' })
  server.remove('f')
  await sync()
  // The last page of this workspace, and the only one of the other.
  expect(snapshots()).toBe(5)
  expect(await ids()).toEqual(['b', 'c', 'd', 'e'])
  expect((await getNote('b'))?.content).toBe('newer')
})

it('does not change notes with unsent changes, including those made during the run', async () => {
  for (const id of ['a', 'b', 'c']) server.put(id)
  await sync()
  for (const id of ['a', 'b', 'c']) server.put(id, { content: 'from elsewhere' })
  server.remove('b')
  const write = (noteId: string) =>
    enqueueOfflineWrite({
      type: 'updateNote',
      noteId,
      url: `/notes/${noteId}`,
      method: 'PUT',
      body: { content: 'mine' },
    })
  // The writes are queued while the list of changes is being requested, so the run can't know of
  // them when it starts. It has to look at the queue again when it applies the changes.
  server.before = async (path) => {
    if (path.endsWith('/changes')) for (const id of ['a', 'b']) write(id)
    return undefined
  }
  await sync()
  // a keeps its local text and b survives its removal on the server, because both have a queued
  // write. c has none and is updated.
  expect(await Promise.all(['a', 'b', 'c'].map(async (id) => (await getNote(id))?.content))).toEqual([
    'text of a',
    'text of b',
    'from elsewhere',
  ])
  // Clearing the copy also spares the notes with queued writes, as the user's text would otherwise
  // be lost before it is sent.
  await clearOfflineWorkspaceCopy()
  expect(await ids()).toEqual(['a', 'b'])
})

it('keeps a file as long as one of its notes needs it', async () => {
  // Only images are downloaded in the default mode, so the film is never stored. The shared file
  // is listed by both notes under one id.
  server.put('a', {}, [{ id: 'shared' }, { id: 'film', mimeType: 'video/mp4' }])
  server.put('b', {}, [{ id: 'shared' }])
  await sync()
  expect([await kept('a'), await kept('b')]).toEqual([['shared'], ['shared']])
  server.remove('a')
  await sync()
  expect(await kept('b')).toEqual(['shared'])
  // Without files in the new version, the last reference to the shared file is gone, and the file
  // is deleted with it.
  server.put('b')
  await sync()
  expect(await getOfflineStorageStats()).toMatchObject({ attachmentCount: 0 })
})

it('stays below the limit, and never deletes a file that was just downloaded', async () => {
  // With 4 bytes per file, two fit below 9 and a third would make 12. The file of 10 bytes can't
  // fit even alone, which leaves three files to report.
  updateOfflineSyncSettings({ maxAttachmentBytes: 9 })
  for (const id of ['1', '2', '3', '4']) server.put(id, {}, [{ id }])
  server.put('5', {}, [{ id: 'large', size: 10 }])
  const { lastError } = await sync()
  expect(lastError).toContain('3')
  const fetched = () => server.requests.filter((path) => path.startsWith('/attachments')).length
  expect(fetched()).toBe(2)
  // A second run must neither request the stored files again nor exchange them for the ones left
  // out. Otherwise each run would download files only to delete others.
  await sync()
  expect(fetched()).toBe(2)
  expect(await getOfflineStorageStats()).toMatchObject({ attachmentCount: 2, attachmentBytes: 8 })
  // A lower limit also applies to what is stored already: 8 bytes are reduced to 4, so one file
  // has to go.
  updateOfflineSyncSettings({ maxAttachmentBytes: 4 })
  await sync()
  expect(await getOfflineStorageStats()).toMatchObject({ attachmentCount: 1 })
  updateOfflineSyncSettings({ maxAttachmentBytes: 0 })
  expect(await sync()).toMatchObject({ lastError: null })
  expect(await getOfflineStorageStats()).toMatchObject({ attachmentCount: 5 })
})

// A file that can't be saved doesn't fail the run, which ends as ready with a message that counts
// the files. Notes that can't be saved make it an error, and that message has no number, hence the
// empty count.
it.each([
  ['offlineAttachments', 'ready', '3'],
  ['notes', 'error', ''],
])('reports that the device has no more room for %s', async (full, state, count) => {
  for (const id of ['a', 'b', 'c']) server.put(id, {}, [{ id }])
  const put = IDBObjectStore.prototype.put
  // Only the named store refuses to write, and the others go through the original `put`. A plain
  // function is needed because `this` is the store being written to.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, value, key) {
    if (this.name === full) throw new DOMException('full', 'QuotaExceededError')
    return put.call(this, value, key)
  })
  const ended = await sync()
  // This gives the device room again, so that the last run can succeed. The stubbed `fetch` stays
  // in place, as `restoreAllMocks` doesn't undo `stubGlobal`.
  vi.restoreAllMocks()
  expect(ended.state).toBe(state)
  expect(ended.lastError).toMatch(new RegExp(`device is full.*${count}`))
  expect(await sync()).toMatchObject({ state: 'ready', lastError: null })
})

it('stops without an error when it is paused, and continues later', async () => {
  for (const id of ['a', 'b', 'c']) server.put(id, {}, [{ id }])
  server.before = async (path) => {
    // Pausing during a file request leaves the notes stored and the files unfinished. The hook has
    // to be replaced before the download is resumed, or the next file would pause it again.
    if (path.startsWith('/attachments')) pauseOfflineWorkspaceSync()
    return undefined
  }
  await sync()
  expect(getOfflineSyncState()).toMatchObject({ state: 'paused', lastError: null })
  server.before = async () => undefined
  resumeOfflineWorkspaceSync()
  await sync()
  expect(getOfflineSyncState()).toMatchObject({ state: 'ready' })
  expect(await getOfflineStorageStats()).toMatchObject({ cachedNotes: 3, attachmentCount: 3 })
})

it('keeps the data of different users separate', async () => {
  server.put('a')
  server.before = async (path) => {
    if (path.endsWith('/snapshot')) {
      // The user changes while a page for 'me' is on its way. Its notes must not be written to the
      // store of 'you', and the progress shown must not be that of the earlier run.
      setOfflineSyncUser('you')
      setCurrentUser('you')
    }
    return undefined
  }
  await sync()
  expect(await ids()).toEqual([])
  expect(getOfflineSyncState()).toMatchObject({ state: 'idle', totalNotes: 0 })
})

// The last value tells whether a run that isn't forced tries again at once. Faults of the
// connection are retried without waiting for the interval, while a refusal by the server has to
// wait for it.
it.each([
  ['the connection is broken', new TypeError('Failed to fetch'), true],
  ['a request takes too long', new DOMException('too late', 'AbortError'), true],
  ['the server refuses', new Response('{"error":"no"}', { status: 403 }), false],
])('reports an error when %s, and retries automatically', async (_, fault, isSoon) => {
  server.put('a')
  server.before = async (path) => {
    if (!path.endsWith('/snapshot')) return undefined
    // The body of a response can be read only once, so each request gets its own copy.
    if (fault instanceof Response) return fault.clone()
    throw fault
  }
  expect(await sync()).toMatchObject({ state: 'error', lastError: expect.any(String) })
  server.before = async () => undefined
  // The server answers normally by now. If the state is still 'error', this run didn't ask it
  // again.
  expect(await sync(false)).toMatchObject({ state: isSoon ? 'ready' : 'error' })
  expect(await sync()).toMatchObject({ state: 'ready' })
})
