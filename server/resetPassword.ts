import { randomBytes } from 'node:crypto'
import { join, resolve } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { hashPassword } from './rights/passwords'

/*
 * For owners who can't sign in any more: `node --import tsx server/resetPassword.ts <username>` gives an account a new
 * password, turns its second factor off and ends its sessions. Works beside a running server.
 */

const [username = ''] = process.argv.slice(2)
const path = join(resolve(process.env.SORNA_DATA || 'data'), 'sorna-note.db')
const password = randomBytes(12).toString('base64url')

try {
  const db = new SqliteDatabase(path, { fileMustExist: true })
  const passwordHash = await hashPassword(password)
  const isFound = db.transaction(() => {
    const id = db.prepare('SELECT id FROM users WHERE username = ?').pluck().get(username)
    if (!id) return false
    db.prepare('UPDATE users SET passwordHash = ?, twoFactorSecret = NULL, twoFactorSince = NULL WHERE id = ?').run(
      passwordHash,
      id,
    )
    for (const table of ['recovery_codes', 'sessions']) db.prepare(`DELETE FROM ${table} WHERE userId = ?`).run(id)
    return true
  })
  if (isFound.immediate()) {
    console.log(`The new password of ${username} is ${password}`)
    console.log('Sign in with it, and choose your own in the settings.')
  } else {
    const administrators = db.prepare(`SELECT username FROM users WHERE role = 'admin'`).pluck().all()
    console.error(`Please name an account. The administrators are: ${administrators.join(', ')}`)
    process.exitCode = 1
  }
} catch (error) {
  console.error(`${path} can't be changed: ${(error as Error).message}`)
  process.exitCode = 1
}
