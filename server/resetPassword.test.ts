/*
 * Resets the password of `admin` with the real script, run as a child process on the data folder
 * of a live test server, then signs in with the printed password.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { expect, it } from 'vitest'
import { startTestServer } from './tests/testServer'

it('lets an administrator in again who lost password and second factor', async () => {
  const server = await startTestServer()
  const lost = await server.signIn()
  const db = new SqliteDatabase(join(server.dataFolder, 'sorna-note.db'))
  db.exec(`UPDATE users SET twoFactorSecret = 'lost' WHERE username = 'admin'`)
  db.close()
  const imports = ['--import', './e2e/quickPasswords.mjs', '--import', 'tsx']
  // Throws if the script exits with code 1, as it does for an unknown username.
  const output = execFileSync(process.execPath, [...imports, 'server/resetPassword.ts', 'admin'], {
    env: { ...process.env, SORNA_DATA: server.dataFolder },
    encoding: 'utf8',
  })
  const password = /password of admin is (\S+)/.exec(output)?.[1] ?? ''
  expect((await (await server.signIn('admin', password)).ask('/me')).status).toBe(200)
  // The script deletes the user's rows in `sessions`.
  expect((await lost.ask('/me')).status).toBe(401)
  await server.close()
})
