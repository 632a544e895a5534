import { createHmac } from 'node:crypto'
import type { UserRow } from './auth'
import type { Database } from './db'
import type { Secrets } from './secrets'

const stepSeconds = 30

/** The six digits that an authenticator app shows in a time step. The secret is what the app was given, in Base32. */
export function codeAt(secret: string, step: number): string {
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(step))
  const hash = createHmac('sha1', fromBase32(secret)).update(counter).digest()
  const offset = (hash.at(-1) ?? 0) & 15
  return String((hash.readUInt32BE(offset) & 0x7fffffff) % 1_000_000).padStart(6, '0')
}

export function currentStep(): number {
  return Math.floor(Date.now() / 1000 / stepSeconds)
}

/** Takes a code of the app or one of the recovery codes, each only once. */
export function acceptSecondFactor(db: Database, secrets: Secrets, user: UserRow, typed: string): boolean {
  const code = typed.toLowerCase().replace(/[\s-]/g, '')
  const secret = secrets.unseal(user.twoFactorSecret ?? '')
  const now = currentStep()
  const step = [now - 1, now, now + 1].find((candidate) => codeAt(secret, candidate) === code)
  if (step !== undefined) {
    const used = db.prepare('UPDATE users SET twoFactorStep = @step WHERE id = @id AND twoFactorStep < @step')
    return used.run({ step, id: user.id }).changes === 1
  }
  const recovery = db.prepare('DELETE FROM recovery_codes WHERE userId = ? AND hash = ?')
  return recovery.run(user.id, recoveryHash(secrets, code)).changes === 1
}

/** Of a code without its hyphen, in small letters. */
export function recoveryHash(secrets: Secrets, code: string): string {
  return secrets.mac('recovery-code', code)
}

function fromBase32(text: string): Buffer {
  const bits = [...text]
    .map((letter) => 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'.indexOf(letter).toString(2).padStart(5, '0'))
    .join('')
  return Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)))
}
