/*
 * Tests how `apiRequest` treats responses, expired sessions, broken or silent connections, and
 * note writes made while offline. `server` replaces `fetch`, and its recorded calls show how often
 * a request was sent and with which headers. Features outside the request code come in through the
 * `apiServices` registry, which `offlineStore` fills for the tests that need it. Registry,
 * connection id and page address are shared by all tests, so `afterEach` resets them. Tests of
 * time limits use fake timers and attach their expectations before they advance the clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { isServerOffline } from '@/lib/serverOffline'
import { broadcastLogout } from './logout'
import { requestJson } from './plainRequest'
import { realtimeClient } from './realtime'
import type { Note } from './records'
import { apiRequest } from './request'
import { fetchPublic, guestRequest } from './routeHelpers'
import { type ApiServices, apiServices, type OfflineWrite, registerApiServices } from './services'
import { wasSessionEnded } from './session'

// Vitest moves this call above the imports, so the request code gets the mock as well. The import
// below fetches the same mock for the tests to control.
vi.mock('@/platform/nativeHttp', () => ({ sendNativeHttp: vi.fn() }))
const { sendNativeHttp } = await import('@/platform/nativeHttp')

/**
 * A body can be read once. Where several calls are answered, use `mockImplementation` with a new
 * response for each, not one shared value.
 */
const json = (body: unknown, status = 200) =>
  new Response(JSON.stringify(body), { status, headers: { 'content-type': 'application/json' } })

const server = vi.fn<typeof fetch>()
/**
 * `call` counts from 0 and includes automatic repeats, so the second attempt of the first request
 * is call 1.
 */
const sentHeaders = (call: number) => server.mock.calls[call]?.[1]?.headers as Record<string, string>

/** Never responds; rejects when it is aborted. */
const silence: typeof fetch = (_url, init) =>
  new Promise((_resolve, reject) => {
    // Real `fetch` rejects in this way too. Without it, a request that reached its time limit
    // would hang in the test.
    init?.signal?.addEventListener('abort', () => reject(new DOMException('aborted', 'AbortError')))
  })

/**
 * Registers a small offline store that accepts writes to `/notes` and `/notes/<id>`, but not to
 * deeper paths. Returns its own mocks, not those in `own`: a function that a test overrides must
 * be observed through the test's own reference.
 */
function offlineStore(own: Partial<ApiServices> = {}) {
  const store = {
    shouldQueueOffline: (path: string, method: string, error: unknown) =>
      method !== 'GET' &&
      /^\/notes(\/[^/]+)?$/.test(path) &&
      (error instanceof TypeError || (error as { status?: number }).status! >= 500),
    // The path can be ignored here, because `shouldQueueOffline` has its own check of it.
    classifyNoteWrite: (_path: string, method: string) =>
      (({ POST: 'createNote', PUT: 'updateNote', DELETE: 'deleteNote' }) as const)[method as 'POST'],
    enqueueOfflineWrite: vi.fn((_write: OfflineWrite) => true),
    cacheNoteContent: vi.fn(async (_note: Note) => {}),
    removeQueuedWritesForNotes: vi.fn((_noteIds: string[]) => 0),
  }
  registerApiServices({ ...store, ...own })
  return store
}

beforeEach(() => {
  vi.stubGlobal('fetch', server)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  server.mockReset()
  // The registry is one shared object, so its entries are deleted one by one. A store left behind
  // would queue writes in later tests that expect them to fail.
  for (const name of Object.keys(apiServices())) delete (apiServices() as Record<string, unknown>)[name]
  window.__sornaGetConnectionId = undefined
  history.replaceState(null, '', '/')
})

// Each of these functions is an entry point of its own, so each must add the header.
it.each([
  ['apiRequest', () => apiRequest('/x')],
  ['requestJson', () => requestJson('/x')],
  ['guestRequest', () => guestRequest('/x', { failure: String })],
  ['fetchPublic', () => fetchPublic('/x')],
])('%s sends the device’s time zone', async (_name, ask) => {
  server.mockResolvedValueOnce(json({}))
  await ask()
  expect(sentHeaders(0)).toMatchObject({ 'X-Time-Zone': Intl.DateTimeFormat().resolvedOptions().timeZone })
})

