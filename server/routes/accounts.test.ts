/*
 * Checks accounts from the first start of a server to re-authentication: the initial
 * administrator, registration, password changes, limits on guessing, second factors and sudo
 * tokens. Most tests share one server and its database, so they register users with different
 * names, and the first test must run while no account exists. Where a state is hard to reach
 * through the routes, a test opens the same data folder beside the running server and works with
 * its database and keys directly. Tests of the initial password build instances of their own.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { FastifyRequest } from 'fastify'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Notebook } from '@/api/records'
import { buildApp } from '../app'
import { openDatabase } from '../data/db'
import { createAuth } from '../rights/auth'
import { codeAt, currentStep, recoveryHash } from '../rights/secondFactor'
import { createSecrets } from '../rights/secrets'
import { startTestServer, type TestServer } from '../tests/testServer'
import type { SignedInUser } from '../types'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

it('shows the default password until the first sign-in, and creates a first folder', async () => {
  const config = '/auth/register/config'
  expect((await server.visitor().ask(config)).body).toEqual({ allowRegistration: true, hasUsers: false, userCount: 0 })
  // The name is sent with spaces and a capital letter, yet has to find the account `admin`.
  const answer = await server.visitor().ask<{ token: string }>('/auth/login', {
    method: 'POST',
    body: { username: ' Admin ', password: 'tulip586' },
    headers: { 'Accept-Language': 'en-GB,en;q=0.9' },
  })
  const admin = server.visitor(answer.body.token)
  // The middle one of the three parts of a JWT is its payload. The session id is in the header, so
  // the exact comparison below doesn't list it.
  const claims = JSON.parse(Buffer.from(admin.token.split('.')[1] ?? '', 'base64url').toString())
  const me = await admin.ask('/me')
  expect(claims).toEqual({ userId: me.body.id, username: 'admin', exp: expect.any(Number) })
  expect(me.body).toMatchObject({ username: 'admin', role: 'admin' })
  // The folder's name is expected in English, the language that the sign-in request asked for.
  expect((await admin.ask<Notebook[]>('/notebooks')).body.map(({ name }) => name)).toEqual(['My notes'])
  expect((await server.visitor().ask(config)).body).toMatchObject({ hasUsers: true, userCount: 1 })

  const chosen = await startTestServer({ adminPassword: 'chosen-by-the-owner' })
  // With a chosen password the account exists before anybody signs in, unlike above, where
  // `hasUsers` was false at first.
  expect((await chosen.visitor().ask(config)).body).toMatchObject({ hasUsers: true })
  // Two first sign-ins at the same time must not create the first folder twice.
  const [owner] = await Promise.all([chosen.signIn(), chosen.signIn()])
  expect((await owner.ask<Notebook[]>('/notebooks')).body).toHaveLength(1)
  await chosen.close()
})

it('rejects a short initial password, but ignores it once an account exists', async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'sorna-first-'))
  await expect(buildApp({ dataFolder, adminPassword: 'abc' })).rejects.toThrow('at least 6 characters')
  // Both starts use the same folder, one after the other. The first creates the account, so the
  // second succeeds although its password is as short as the one rejected above.
  for (const adminPassword of ['a-good-one', 'abc']) await (await buildApp({ dataFolder, adminPassword })).close()
  rmSync(dataFolder, { recursive: true })
})

it('validates registrations, and accepts them only while the administrator allows them', async () => {
  const register = (username: string, password = 'secret-password') =>
    server.visitor().ask('/auth/register', { method: 'POST', body: { username, password } })
  expect(await register('al')).toMatchObject({ status: 400, body: { code: 'USERNAME_INVALID' } })
  expect(await register('alma', 'short')).toMatchObject({ status: 400, body: { code: 'PASSWORD_TOO_SHORT' } })
  expect(await register('alma')).toMatchObject({ status: 200, body: { user: { username: 'alma', role: 'user' } } })
  // Names that differ only in case count as the same.
  expect(await register('ALMA')).toMatchObject({ status: 409, body: { code: 'USERNAME_TAKEN' } })

  const close = { method: 'PUT', body: { allowRegistration: false } }
  const alma = await server.signIn('alma', 'secret-password')
  expect(await alma.ask('/auth/register/config', close)).toMatchObject({ status: 403, body: { code: 'FORBIDDEN' } })
  const admin = await server.signIn()
  await admin.ask('/auth/register/config', close)
  expect(await register('berta')).toMatchObject({ status: 403, body: { code: 'REGISTRATION_CLOSED' } })
  // The following tests register users on the same server, so the setting has to be restored.
  await admin.ask('/auth/register/config', { method: 'PUT', body: { allowRegistration: true } })
})

it('keeps the current session after a password change, and ends all others with their sockets', async () => {
  const here = await server.register('carla')
  const elsewhere = await server.signIn('carla', 'secret-password')
  // Both sockets are opened before the change, so that the test can see which of them it ends.
  const [ownSocket, otherSocket] = [await here.listen(), await elsewhere.listen()]
  const change = (currentPassword: string) =>
    here.ask<{ token: string }>('/auth/change-password', {
      method: 'POST',
      body: { currentPassword, newPassword: 'a-new-password', newDisplayName: 'Carla' },
    })

  expect(await change('wrong')).toMatchObject({ status: 403, body: { code: 'WRONG_PASSWORD' } })
  const { body } = await change('secret-password')
  // The message has to arrive before the socket closes, so that the page learns the reason.
  await otherSocket.next('force-logout')
  expect(await otherSocket.closed).toBe(4401)
  expect((await elsewhere.ask('/me')).status).toBe(401)
  // Requests sent just before the token changed.
  expect((await here.ask('/me')).status).toBe(200)
  const renewed = server.visitor(body.token)
  expect((await renewed.ask('/me')).body).toMatchObject({ displayName: 'Carla' })
  expect(ownSocket.waiting()).not.toContain('force-logout')

  // Adds a second session, so that the list has one that is current and one that isn't. Sorting
  // makes the comparison independent of their order.
  await server.signIn('carla', 'a-new-password')
  const { sessions } = (await renewed.ask<{ sessions: { current: boolean }[] }>('/auth/sessions')).body
  expect(sessions.map(({ current }) => current).sort()).toEqual([false, true])
  await renewed.ask('/auth/logout', { method: 'POST' })
  // This socket was opened with the token from before the password change. Logging out with the
  // new token closes it too, because both belong to the same session.
  expect(await ownSocket.closed).toBe(4401)
  expect((await renewed.ask('/me')).status).toBe(401)
})

it('answers a wrong password with 403, and limits further attempts', async () => {
  const attempt = (password: string) =>
    server.visitor().ask('/auth/login', { method: 'POST', body: { username: 'dora', password } })
  await server.register('dora')
  // These ten failures use up the limit. The eleventh attempt is refused even with the right
  // password, since attempts are counted before the password is checked.
  for (let tries = 0; tries < 10; tries += 1) expect((await attempt('guess')).status).toBe(403)
  expect(await attempt('secret-password')).toMatchObject({ status: 429, body: { code: 'TOO_MANY_ATTEMPTS' } })
})

it('asks for the second factor, and accepts each code once', async () => {
  const secret = 'JBSWY3DPEHPK3PXP'
  // Reads the same key file as the server, which can therefore unseal the secret and match the
  // recovery hash stored below.
  const secrets = createSecrets(server.dataFolder)
  const db = openDatabase(server.dataFolder)
  await server.register('emma')
  const { id } = db.prepare("SELECT id FROM users WHERE username = 'emma'").get() as { id: string }
  db.prepare('UPDATE users SET twoFactorSecret = ? WHERE id = ?').run(secrets.seal(secret), id)
  // Hashes are made from the normalized form, in lower case and without the hyphen. Stored as
  // `ab3de-6gh9k`, the code would never match what a user types.
  db.prepare('INSERT INTO recovery_codes (userId, hash) VALUES (?, ?)').run(id, recoveryHash(secrets, 'ab3de6gh9k'))
  db.close()

  const start = async () => {
    const body = { username: 'emma', password: 'secret-password' }
    const answer = await server.visitor().ask<{ ticket: string }>('/auth/login', { method: 'POST', body })
    // The exact comparison also shows that the password alone yields no session token.
    expect(answer.body).toEqual({ requires2FA: true, ticket: expect.any(String), username: 'emma', expiresIn: 300 })
    return answer.body.ticket
  }
  const verify = (ticket: string, code: string) =>
    server.visitor().ask('/auth/2fa/verify', { method: 'POST', body: { ticket, code } })

  const ticket = await start()
  const code = codeAt(secret, currentStep())
  // Five digits can't equal a six-digit code. A wrong code leaves the ticket valid, as the next
  // line uses it again.
  expect(await verify(ticket, '12345')).toMatchObject({ status: 400, body: { code: 'TFA_INVALID_CODE' } })
  expect(await verify(ticket, code)).toMatchObject({ status: 200, body: { user: { username: 'emma' } } })
  // The error is about the ticket, which the successful sign-in has used up, and not about the
  // code.
  expect(await verify(ticket, code)).toMatchObject({ status: 400, body: { code: 'TFA_TICKET_EXPIRED' } })
  const again = await start()
  // With a new ticket the code itself is refused. If it was for step 100, `twoFactorStep` is now
  // 100, and the update that requires a value below 100 changes no row.
  expect(await verify(again, code)).toMatchObject({ body: { code: 'TFA_INVALID_CODE' } })
  // Typed in capitals and with a hyphen, the code is normalized to the stored form. Its row is
  // deleted on use, so the last attempt fails.
  expect((await verify(again, 'AB3DE-6GH9K')).status).toBe(200)
  expect(await verify(await start(), 'ab3de-6gh9k')).toMatchObject({ body: { code: 'TFA_INVALID_CODE' } })
})

it('calculates the same codes as authenticator apps', () => {
  // RFC 6238, appendix B: the last six digits.
  const secret = 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ'
  // Time 59 belongs to step 1, as 59 / 30 is rounded down. The second result covers the padding:
  // the remainder is 81804, which needs a leading zero.
  expect([59, 1111111109, 20000000000].map((time) => codeAt(secret, Math.floor(time / 30)))).toEqual([
    '287082',
    '081804',
    '353130',
  ])
})

it('allows protected routes only after re-authentication in the same session', async () => {
  const carla = await server.register('frida')
  const sudo = (password: string) =>
    carla.ask<{ sudoToken: string }>('/auth/sudo', { method: 'POST', body: { password } })
  expect(await sudo('wrong')).toMatchObject({ status: 403, body: { code: 'WRONG_PASSWORD' } })
  const { sudoToken } = (await sudo('secret-password')).body

  const db = openDatabase(join(server.dataFolder))
  // Shares the database and key file with the running server, so it accepts the tokens issued
  // there.
  const auth = createAuth(db, createSecrets(server.dataFolder))
  const user = auth.findByToken(carla.token) as SignedInUser
  // Calls the check with just the one header it needs, and turns the outcome into a string:
  // `open`, or the code of the error.
  const open = (token?: string, as = user) => {
    try {
      auth.requireSudo({ headers: { 'x-sudo-token': token } } as unknown as FastifyRequest, as)
      return 'open'
    } catch (error) {
      return (error as { code: string }).code
    }
  }
  expect(open(sudoToken)).toBe('open')
  expect(open()).toBe('SUDO_REQUIRED')
  // A session token is signed with the key of another purpose, so its signature doesn't match
  // here.
  expect(open(carla.token)).toBe('SUDO_INVALID')
  // The token itself is valid, but is bound to the session in which the password was entered.
  expect(open(sudoToken, { ...user, sessionId: 'another' })).toBe('SUDO_INVALID')
  db.close()
})
