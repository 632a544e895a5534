/*
 * Checks over HTTP what a program can reach with an access token. Both tests share one server and
 * one signed-in user, and a second connection to the server's database, through which they write
 * and read rows directly. A token is inserted as a row here, without a route, and its text then
 * becomes a visitor that asks like any other program.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Notebook } from '@/api/records'
import { createTokenText, hashToken } from './accessTokens'
import { type Database, openDatabase } from './db'
import { startTestServer, type Visitor } from './testServer'

let server: Awaited<ReturnType<typeof startTestServer>>
let db: Database
let user: Visitor

beforeAll(async () => {
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  user = await server.signIn()
})
afterAll(async () => {
  db.close()
  await server.close()
})

/**
 * Stores only the hash; the text itself goes to the visitor. `ending` is spread last, so that its
 * dates replace the nulls before it.
 */
async function handOut(id: string, scopes: string[], ending: { expiresAt?: string; revokedAt?: string } = {}) {
  const token = createTokenText()
  const userId = (await user.ask<{ id: string }>('/me')).body.id
  db.prepare(
    `INSERT INTO access_tokens (id, userId, name, hash, scopes, resourceMode, createdAt, expiresAt, revokedAt)
     VALUES (@id, @userId, @id, @hash, @scopes, 'unrestricted', '', @expiresAt, @revokedAt)`,
  ).run({
    id,
    userId,
    hash: hashToken(token),
    scopes: JSON.stringify(scopes),
    expiresAt: null,
    revokedAt: null,
    ...ending,
  })
  return server.visitor(token)
}

it('opens what its scopes name to another program, and counts its calls', async () => {
  const program = await handOut('reader', ['notes:read'])
  const missing = { status: 403, body: { code: 'TOKEN_SCOPE_MISSING' } }
  expect((await program.ask('/notes')).status).toBe(200)
  expect((await program.ask('/notes?isFavorite=1')).status).toBe(200)
  expect(await program.ask('/notes', { method: 'POST', body: { title: 'New' } })).toMatchObject(missing)
  expect(await program.ask('/me')).toMatchObject(missing)
  expect(await program.ask('/auth/sudo', { method: 'POST', body: { password: 'tulip586' } })).toMatchObject(missing)
  await expect(program.listen()).rejects.toThrow('4401')
  const count = db.prepare("SELECT count FROM access_token_calls WHERE tokenId = 'reader'").pluck()
  // Only the two permitted calls count: the refused ones leave the number at 2. It is polled,
  // since it may be written after the answer.
  await expect.poll(() => count.get(), { timeout: 10_000 }).toBe(2)
})

it('is worth nothing once it is over, revoked, or its user disabled', async () => {
  const scopes = ['notebooks:read']
  const over = await handOut('over', scopes, { expiresAt: '2020-01-01 00:00:00' })
  const revoked = await handOut('revoked', scopes, { revokedAt: '2020-01-01 00:00:00' })
  // Has the same scope as the two others, which shows that their 401 comes from the dates alone.
  const good = await handOut('good', scopes)
  expect([(await over.ask('/notebooks')).status, (await revoked.ask('/notebooks')).status]).toEqual([401, 401])
  expect((await good.ask<Notebook[]>('/notebooks')).body).toHaveLength(1)
  db.exec('UPDATE users SET isDisabled = 1')
  expect((await good.ask('/notebooks')).status).toBe(401)
  // Server and user belong to the whole file, so the flag must not outlast this test.
  db.exec('UPDATE users SET isDisabled = 0')
})