describe('responses', () => {
  it('returns the parsed body, or throws an error with all fields that callers read', async () => {
    server.mockResolvedValueOnce(json({ id: 'n' }))
    await expect(apiRequest('/notes/n')).resolves.toEqual({ id: 'n' })
    server.mockResolvedValueOnce(json({ error: 'stale', code: 'VERSION_CONFLICT', currentVersion: 7 }, 409))
    await expect(apiRequest('/notes/n', { method: 'PUT' })).rejects.toMatchObject({
      message: 'stale',
      status: 409,
      code: 'VERSION_CONFLICT',
      currentVersion: 7,
    })
    // The body isn't JSON and has no `error` field, so the message is made from the status.
    server.mockResolvedValueOnce(new Response('oops', { status: 500 }))
    await expect(apiRequest('/x')).rejects.toThrow('Request failed: 500')
  })

  // Columns: body, content type, message. The excerpt in the message has its white space
  // collapsed, and an empty type is reported as "unknown". An empty body fails even with the right
  // type.
  it.each([
    [
      '<html>  a\n page',
      'text/html',
      'Expected JSON from /api/x but got text/html (status=200). Body[0..200]: <html> a page',
    ],
    ['', '', 'Expected JSON from /api/x but got unknown (status=200). Body[0..200]: '],
    ['', 'application/json', 'Invalid JSON from /api/x (status=200, ct=application/json). Body[0..200]: '],
  ])('rejects a successful response with the body %j of type %j', async (body, type, message) => {
    server.mockResolvedValueOnce(new Response(Buffer.from(body), { headers: { 'content-type': type } }))
    await expect(apiRequest('/x')).rejects.toThrow(message)
  })
})

describe('the end of a session', () => {
  const signIn = (token: string) => localStorage.setItem('sorna-token', token)
  const token = () => localStorage.getItem('sorna-token')

  // Columns: status, code, page, and the token left afterwards. A 401 signs the user out whatever
  // its code, a 403 only with a code that concerns the token. On a shared notebook's page, even a
  // 401 leaves the token alone.
  it.each([
    [401, 'ANYTHING', '/', null],
    [403, 'TOKEN_REVOKED', '/', null],
    [403, 'SUDO_REQUIRED', '/', 'old'],
    [401, 'ANYTHING', '/notebook-share/x', 'old'],
  ])('after %i %s on %s, the token is %j', async (status, code, page, left) => {
    vi.spyOn(console, 'error').mockImplementation(() => {}) // jsdom can't reload the page
    history.replaceState(null, '', page)
    signIn('old')
    server.mockImplementation(async () => json({ error: 'no', code }, status))
    await expect(apiRequest('/notes')).rejects.toMatchObject({ message: 'no', status })
    expect(token()).toBe(left)
  })

  it('ends if the browser deletes the site’s data, and not once more after signing out', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {}) // jsdom can't reload the page
    // The answer depends on the header: 200 with a token, 401 without one. So the second request
    // in `isEndedBy` fails just because `end` has removed the token.
    server.mockImplementation(async (_url, init) =>
      json({}, new Headers(init?.headers).has('Authorization') ? 200 : 401),
    )
    const isEndedBy = async (end: () => unknown) => {
      signIn('old')
      await apiRequest('/notes')
      await end()
      // The 401 is expected. What counts is whether it was recorded as a lost session.
      await apiRequest('/notes').catch(() => {})
      return wasSessionEnded()
    }
    expect(await isEndedBy(() => localStorage.clear())).toBe(true)
    // Runs after the case above, so it also shows that the earlier result doesn't stick.
    expect(await isEndedBy(() => broadcastLogout('user_logout'))).toBe(false)
  })

  it('keeps a new session if the 401 belongs to the previous token', async () => {
    signIn('old')
    server.mockImplementationOnce(async () => {
      // The token changes while the request is under way, as when another tab signs in. The 401
      // answers the old token and must not remove the new one.
      signIn('new')
      return json({}, 401)
    })
    await expect(apiRequest('/notes')).rejects.toMatchObject({ message: 'Not signed in', status: 401 })
    expect(token()).toBe('new')
  })
})

