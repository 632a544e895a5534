/*
 * Tests the account history, switching between accounts and the remembered credentials together,
 * since a switch may need all three. Secure storage is a map in memory, and fetch answers from a
 * table that each switching case fills. The cases run as the Android app, except for the last
 * test, which adds a desktop shell that fails.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startI18n } from '@/i18n'
import type { DesktopBridge } from '@/platform/desktopBridge'
import { listAccountHistory, saveAccountHistoryRecord } from './accountHistory'
import { switchToAccount, takePendingAccountReauth } from './accountSwitch'
import { saveRememberedCredentials } from './rememberLogin'

const secrets = new Map<string, string>()
// Vitest moves this call above the imports. That works because `secrets` is only touched inside
// functions that run later, when the map exists.
vi.mock('@/platform/secureStorage', () => ({
  hasSecureStorage: () => true,
  openSecureStorage: async () => ({
    get: async (key: string) => secrets.get(key) ?? null,
    set: async (key: string, text: string) => {
      // The delay makes simultaneous writes overlap. With instant writes, a save that overwrites
      // another one could go unnoticed.
      await new Promise((resolve) => setTimeout(resolve, 5))
      secrets.set(key, text)
    },
    remove: async (key: string) => void secrets.delete(key),
  }),
}))

const account = { id: 'a1', serverUrl: 'https://home.example', username: 'ada' }
const user = { id: 'u1', username: 'ada' }
/**
 * Keyed by the path of the request. A path without an entry is answered with 404.
 */
let answers: Record<string, [status: number, body: object]>

beforeEach(() => {
  startI18n()
  secrets.clear()
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, getPlatform: () => 'android' })
  vi.stubGlobal('fetch', async (url: string) => {
    const [status, body] = answers[new URL(url).pathname] ?? [404, {}]
    return new Response(JSON.stringify(body), { status })
  })
  // The token of the current session, which a failed switch must leave in place.
  localStorage.setItem('sorna-token', 'in use')
})
afterEach(() => vi.unstubAllGlobals())

it('stores one record per server and user on the phone, even for simultaneous sign-ins', async () => {
  const save = (id: string, token: string, serverUrl = account.serverUrl) =>
    saveAccountHistoryRecord({ serverUrl, token, user: { id, username: id } })
  // The first and third save differ by a slash at the end of the server's URL, and must end up in
  // the same record.
  const [first] = await Promise.all([save('u1', 't1'), save('u2', 't2'), save('u1', 't3', 'https://home.example/')])
  const accounts = await listAccountHistory()
  expect(accounts.map(({ userId }) => userId).sort()).toEqual(['u1', 'u2'])
  // The record keeps the id of its first save when a later sign-in updates it.
  expect(accounts.find(({ userId }) => userId === 'u1')).toMatchObject({ id: (first as { id: string }).id })
  // The list must not reveal tokens.
  expect(JSON.stringify(accounts)).not.toContain('t3')
})

// `remembered` is the username of the remembered credentials, and `token` is what local storage
// holds after the switch, where null means that it was removed. With 'ada' the password belongs to
// the account and can be used after a 401. With 'grace' it belongs to someone else, so the user
// has to type one.
it.each<[string, typeof answers, remembered: string, status: string, token: string | null]>([
  ['goes over', { '/api/me': [200, user] }, '', 'switched', 'stored'],
  ['stays when the server fails', { '/api/me': [500, {}] }, 'ada', 'network_error', 'in use'],
  ['stays when the answer is nobody', { '/api/me': [200, {}] }, 'ada', 'failed', 'in use'],
  [
    'signs in again with the remembered password',
    { '/api/me': [401, {}], '/api/auth/login': [200, { token: 'fresh', user }] },
    'ada',
    'switched',
    'fresh',
  ],
  [
    'stays when that has to wait',
    { '/api/me': [401, {}], '/api/auth/login': [429, {}] },
    'ada',
    'network_error',
    'in use',
  ],
  ['asks for the password', { '/api/me': [403, { code: 'SESSION_REVOKED' }] }, 'grace', 'requires_reauth', null],
])('switching %s', async (_case, given, remembered, status, token) => {
  answers = given
  const { id } = (await saveAccountHistoryRecord({ ...account, token: 'stored', user })) as { id: string }
  const { serverUrl } = account
  // The additional slash checks that the remembered server is still recognized as the account's
  // server.
  await saveRememberedCredentials({ remember: true, serverUrl: `${serverUrl}/`, username: remembered, password: 'p' })
  expect(await switchToAccount({ ...account, id })).toMatchObject({ status })
  expect(localStorage.getItem('sorna-token')).toBe(token)
  // The sign-in page gets an account to ask for only if the switch ended without a token.
  expect(takePendingAccountReauth()).toEqual(token === null ? { ...account, id } : null)
  expect(await listAccountHistory()).toMatchObject([{ requiresReauth: token === null }])
})

it('never uses the storage of the phone in a desktop shell, even if the shell fails', async () => {
  const fail = async () => {
    throw new Error('locked')
  }
  // Every call to the shell's history rejects, as with a locked key store.
  const accountHistory = { list: fail, save: fail, loadToken: fail, remove: fail, markRequiresReauth: fail }
  const bridge: DesktopBridge = { isDesktop: true, accountHistory }
  vi.stubGlobal('sornaDesktop', bridge)
  expect(await saveAccountHistoryRecord({ ...account, token: 't', user })).toMatchObject({ error: 'STORAGE_ERROR' })
  expect(await switchToAccount(account)).toEqual({ status: 'storage_error' })
  expect(await listAccountHistory()).toEqual([])
  // Secure storage is available in this test too, so an empty map shows that nothing fell back to
  // it.
  expect(secrets.size).toBe(0)
})
