/*
 * Tests quick login with `phone` in place of the system's prompt and secure storage, and a mocked
 * fetch as the server. Before each test, quick login is enabled for an account on `there` while
 * the page uses `here`. The tests choose the server's answer or the prompt's refusal, call `open`,
 * and check the result and what is left in both storages.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startI18n } from '@/i18n'
import { attemptQuickLogin, enableQuickLogin } from './quickLogin'
import { unlock } from './unlock'

/**
 * Hoisted, because vi.mock is moved above the imports and its factories need this object.
 */
const phone = vi.hoisted(() => ({
  kept: new Map<string, unknown>(),
  lock: { available: true, deviceSecure: true, type: '', reason: '' },
  /** What the system's prompt ends with. */
  refusal: null as { code: string; message?: string } | null,
  writesLeft: Number.POSITIVE_INFINITY,
}))

vi.mock('@/platform/biometry', () => ({
  openBiometry: async () => ({
    check: async () => phone.lock,
    async confirm() {
      if (phone.refusal) throw phone.refusal
    },
  }),
}))
vi.mock('@/platform/secureStorage', () => ({
  openSecureStorage: async () => ({
    get: async (key: string) => phone.kept.get(key) ?? null,
    async set(key: string, text: string) {
      // Counts down with each write: a value of 2 lets two writes pass, and the third throws.
      if (phone.writesLeft-- <= 0) throw new Error('The storage is full.')
      phone.kept.set(key, text)
    },
    // Works even when writes fail, so that a half-finished set can be cleared.
    remove: async (key: string) => void phone.kept.delete(key),
  }),
}))

const here = 'http://here.example'
const there = 'http://there.example'
const user = { id: 'u1', username: 'ada' }
const server = vi.fn<typeof fetch>()
const screen = new AbortController().signal
const open = () => unlock(() => {}, screen)
const isKept = () => phone.kept.size > 0

beforeEach(async () => {
  startI18n()
  vi.stubGlobal('fetch', server)
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, getPlatform: () => 'android' })
  localStorage.setItem('sorna-server-url', here)
  // Comes before enableQuickLogin, which writes to the storage and would fail with the limit of an
  // earlier test.
  Object.assign(phone, { refusal: null, writesLeft: Number.POSITIVE_INFINITY })
  phone.kept.clear()
  await enableQuickLogin({ token: 'kept', serverUrl: there, username: 'ada' })
})
afterEach(() => vi.unstubAllGlobals())

it('switches to the server of the account after it has accepted the token', async () => {
  server.mockImplementation(async () => {
    // Checked inside the request: the address must not change before the server has answered.
    expect(localStorage.getItem('sorna-server-url')).toBe(here)
    return Response.json(user)
  })
  expect(await open()).toEqual({ session: { token: 'kept', user } })
  expect(server.mock.lastCall?.[0]).toBe(`${there}/api/me`)
  expect([localStorage.getItem('sorna-server-url'), localStorage.getItem('sorna-token')]).toEqual([there, 'kept'])
})

// The last column tells whether quick login stays enabled. Only the 401 ends it; the other
// failures say nothing about the token.
it.each([
  ['revoked', async () => Response.json({}, { status: 401 }), 'no longer valid', false],
  ['in trouble', async () => Response.json({}, { status: 502 }), 'does not respond', true],
  ['hidden behind a sign-in page', async () => new Response('<!doctype html>'), 'does not respond', true],
  ['away', () => Promise.reject(new TypeError('Failed to fetch')), 'network failed', true],
])('says what is wrong when the session’s server is %s', async (_, answer, text, staysOn) => {
  server.mockImplementation(answer)
  expect(await open()).toEqual({ failure: expect.stringContaining(text) })
  // After a failure, the page keeps its own server and has no token.
  expect([isKept(), localStorage.getItem('sorna-server-url'), localStorage.getItem('sorna-token')]).toEqual([
    staysOn,
    here,
    null,
  ])
})

// Cancelling and a lockout lead to the login page without a message, but the lockout also removes
// the kept items. A failed match shows the prompt's own message.
it.each([
  ['userCancel', 'login-page', true],
  ['biometryLockout', 'login-page', false],
  ['authenticationFailed', { failure: 'No match' }, true],
])('leaves it to the login page after "%s"', async (code, expected, staysOn) => {
  phone.refusal = { code, message: 'No match' }
  expect(await open()).toEqual(expected)
  expect(isKept()).toBe(staysOn)
})

it('stores all items or none, and reads flags of earlier versions', async () => {
  // A number takes the place of the stored flag and must still count as enabled.
  phone.kept.set('sorna.quickLogin.enabled', 1)
  expect(await attemptQuickLogin()).toMatchObject({ ok: true, username: 'ada' })
  // The third write fails. Neither the two new items nor those from the setup may remain.
  phone.writesLeft = 2
  expect(await enableQuickLogin({ token: 't', serverUrl: '', username: '' })).toMatchObject({ ok: false })
  expect(isKept()).toBe(false)
})