describe('network failures', () => {
  it('omits the connection id once a request has only succeeded without it', async () => {
    window.__sornaGetConnectionId = () => 'c1'
    server.mockRejectedValueOnce(new TypeError('Failed to fetch')).mockImplementation(async () => json({}))
    await apiRequest('/tags')
    await apiRequest('/tags')
    // Call 0 fails with the id and call 1 repeats it without. That success makes the next request,
    // call 2, omit the id from the start.
    expect([0, 1, 2].map((call) => sentHeaders(call)['X-Connection-Id'])).toEqual(['c1', undefined, undefined])
  })

  it('keeps the connection id after a network failure, and doesn’t repeat a PATCH', async () => {
    window.__sornaGetConnectionId = () => 'c1'
    server.mockImplementation(async () => json({}))
    // This success with the id comes first and proves that the header isn't what breaks the
    // connection. The repeat after the next failure therefore keeps it.
    await apiRequest('/tags')
    const breakOnce = () => server.mockRejectedValueOnce(new TypeError('Failed to fetch'))
    breakOnce()
    await apiRequest('/tags')
    breakOnce()
    await expect(apiRequest('/tasks/1', { method: 'PATCH', body: '{}' })).rejects.toThrow('connection broke')
    // Four calls: the first read, the failed read, its repeat, and a single PATCH. A repeated
    // PATCH would be a fifth.
    expect(server.mock.calls.map((_, call) => sentHeaders(call)['X-Connection-Id'])).toEqual(['c1', 'c1', 'c1', 'c1'])
  })

  it('extends the time limit while a long response arrives, and aborts a stalled one', async () => {
    vi.useFakeTimers()
    /** Sends a chunk every 50 seconds, then ends or stalls. */
    const arriving =
      (pieces: string[], ends: boolean): typeof fetch =>
      async (_url, init) => {
        const body = new ReadableStream<Uint8Array>({
          start(stream) {
            // The headers have already arrived, so an abort must break the body. Otherwise the
            // stalled read would never end.
            init?.signal?.addEventListener('abort', () => stream.error(new DOMException('aborted', 'AbortError')))
            pieces.forEach((piece, index) => {
              setTimeout(() => stream.enqueue(new TextEncoder().encode(piece)), (index + 1) * 50_000)
            })
            // One millisecond after the last chunk, so that the stream isn't closed before it.
            if (ends) setTimeout(() => stream.close(), pieces.length * 50_000 + 1)
          },
        })
        return new Response(body, { headers: { 'content-type': 'application/json' } })
      }
    server.mockImplementationOnce(arriving(['[1,', '2,', '3]'], true)).mockImplementationOnce(arriving(['[1,'], false))
    const whole = expect(apiRequest('/export/notes')).resolves.toEqual([1, 2, 3])
    const stopped = expect(apiRequest('/export/notes')).rejects.toMatchObject({ name: 'AbortError' })
    // The first response takes 150 seconds with gaps of 50. The second stalls after 50, which
    // leaves 150 seconds for its time limit to pass.
    await vi.advanceTimersByTimeAsync(200_000)
    await whole
    await stopped
  })

  it('repeats reads that are stuck on a dead connection after the WebSocket has reconnected', async () => {
    vi.useFakeTimers()
    server
      .mockImplementationOnce(silence)
      .mockImplementationOnce(silence)
      .mockImplementation(async () => json({ id: 'n' }))
    // The order matters: the read takes the first silent answer and the write the second. The
    // third answer is for the repeated read.
    const [read, written] = [apiRequest('/notes/n'), apiRequest('/tasks/t', { method: 'PUT', body: '{}' })]
    const unanswered = expect(written).rejects.toThrow()
    await vi.advanceTimersByTimeAsync(6000)
    realtimeClient.emit('open', {})
    await vi.advanceTimersByTimeAsync(1000)
    await expect(read).resolves.toEqual({ id: 'n' })
    await vi.advanceTimersByTimeAsync(30_000)
    await unanswered
    // Two original requests and one repeat. The write isn't sent again, since the server may have
    // carried it out already, and it fails at its time limit.
    expect(server).toHaveBeenCalledTimes(3)
  })

  it('queues a note write after a timeout; other writes and aborted ones fail', async () => {
    vi.useFakeTimers()
    const { enqueueOfflineWrite } = offlineStore()
    server.mockImplementation(silence)
    const saved = apiRequest('/notes/n1', { method: 'PUT', body: '{"title":"T","version":3}' })
    const renamed = apiRequest('/notebooks/b', { method: 'PUT', body: '{}' })
    const failed = expect(renamed).rejects.toMatchObject({ name: 'AbortError' })
    const caller = new AbortController()
    // The path could be queued, but the caller gave up this write, so it must neither be stored
    // nor reported as saved.
    const left = apiRequest('/notes/n2', { method: 'PUT', body: '{}', signal: caller.signal })
    const aborted = expect(left).rejects.toMatchObject({ name: 'AbortError' })
    caller.abort()
    await vi.advanceTimersByTimeAsync(30_000)
    // The caller gets a note built from the request body, as if the server had saved it.
    await expect(saved).resolves.toMatchObject({ id: 'n1', title: 'T', version: 3 })
    await Promise.all([failed, aborted])
    expect(enqueueOfflineWrite.mock.calls).toEqual([
      [
        {
          type: 'updateNote',
          noteId: 'n1',
          url: '/notes/n1',
          method: 'PUT',
          body: { title: 'T', version: 3 },
          why: 'timeout',
        },
      ],
    ])
  })

  it('while offline, fails soon only for writes that are stored here and idempotent', async () => {
    vi.useFakeTimers()
    offlineStore()
    server.mockImplementation(silence)
    isServerOffline.set(true)
    // Contains the names of idempotency fields, but inside a string value. `/favorites` must not
    // be taken for idempotent because of them.
    const text = JSON.stringify({ clientKey: 'a', step: 'b' })
    const writes: [path: string, body: object, isOver: boolean][] = [
      ['/notes', { id: 'n1', title: 'Queued' }, true],
      ['/tasks', { title: 'Kept', clientKey: 'k1' }, true],
      ['/habits/h1/checkins', { step: 'here 1' }, true],
      ['/tasks/t1', { titleStep: 'here 2' }, true],
      ['/notebooks', { name: 'Not idempotent' }, false],
      ['/favorites', { text }, false],
    ]
    const over = new Set<string>()
    for (const [path, body] of writes) {
      // Serves for success and failure alike: the test asks whether a request has ended, not how.
      const end = () => over.add(path)
      apiRequest(path, { method: 'POST', body: JSON.stringify(body) }).then(end, end)
    }
    await vi.advanceTimersByTimeAsync(1000)
    // Reset before the expectation, so that a failed test doesn't leave the flag set for the next
    // ones.
    isServerOffline.set(false)
    expect([...over]).toEqual(writes.flatMap(([path, , isOver]) => (isOver ? path : [])))
  })

  it('falls back to the native HTTP client in the phone app, for reads only', async () => {
    vi.stubGlobal('Capacitor', { isNativePlatform: () => true })
    vi.mocked(sendNativeHttp).mockResolvedValueOnce({ status: 200, headers: {}, data: { id: 'n' } })
    server.mockRejectedValue(new TypeError('Load failed'))
    await expect(apiRequest('/notes/n')).resolves.toEqual({ id: 'n' })
    // A write gets no second attempt through the native client, as the first may have reached the
    // server.
    await expect(apiRequest('/notes/n', { method: 'PUT' })).rejects.toThrow('connection broke')

    // The native client has no time limit of its own.
    vi.useFakeTimers()
    // Never settles, so the time limit has to come from the request code. Fake timers start just
    // before this, and the steps above run in real time.
    vi.mocked(sendNativeHttp).mockReturnValueOnce(new Promise(() => {}))
    const unanswered = expect(apiRequest('/notes/n')).rejects.toThrow('Network connection failed')
    await vi.advanceTimersByTimeAsync(20_000)
    await unanswered
  })
})

