import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'
import { createFairSemaphore } from '../scheduling/fairQueue'
import { createThrottle } from './throttle'

const cost = { N: 2 ** 15, r: 8, p: 3 }
const newPasswordLimit = createThrottle(60, 10 * 60)
const runForAccount = createFairSemaphore(2)
const runForResource = createFairSemaphore(2)

/** For passwords of accounts. `client`: the account or network that waits, for a fair order. */
export const hashPassword = (password: string, client = '') => runForAccount(client, () => hash(password))

export function isPasswordCorrect(password: string, stored: string, client = ''): Promise<boolean> {
  return runForAccount(client, () => matches(password, stored))
}

/** For passwords of links and folders. Users can create hundreds: their own queue keeps sign-ins fast. */
export function hashResourcePassword(password: string, userId: string): Promise<string> {
  newPasswordLimit.attempt(userId)
  return runForResource(userId, () => hash(password))
}

export function isResourcePasswordCorrect(password: string, stored: string, client: string): Promise<boolean> {
  return runForResource(client, () => matches(password, stored))
}

/** `scrypt$N$r$p$salt$hash`. Contains the cost, so that old hashes stay valid when it is raised. */
async function hash(password: string): Promise<string> {
  const salt = randomBytes(16)
  const key = await derive(password, salt, cost)
  return ['scrypt', cost.N, cost.r, cost.p, salt.toString('base64url'), key.toString('base64url')].join('$')
}

async function matches(password: string, stored: string): Promise<boolean> {
  const [, N, r, p, salt = '', hash = ''] = stored.split('$')
  const expected = Buffer.from(hash, 'base64url')
  const derived = await derive(password, Buffer.from(salt, 'base64url'), { N: Number(N), r: Number(r), p: Number(p) })
  return timingSafeEqual(derived, expected)
}

function derive(password: string, salt: Buffer, options: ScryptOptions): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    scrypt(password, salt, 32, { ...options, maxmem: 128 * 2 ** 20 }, (error, key) => {
      if (error) reject(error)
      else resolve(key)
    })
  })
}
