/*
 * Runs the sign-in tracker against a stubbed `fetch` and a fake page, and checks the state it
 * reports and what it leaves in localStorage. A test sets the server's answer, opens the page with
 * a token, then acts as the server, the login page or another tab. The tracker's module remembers
 * the loaded user across tests, so they open the page as u1; opening it first as someone else
 * would lead to a reload instead of a sign-in. The last two tests check the user cache and the
 * redirect target on their own.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { User } from '@/api/records'
import { announce } from '@/lib/events'
import { readRedirect } from '@/shell/paths'
import { authCacheServerKey, cacheAuthUser, readCachedAuthUser } from './authCache'
import { followSignIn, type SignInState, type SignInTracker } from './signIn'

/**
 * The middle part is readable JSON, from which a user can be derived without the server. `hash`
 * makes different tokens for the same person.
 */
const tokenOf = (userId: string, hash = '') => `h.${btoa(JSON.stringify({ userId, username: userId }))}.${hash}`
const user = (id: string) => ({ id, username: id }) as User

let state: SignInState
let signIn: SignInTracker | undefined
/**
 * Passed in place of `location`: a reload is only counted, and the test goes on in the same page.
 */
const page = { reload: vi.fn(), replace: vi.fn() }
const server = vi.fn<typeof fetch>()

/**
 * Builds a new response for each call, since a body can be read only once.
 */
const answer = (status: number, body: unknown) => server.mockImplementation(async () => Response.json(body, { status }))
const settled = () => new Promise((resolve) => setTimeout(resolve, 5))

async function openPage(token?: string): Promise<void> {
  if (token) localStorage.setItem('sorna-token', token)
  state = { isSignedIn: null, user: null }
  signIn = followSignIn((next) => {
    state = next
  }, page)
  await settled()
}

/** Simulates a change from another tab. */
async function elsewhere(key: string, newValue: string | null): Promise<void> {
  const oldValue = localStorage.getItem(key)
  if (newValue === null) localStorage.removeItem(key)
  else if (key === 'sorna-token') localStorage.setItem(key, newValue)
  // Browsers send storage events only to other tabs, so the event is dispatched by hand. For keys
  // other than the token, a new value isn't stored: the tracker reads it from the event.
  window.dispatchEvent(new StorageEvent('storage', { key, oldValue, newValue }))
  await settled()
}

beforeEach(() => {
  vi.stubGlobal('fetch', server)
  vi.clearAllMocks()
})

afterEach(() => {
  // Otherwise the trackers of earlier tests would still react to storage events.
  signIn?.stop()
  vi.unstubAllGlobals()
})

// The last two columns are the expected `isSignedIn` and whether the token stays stored. An answer
// without JSON doesn't count as the server's, even with status 401, so the user derived from the
// token stays signed in. A 403 with an unknown code closes the page but keeps the token.
it.each([
  ['accepted', () => answer(200, user('u1')), true, true],
  ['server down', () => server.mockRejectedValue(new TypeError('offline')), true, true],
  ['a hotel in between', () => server.mockImplementation(async () => new Response('<html>Room?')), true, true],
  [
    'a hotel that refuses',
    () => server.mockImplementation(async () => new Response('<p>', { status: 401 })),
    true,
    true,
  ],
  ['too many requests', () => answer(429, {}), true, true],
  ['session revoked', () => answer(403, { code: 'SESSION_REVOKED' }), false, false],
  ['refused', () => answer(401, {}), false, false],
  ['forbidden for another reason', () => answer(403, { code: 'OTHER' }), false, true],
])('opens or closes by what the server says of the token: %s', async (_, prepare, signedIn, keepsToken) => {
  prepare()
  await openPage(tokenOf('u1'))
  expect(state.isSignedIn).toBe(signedIn)
  expect(localStorage.getItem('sorna-token') !== null).toBe(keepsToken)
})

