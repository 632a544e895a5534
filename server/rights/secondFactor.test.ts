/*
 * Runs the life of a second factor through the HTTP routes of a test server: setup, activation,
 * sign-in, new recovery codes and removal. The single test is one sequence in which each stage
 * needs the state left by the one before. No authenticator app is needed, because `codeAt`
 * computes the codes from the secret that the setup route returns.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { TwoFactorSetup } from '@/api/routes/accounts'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { codeAt, currentStep } from './secondFactor'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

const post = <T>(visitor: TestClient, path: string, body?: object, sudoToken = '') =>
  visitor.ask<T>(`/auth/${path}`, { method: 'POST', body, headers: { 'X-Sudo-Token': sudoToken } })

/**
 * Each call logs in with the password again to get a fresh ticket, so a failure is due to the code
 * and not to a used ticket.
 */
async function signInWith(code: string) {
  const { body } = await post<{ ticket: string }>(server.visitor(), 'login', {
    username: 'nora',
    password: 'secret-password',
  })
  return post(server.visitor(), '2fa/verify', { ticket: body.ticket, code })
}

it('is enabled by a valid code, can’t be replaced, and is disabled only with password and code', async () => {
  const nora = await server.register('nora')
  const thief = await server.signIn('nora', 'secret-password')
  const status = async () => (await nora.ask('/auth/2fa/status')).body
  const off = { enabled: false, enabledAt: null, recoveryCodesRemaining: 0 }

  const { secret, pending, otpauthUri } = (await post<TwoFactorSetup>(nora, '2fa/setup')).body
  expect(new URL(otpauthUri).searchParams.get('secret')).toBe(secret)
  // This setup starts while the factor is still off, because the route answers 409 once it is on.
  // Its `pending` value is kept for the attempt after activation.
  const early = (await post<TwoFactorSetup>(thief, '2fa/setup')).body
  const code = codeAt(secret, currentStep())
  // The valid code can itself be 000000, and the wrong one must differ from it.
  const wrong = code === '000000' ? '111111' : '000000'
  expect(await post(nora, '2fa/activate', { pending, code: wrong })).toMatchObject({ status: 400 })
  // The code is right, but the setup was begun in the other session of the same user.
  expect(await post(thief, '2fa/activate', { pending, code })).toMatchObject({ body: { code: 'TFA_SETUP_EXPIRED' } })
  expect(await status()).toEqual(off)

  const { recoveryCodes } = (await post<{ recoveryCodes: string[] }>(nora, '2fa/activate', { pending, code })).body
  expect(new Set(recoveryCodes).size).toBe(10)
  expect(await status()).toEqual({ enabled: true, enabledAt: expect.any(String), recoveryCodesRemaining: 10 })
  // The code matches its own secret, so the 409 shows that an older pending setup can't replace an
  // active factor.
  const stolen = { pending: early.pending, code: codeAt(early.secret, currentStep()) }
  expect((await post(thief, '2fa/activate', stolen)).status).toBe(409)
  expect((await post(thief, '2fa/setup')).status).toBe(409)

  const [first = '', second = ''] = recoveryCodes
  // Activation has already used up this code.
  expect((await signInWith(code)).status).toBe(400)
  // The code of the next step saves waiting 30 seconds. `stepOf` tolerates one step of difference,
  // and the step is higher than the last one used.
  expect((await signInWith(codeAt(secret, currentStep() + 1))).status).toBe(200)
  expect((await signInWith(first)).status).toBe(200)
  expect((await signInWith(first)).status).toBe(400)

  const { sudoToken } = (await post<{ sudoToken: string }>(nora, 'sudo', { password: 'secret-password' })).body
  const renew = '2fa/regenerate-recovery-codes'
  expect(await post(nora, renew)).toMatchObject({ status: 403, body: { code: 'SUDO_REQUIRED' } })
  const renewed = (await post<{ recoveryCodes: string[] }>(nora, renew, undefined, sudoToken)).body.recoveryCodes
  // This code was never used, but renewing deletes all earlier ones.
  expect((await signInWith(second)).status).toBe(400)
  // Without the sudo token the request fails before the code is used up: the same code still works
  // two lines below.
  expect((await post(nora, '2fa/disable', { code: renewed[0] })).status).toBe(403)
  expect((await post(nora, '2fa/disable', { code: second }, sudoToken)).status).toBe(400)
  expect((await post(nora, '2fa/disable', { code: renewed[0] }, sudoToken)).status).toBe(200)
  expect(await status()).toEqual(off)
  expect((await server.signIn('nora', 'secret-password')).token).toBeTruthy()
})
