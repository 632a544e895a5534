/*
 * Tests the lifetime limits, the address for the code, the observer's decisions and the reload
 * from session storage. They share the module's pending challenge, which therefore has to be
 * cleared between tests.
 */
import { afterEach, expect, it } from 'vitest'
import {
  clampChallengeLifetime,
  clearTwoFactorChallenge,
  deriveVerifyUrl,
  isValidVerifyUrl,
  loadTwoFactorChallenge,
  observeTwoFactorAuthResponse,
} from './twoFactorChallenge'

const key = 'sorna.twoFactorLoginChallenge'
const login = '/api/auth/login'
const asked = { requires2FA: true, ticket: 'T', username: 'ada' }

// Clears the copy in memory too, which would otherwise win over what the next test stores.
afterEach(clearTwoFactorChallenge)

it('expires when the server says, within limits', () => {
  const given = [10, 900, 0, -1, 'soon', 45.9, undefined]
  // 10 is raised to 30, 900 is lowered to 300 and 45.9 is rounded down. Anything that isn't a
  // positive number gives the full 300.
  expect(given.map(clampChallengeLifetime)).toEqual([30, 300, 300, 300, 300, 45, 300])
})

it('sends the code only to the server that asked for it', () => {
  expect(deriveVerifyUrl(login)).toBe('/api/auth/2fa/verify')
  expect(deriveVerifyUrl('https://home.example/notes/api/auth/login?x=1')).toBe(
    'https://home.example/notes/api/auth/2fa/verify',
  )
  const refused = ['', '//evil.example/api/auth/2fa/verify', 'ftp://a/api/auth/2fa/verify', 'https://a/api/auth/login']
  expect(refused.filter(isValidVerifyUrl)).toEqual([])
})

it('is pending from the accepted password to the accepted code', () => {
  // Neither a numeric ticket nor a 'yes' in place of true starts a challenge.
  observeTwoFactorAuthResponse('login', login, true, { ...asked, ticket: 7 })
  observeTwoFactorAuthResponse('login', login, true, { ...asked, requires2FA: 'yes' })
  expect(loadTwoFactorChallenge()).toBeNull()
  observeTwoFactorAuthResponse('login', login, true, asked)
  // After a wrong code the ticket can be used again, while an expired one ends the challenge.
  observeTwoFactorAuthResponse('verify', '/api/auth/2fa/verify', false, { code: 'TFA_INVALID_CODE' })
  expect(loadTwoFactorChallenge()).toMatchObject({ ticket: 'T', username: 'ada' })
  observeTwoFactorAuthResponse('verify', '/api/auth/2fa/verify', false, { code: 'TFA_TICKET_EXPIRED' })
  expect(loadTwoFactorChallenge()).toBeNull()
})

it('survives a reload, unless it has expired or its lifetime is too long', () => {
  const now = Date.now()
  const store = (life: number) => {
    const challenge = { ticket: 'T', username: '', verifyUrl: '/api/auth/2fa/verify', createdAt: now }
    sessionStorage.setItem(key, JSON.stringify({ ...challenge, expiresAt: now + life }))
  }
  // One second above the limit of 300.
  store(301_000)
  expect(loadTwoFactorChallenge(now)).toBeNull()
  expect(sessionStorage.getItem(key)).toBeNull()
  store(60_000)
  expect(loadTwoFactorChallenge(now)).toMatchObject({ ticket: 'T' })
  // The load before has put the challenge in memory, so this shows that the copy there expires
  // too.
  expect(loadTwoFactorChallenge(now + 60_001)).toBeNull()
})
