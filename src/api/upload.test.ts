/*
 * Tests how uploads and JSON requests turn responses, timeouts, aborts and network failures into
 * results or errors. A mock replaces `fetch`, and tests that depend on time limits switch to fake
 * timers themselves. The rules for offline uploads and local servers are plain functions, tested
 * with tables of inputs.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ServerRequest } from './callServer'
import { confirmedRequest, requestJson } from './plainRequest'
import { describeUploadError, isDesktopLocalServer, shouldRefuseOfflineUpload, uploadWithTimeout } from './upload'

const server = vi.fn<typeof fetch>()
const options = { timeout: 20_000, timeoutMessage: 'too slow', httpErrorMessage: 'upload failed' }
const upload = (init: ServerRequest = {}) => uploadWithTimeout('/api/attachments', { method: 'POST', ...init }, options)
/**
 * A server that never answers: the promise settles only by an abort. A signal that is already
 * aborted fires no more events, so it is checked first.
 */
const never: typeof fetch = (_url, init) =>
  new Promise((_resolve, reject) => {
    const fail = () => reject(new DOMException('aborted', 'AbortError'))
    if (init?.signal?.aborted) fail()
    else init?.signal?.addEventListener('abort', fail)
  })

beforeEach(() => {
  vi.stubGlobal('fetch', server)
  server.mockReset()
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

// Columns: status, body, expected message, retryable. The first text that isn't blank wins:
// `error` is " " in the third row, so `message` is used. Plain text is cut from 300 to 240
// characters. Without any text, the message is built from the prefix and the status.
it.each([
  [413, '', expect.stringContaining('proxy'), false],
  [507, '', 'upload failed: HTTP 507', true],
  [500, '{"error":" ","message":"disk full"}', 'disk full', true],
  [503, '{"error":"busy"}', 'busy', true],
  [408, 'x'.repeat(300), 'x'.repeat(240), true],
  [429, '{}', 'upload failed: HTTP 429', true],
])('reports why an upload failed with %i', async (status, body, message, retryable) => {
  server.mockResolvedValue(new Response(body, { status }))
  await expect(upload()).rejects.toMatchObject({ code: 'HTTP_ERROR', status, message, retryable })
})

it('distinguishes timeouts, cancelled uploads and network failures', async () => {
  vi.useFakeTimers()
  server.mockImplementation(never)
  const slow = expect(upload()).rejects.toMatchObject({ code: 'UPLOAD_TIMEOUT', message: 'too slow' })
  await vi.advanceTimersByTimeAsync(20_000)
  await slow
  // The timeout must also abort the request itself, or the file would still be sent after the
  // error was shown.
  expect(server.mock.calls[0]?.[1]?.signal?.aborted).toBe(true)

  // `fetch` rejects with the same AbortError as after a timeout. Only the state of the caller's
  // signal tells the two apart.
  const controller = new AbortController()
  const cancelled = expect(upload({ signal: controller.signal })).rejects.toMatchObject({ code: 'UPLOAD_ABORTED' })
  controller.abort()
  await cancelled
  server.mockClear()
  // The signal is still aborted from the step before, so the upload ends before any request is
  // sent.
  await expect(upload({ signal: controller.signal })).rejects.toMatchObject({ message: 'Upload cancelled' })
  expect(server).not.toHaveBeenCalled()

  server.mockRejectedValue(new TypeError('Failed to fetch'))
  const broken = upload().catch(describeUploadError)
  // The clock is still fake: any timer that the call waits for would otherwise stand still.
  await vi.runAllTimersAsync()
  expect(await broken).toEqual({
    code: 'NETWORK_ERROR',
    retryable: true,
    message: expect.stringContaining('connection broke'),
  })
})

// All of 127.x.x.x is local, and `URL` keeps the brackets of an IPv6 host. An address that can't
// be parsed counts as remote. Outside the desktop app even localhost isn't a local server.
it.each([
  ['', true, true],
  ['http://127.0.0.2:3000', true, true],
  ['http://[::1]:3000', true, true],
  ['https://home.example', true, false],
  ['no address', true, false],
  ['http://localhost', false, false],
])('%s in the desktop app (%s) is a local server: %s', (address, isDesktop, expected) => {
  expect(isDesktopLocalServer(address, isDesktop)).toBe(expected)
})

it('refuses uploads only if `navigator.onLine` is false', () => {
  expect([true, undefined, false].map((online) => shouldRefuseOfflineUpload(online, false))).toEqual([
    false,
    false,
    true,
  ])
  expect(shouldRefuseOfflineUpload(false, true)).toBe(false)
})

it('returns text and empty responses, and throws the details of a conflict', async () => {
  // A 204 has no body and gives undefined. Text that isn't JSON is returned as it is.
  server.mockResolvedValueOnce(new Response(null, { status: 204 })).mockResolvedValueOnce(new Response('fine'))
  await expect(requestJson('/x')).resolves.toBeUndefined()
  await expect(requestJson('/x')).resolves.toBe('fine')
  const conflict = { error: 'old', code: 'VERSION_CONFLICT', currentVersion: 7 }
  server.mockResolvedValueOnce(new Response(JSON.stringify(conflict), { status: 409 }))
  // The body's `error` becomes the message of the thrown error, the other fields become its
  // properties.
  const { error: message, ...details } = conflict
  await expect(requestJson('/x')).rejects.toMatchObject({ message, status: 409, ...details })
})

it('reports an unconfirmed write', async () => {
  vi.useFakeTimers()
  server.mockImplementation(never)
  const write = expect(confirmedRequest('/notes', {})).rejects.toThrow('The server did not confirm in time')
  // The mock settles only by an abort, so the request must have reached its own time limit within
  // these 30 seconds.
  await vi.advanceTimersByTimeAsync(30_000)
  await write
})
