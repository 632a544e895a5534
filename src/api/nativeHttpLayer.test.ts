/*
 * Tests which requests the Android layer sends by the native client and when it returns to the web
 * view. Both ends are stubs: the page's `fetch` answers 'web view' and the native client answers
 * an object from 'phone', so the text of a response shows its path.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { installAndroidNativeHttp } from './nativeHttpLayer'

/**
 * Mock factories run before the imports, so the function they use must be hoisted as well.
 */
const native = vi.hoisted(() => ({ answer: vi.fn() }))
vi.mock('@/platform/nativeHttp', () => ({ sendNativeHttp: native.answer }))
vi.mock('@/platform/nativeApp', () => ({ isAndroidApp: () => true, isNativeApp: () => true }))

beforeEach(() => {
  vi.stubGlobal('fetch', async () => new Response('web view'))
  // Each test has a new `fetch` stub, which the layer has to wrap again.
  Reflect.deleteProperty(window, '__sornaAndroidNativeHttpBridgeInstalled')
  installAndroidNativeHttp({ timeout: 1000 })
  // The reset also clears the call count, which the last test relies on.
  native.answer.mockReset().mockResolvedValue({ status: 200, headers: {}, data: { from: 'phone' } })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const json = { headers: { Accept: 'application/vnd.sorna.internal-note+json' } }
const text = async (path: string, init?: RequestInit) => (await fetch(`http://nas/${path}`, init)).text()

it('uses the native client only to read JSON', async () => {
  const phone = '{"from":"phone"}'
  // The JSON type in the `Accept` header or the version route leads to the phone. Writes,
  // attachments, files and addresses outside the API don't.
  const cases: [string, RequestInit, string][] = [
    ['api/notes', json, phone],
    ['api/version', {}, phone],
    ['api/notes', { ...json, method: 'PUT' }, 'web view'],
    ['api/attachments/a', json, 'web view'],
    ['api/files/a', {}, 'web view'],
    ['elsewhere/notes', json, 'web view'],
  ]
  for (const [path, init, answer] of cases) expect(await text(path, init), path).toBe(answer)
})

it('falls back to the web view, except after an abort', async () => {
  // The failures are a rejected call, a status that no `Response` can have, and an image where
  // JSON was expected.
  const failures = [
    () => Promise.reject(new Error('no network')),
    async () => ({ status: 0, headers: {}, data: '' }),
    async () => ({ status: 200, headers: { 'Content-Type': 'image/png' }, data: 'iVBOR' }),
  ]
  for (const fail of failures) {
    native.answer.mockImplementation(fail)
    expect(await text('api/notes', json)).toBe('web view')
  }
  // The native client never answers here, so only the abort can end the read. It must reject
  // instead of loading from the web view.
  native.answer.mockImplementation(() => new Promise(() => {}))
  const controller = new AbortController()
  const reading = text('api/notes', { ...json, signal: controller.signal })
  controller.abort()
  await expect(reading).rejects.toMatchObject({ name: 'AbortError' })
})

it('uses the web view after a timeout, and for the following requests', async () => {
  native.answer.mockImplementation(() => new Promise(() => {}))
  // The first read waits for the time limit of 1000 ms. The second goes to the web view without
  // trying the native client, hence the single call.
  expect([await text('api/notes', json), await text('api/tags', json)]).toEqual(['web view', 'web view'])
  expect(native.answer).toHaveBeenCalledOnce()
})
