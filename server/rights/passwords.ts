import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'
import { createFairSemaphore } from '../scheduling/fairQueue'
import { createThrottle } from './throttle'

const cost = { N: 2 ** 15, r: 8, p: 3 }
const newPasswords = createThrottle(60, 10 * 60)
const forAccounts = createFairSemaphore(2)
const forDoors = createFairSemaphore(2)

/** Of accounts. `who` waits for it: an account, or the network of somebody without one. */
export const hashPassword = (password: string, who = '') => forAccounts(who, () => hash(password))

export function isPasswordCorrect(password: string, stored: string, who = ''): Promise<boolean> {
  return forAccounts(who, () => matches(password, stored))
}

/** Of links and folders, which anybody may make by the hundred: no sign-in waits for them. */
export function hashResourcePassword(password: string, userId: string): Promise<string> {
  newPasswords.attempt(userId)
  return forDoors(userId, () => hash(password))
}

export function isResourcePasswordCorrect(password: string, stored: string, who: string): Promise<boolean> {
  return forDoors(who, () => matches(password, stored))
}

/** `scrypt$N$r$p$salt$hash`: an old hash stays readable when the cost goes up. */
async function hash(password: string): Promise<string> {
  const salt = randomBytes(16)
  const key = await derive(password, salt, cost)
  return ['scrypt', cost.N, cost.r, cost.p, salt.toString('base64url'), key.toString('base64url')].join('$')
}

async function matches(password: string, stored: string): Promise<boolean> {
  const [, N, r, p, salt = '', hash = ''] = stored.split('$')
  const expected = Buffer.from(hash, 'base64url')
  const given = await derive(password, Buffer.from(salt, 'base64url'), { N: Number(N), r: Number(r), p: Number(p) })
  return timingSafeEqual(given, expected)
}

function derive(password: string, salt: Buffer, options: ScryptOptions): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    scrypt(password, salt, 32, { ...options, maxmem: 128 * 2 ** 20 }, (error, key) => {
      if (error) reject(error)
      else resolve(key)
    })
  })
}
