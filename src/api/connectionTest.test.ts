/*
 * Runs both connection checks against a stubbed `fetch`, so that addresses, time limits and error
 * texts pass through the real `callServer`. The tests share one mock, which is reset before each
 * of them; timers, globals and spies are restored afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { diagnoseConnection, testServerConnection } from './connectionTest'

const server = vi.fn<typeof fetch>()

beforeEach(() => {
  // `callServer` looks up `fetch` when it is called, so the stub works although the modules are
  // imported already.
  vi.stubGlobal('fetch', server)
  server.mockReset()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it.each([
  [200, '{"status":"ok"}', { ok: true }],
  [200, '{"status":"degraded"}', { ok: false, error: 'Invalid response' }],
  [502, '', { ok: false, error: 'HTTP 502' }],
])('checks a server that responds with %i %s', async (status, body, result) => {
  server.mockResolvedValue(new Response(body, { status }))
  await expect(testServerConnection('http://home.example//')).resolves.toEqual(result)
  expect(server.mock.calls[0]?.[0]).toBe('http://home.example/api/health')
})

it('times out after five seconds without a response', async () => {
  vi.useFakeTimers()
  server.mockImplementation(
    (_url, init) =>
      new Promise((_resolve, reject) => {
        // A real `fetch` rejects when its signal aborts. Without this, the promise would stay
        // pending after the time limit.
        init?.signal?.addEventListener('abort', () => reject(new DOMException('aborted', 'AbortError')))
      }),
  )
  const result = testServerConnection('http://home.example')
  // Equals `testTimeout`: with less, the timer wouldn't fire and the result would never come.
  await vi.advanceTimersByTimeAsync(5000)
  await expect(result).resolves.toMatchObject({
    ok: false,
    error: 'Connection timed out: http://home.example/api/health',
  })
})

it('recognizes a proxy that returns web pages, and continues after a failed step', async () => {
  const page = () => new Response('<html>', { status: 404, headers: { 'Content-Type': 'text/html; charset=utf-8' } })
  // The answers are used up in the order of the probes: health, version, registration settings.
  server
    .mockResolvedValueOnce(page())
    .mockRejectedValueOnce(new TypeError('Failed to fetch'))
    .mockResolvedValueOnce(new Response('{}'))
  expect(await diagnoseConnection('home.example/api/')).toEqual([
    { step: 'url_format', ok: true, detail: 'http://home.example' },
    { step: 'api_health', ok: false, detail: 'Got a web page (HTTP 404): the reverse proxy may not forward /api' },
    {
      step: 'api_version',
      ok: false,
      detail: 'Network error: Network connection failed (possibly CORS, mixed content or the certificate)',
    },
    { step: 'api_auth', ok: true, detail: 'HTTP 200, valid JSON' },
  ])
  // A blank address ends with the failed `url_format` step, before any probe.
  expect(await diagnoseConnection(' ')).toHaveLength(1)
})