it('ignores the refusal of a token that was replaced meanwhile', async () => {
  let refuse = (_: Response) => {}
  // Keeps the request open until the test calls `refuse`, so that the token can be replaced in
  // between.
  server.mockImplementation(() => new Promise((resolve) => (refuse = resolve)))
  await openPage(tokenOf('u1', 'old'))
  localStorage.setItem('sorna-token', tokenOf('u1', 'new'))
  refuse(Response.json({}, { status: 401 }))
  await settled()
  expect(localStorage.getItem('sorna-token')).toBe(tokenOf('u1', 'new'))
  expect(state.isSignedIn).toBe(true)
})

it('follows other tabs', async () => {
  answer(200, user('u1'))
  await openPage(tokenOf('u1', 'a'))
  const tokenChanged = vi.fn()
  window.addEventListener('sorna:token-changed', tokenChanged)

  // Leads to a new check of the token, which the server still accepts.
  await elsewhere('sorna-auth-changed', '1|password_changed')
  expect(localStorage.getItem('sorna-token')).toBe(tokenOf('u1', 'a'))
  expect(state.isSignedIn).toBe(true)

  // An old and a new value together mean a replaced token, which reloads the page instead of
  // checking again.
  await elsewhere('sorna-token', tokenOf('u1', 'b'))
  expect(page.reload).toHaveBeenCalledTimes(1)

  await elsewhere('sorna-token', null)
  expect(state).toEqual({ isSignedIn: false, user: null })
  expect(tokenChanged).toHaveBeenCalledTimes(1)

  // The old value is null now, so the token is verified without a reload.
  await elsewhere('sorna-token', tokenOf('u1', 'c'))
  expect(state.isSignedIn).toBe(true)
  window.removeEventListener('sorna:token-changed', tokenChanged)
})

it('shows the sign-in page even if the page can’t be reloaded', async () => {
  answer(200, user('u1'))
  await openPage(tokenOf('u1'))
  localStorage.removeItem('sorna-token')
  announce('sorna:signed-out')
  expect(state).toEqual({ isSignedIn: false, user: null })
})

it('reloads the page for another user', async () => {
  answer(200, user('u1'))
  await openPage(tokenOf('u1'))
  await elsewhere('sorna-token', null)
  answer(200, user('u2'))
  localStorage.setItem('sorna-token', tokenOf('u2'))
  // Signing out doesn't forget that u1's data was loaded. Accepting u2 therefore asks for a reload
  // and reports no new state, which leaves `isSignedIn` false.
  signIn?.accept(tokenOf('u2'), user('u2'))
  expect(state.isSignedIn).toBe(false)
  expect(page.reload).toHaveBeenCalledTimes(1)
})

it('signs out before it forgets the server', async () => {
  localStorage.setItem('sorna-server-url', 'https://notes.example')
  answer(200, user('u1'))
  await openPage(tokenOf('u1'))
  signIn?.disconnect()
  // Nothing is awaited after `disconnect`, so the request must have gone out, with the old
  // address, before the call returned.
  expect(server.mock.lastCall?.[0]).toBe('https://notes.example/api/auth/logout')
  expect(localStorage.getItem('sorna-server-url')).toBeNull()
})

it('trusts a cached user only for the same token or person', () => {
  const key = authCacheServerKey('https://Notes.example/')
  expect(key).toBe('https://notes.example')
  // This token has no readable content, so only the identical token finds the user again.
  cacheAuthUser(key, 'opaque', user('u1'))
  expect(readCachedAuthUser(key, 'opaque')?.id).toBe('u1')
  expect(readCachedAuthUser(key, 'other')).toBeNull()
  // The cache still holds u1, but this token names u2 itself.
  expect(readCachedAuthUser(key, tokenOf('u2'))).toMatchObject({ id: 'u2', displayName: 'u2' })
})

it('redirects only within this site', () => {
  // URL parsers read a backslash in a web address as a slash, so the last target would lead to
  // another host, just like the second.
  const cases: [string, string | null][] = [
    ['/notebook-share/t1?x=1', '/notebook-share/t1?x=1'],
    ['//elsewhere', null],
    ['https://elsewhere', null],
    ['/\\elsewhere', null],
  ]
  for (const [target, expected] of cases) {
    expect(readRedirect(`?redirect=${encodeURIComponent(target)}`), target).toBe(expected)
  }
})