describe('a note written offline', () => {
  beforeEach(() => {
    vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    // The middle part of the token holds the user's id, which becomes the `userId` of a note
    // created offline.
    localStorage.setItem('sorna-token', `h.${btoa('{"userId":"u1"}')}.s`)
  })

  it('gets an id and a local copy without a request', async () => {
    const { cacheNoteContent } = offlineStore({ createClientUuid: () => 'new-id' })
    const body = JSON.stringify({ notebookId: 'b', title: 'T' })
    const note = await apiRequest('/notes', { method: 'POST', body })
    // The request has no content, so the note gets an empty one, and its version starts at 1.
    expect(note).toMatchObject({ id: 'new-id', title: 'T', content: '', version: 1 })
    expect(cacheNoteContent).toHaveBeenCalledWith(
      expect.objectContaining({ id: 'new-id', userId: 'u1', notebookId: 'b', createdAt: expect.any(String) }),
    )
    expect(server).not.toHaveBeenCalled()
  })

  it('keeps the stored text if only the title changes', async () => {
    const cached = { id: 'n', userId: 'u1', title: 'Old', content: 'text', contentText: 'text', version: 3 }
    const { cacheNoteContent } = offlineStore({ getNote: async () => cached as never })
    await apiRequest('/notes/n', { method: 'PUT', body: '{"title":"New"}' })
    // The local copy may be written after the request has resolved, hence the wait.
    await vi.waitFor(() => expect(cacheNoteContent).toHaveBeenCalled())
    expect(cacheNoteContent).toHaveBeenCalledWith(expect.objectContaining({ ...cached, title: 'New' }))
  })

  it('fails if storage refuses it or there is no offline store', async () => {
    // No store is registered at this point. In the second case there is one, but `false` means
    // that the write wasn't kept, so reporting success would lose the user's text.
    server.mockRejectedValue(new TypeError('Failed to fetch'))
    await expect(apiRequest('/notes/n', { method: 'PUT', body: '{}' })).rejects.toThrow('Network connection failed')
    offlineStore({ enqueueOfflineWrite: () => false })
    await expect(apiRequest('/notes/n', { method: 'PUT', body: '{}' })).rejects.toThrow('Network connection failed')
  })
})

it('drops queued writes of permanently deleted notes, but not of notes in the trash', async () => {
  const { removeQueuedWritesForNotes } = offlineStore()
  // Each request gets the same answer, so method and path alone decide what is dropped. Deleting a
  // notebook drops nothing, although its answer has `noteIds` too.
  server.mockImplementation(async () => json({ noteIds: ['a', 'b'], trashedNoteIds: ['c'] }))
  await apiRequest('/notes/t', { method: 'PUT', body: '{"isTrashed":1}' })
  await apiRequest('/notebooks/b', { method: 'DELETE' })
  expect(removeQueuedWritesForNotes).not.toHaveBeenCalled()
  await apiRequest('/notes/d', { method: 'DELETE' })
  await apiRequest('/notes/trash/empty?workspaceId=w', { method: 'DELETE' })
  // For a single note the id comes from the path, for the emptied trash from `noteIds` in the
  // answer. `trashedNoteIds` is left out, since those notes can still be restored and their queued
  // writes are needed.
  expect(removeQueuedWritesForNotes.mock.calls).toEqual([[['d']], [['a', 'b']]])
})
