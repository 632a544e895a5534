/*
 * Checks that a password-protected call is repeated with a new token only when the server asks for
 * one, and that registration uses the entered address. The global `fetch` is replaced by one mock,
 * so the real client code exchanges the password for a token.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fetchRegisterConfig, registerAccount } from './registration'
import { ApiError } from './request'
import { withSudo } from './sudo'

const server = vi.fn<typeof fetch>()
const refusal = (code: string) => new ApiError(code, { status: 403, code })

beforeEach(() => {
  vi.stubGlobal('fetch', server)
  // Creates a new Response for each request, since a body can be read only once. The reset also
  // drops one-time answers that a test left in the queue.
  server.mockReset().mockImplementation(async () => new Response('{"sudoToken":"fresh"}'))
})

afterEach(() => {
  vi.unstubAllGlobals()
})

it('asks for the password once, and only if the server requires a new token', async () => {
  const ask = vi.fn(async () => 'secret')
  const action = vi.fn(async (token: string) => {
    if (token === 'old') throw refusal('SUDO_INVALID')
    return `done with ${token}`
  })
  await expect(withSudo(action, ask, 'good')).resolves.toEqual({ result: 'done with good', sudoToken: 'good' })
  expect(ask).not.toHaveBeenCalled()
  await expect(withSudo(action, ask, 'old')).resolves.toEqual({ result: 'done with fresh', sudoToken: 'fresh' })
  // Without a cached token the password comes first. A refusal of the new token is passed on
  // instead of asking again, so the count is 2: once for 'old', once here.
  await expect(withSudo(() => Promise.reject(refusal('SUDO_REQUIRED')), ask)).rejects.toThrow('SUDO_REQUIRED')
  expect(ask).toHaveBeenCalledTimes(2)
  // FORBIDDEN says nothing about the token, so another password wouldn't help and the count stays
  // at 2.
  await expect(withSudo(() => Promise.reject(refusal('FORBIDDEN')), ask, 'good')).rejects.toThrow('FORBIDDEN')
  expect(ask).toHaveBeenCalledTimes(2)
})

it('returns null without a password', async () => {
  await expect(withSudo(vi.fn(), async () => '')).resolves.toBeNull()
  expect(server).not.toHaveBeenCalled()
})

it('registers on the entered server', async () => {
  server.mockResolvedValueOnce(new Response('{}', { status: 403 }))
  const request = { username: 'ada', password: 'secret' }
  await expect(registerAccount(request, 'http://home.example/')).rejects.toThrow('Registration failed: 403')
  expect(server.mock.calls[0]?.[0]).toBe('http://home.example/api/auth/register')
  // A network failure, then a page that isn't JSON: neither may hide the registration form.
  server.mockRejectedValueOnce(new TypeError('refused')).mockResolvedValueOnce(new Response('<html>'))
  await expect(fetchRegisterConfig()).resolves.toEqual({ allowRegistration: true })
  await expect(fetchRegisterConfig()).resolves.toEqual({ allowRegistration: true })
})
