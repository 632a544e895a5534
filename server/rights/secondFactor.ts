import { createHmac, randomBytes, randomInt } from 'node:crypto'
import type { Database } from '../types'
import type { UserRow } from './auth'
import type { Secrets } from './secrets'

const stepSeconds = 30
const base32 = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'
const recoveryCodeCount = 10
/** Without characters that look alike on paper. */
const recoveryLetters = 'abcdefghjkmnpqrstuvwxyz23456789'

/** The six-digit code for a time step (TOTP, RFC 6238). `secret`: Base32. */
export function codeAt(secret: string, step: number): string {
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(step))
  const hash = createHmac('sha1', fromBase32(secret)).update(counter).digest()
  const offset = (hash.at(-1) ?? 0) & 15
  return String((hash.readUInt32BE(offset) & 0x7fffffff) % 1_000_000).padStart(6, '0')
}

export const currentStep = () => Math.floor(Date.now() / 1000 / stepSeconds)

/** 160 random bits in Base32, for an authenticator app. */
export const createSecret = () => [...randomBytes(32)].map((byte) => base32[byte & 31]).join('')

/** The time step of a typed code. undefined if it is wrong. Clocks may differ by one step. */
export function stepOf(secret: string, typed: string): number | undefined {
  const code = normalized(typed)
  const current = currentStep()
  return [current - 1, current, current + 1].find((candidate) => codeAt(secret, candidate) === code)
}

/** Checks a code of the app or a recovery code. Each is valid only once. */
export function acceptSecondFactor(db: Database, secrets: Secrets, user: UserRow, typed: string): boolean {
  const step = stepOf(secrets.unseal(user.twoFactorSecret ?? ''), typed)
  if (step !== undefined) {
    const used = db.prepare('UPDATE users SET twoFactorStep = @step WHERE id = @id AND twoFactorStep < @step')
    return used.run({ step, id: user.id }).changes === 1
  }
  const recovery = db.prepare('DELETE FROM recovery_codes WHERE userId = ? AND hash = ?')
  return recovery.run(user.id, recoveryHash(secrets, normalized(typed))).changes === 1
}

/** Replaces the user's recovery codes. Call inside a transaction. Only hashes are stored. */
export function createRecoveryCodes(db: Database, secrets: Secrets, userId: string): string[] {
  const part = () => Array.from({ length: 5 }, () => recoveryLetters[randomInt(recoveryLetters.length)]).join('')
  const codes = Array.from({ length: recoveryCodeCount }, () => `${part()}-${part()}`)
  db.prepare('DELETE FROM recovery_codes WHERE userId = ?').run(userId)
  const insert = db.prepare('INSERT INTO recovery_codes (userId, hash) VALUES (?, ?)')
  for (const code of codes) insert.run(userId, recoveryHash(secrets, normalized(code)))
  return codes
}

/** `code`: lower case, without the hyphen. */
export const recoveryHash = (secrets: Secrets, code: string) => secrets.mac('recovery-code', code)

const normalized = (typed: string) => typed.toLowerCase().replace(/[\s-]/g, '')

function fromBase32(text: string): Buffer {
  const bits = [...text].map((letter) => base32.indexOf(letter).toString(2).padStart(5, '0')).join('')
  return Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)))
}
