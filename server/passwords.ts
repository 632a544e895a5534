import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'
import { createThrottle } from './throttle'

const cost = { N: 2 ** 15, r: 8, p: 3 }

/** `scrypt$N$r$p$salt$hash`: an old hash stays readable when the cost goes up. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  const hash = await derive(password, salt, cost)
  return ['scrypt', cost.N, cost.r, cost.p, salt.toString('base64url'), hash.toString('base64url')].join('$')
}

export async function isPassword(password: string, stored: string): Promise<boolean> {
  const [, N, r, p, salt = '', hash = ''] = stored.split('$')
  const expected = Buffer.from(hash, 'base64url')
  const given = await derive(password, Buffer.from(salt, 'base64url'), { N: Number(N), r: Number(r), p: Number(p) })
  return timingSafeEqual(given, expected)
}

/** Of links and folders, which anybody may make by the hundred. */
const newPasswords = createThrottle(60, 10 * 60)
const mostAtOnce = 2
const waiting = new Map<string, (() => void)[]>()
let running = 0

/** The password of a link or a folder: `isPassword` and `hashPassword` are for accounts, which never wait for these. */
export function hashDoorPassword(password: string, userId: string): Promise<string> {
  newPasswords.attempt(userId)
  return inTurn(userId, () => hashPassword(password))
}

/** `visitor`: an account, or the network of somebody without one. */
export function isDoorPassword(password: string, stored: string, visitor: string): Promise<boolean> {
  return inTurn(visitor, () => isPassword(password, stored))
}

/** Two at a time. Of those who wait, each gets one before anybody gets the next. */
async function inTurn<T>(who: string, work: () => Promise<T>): Promise<T> {
  if (running >= mostAtOnce) {
    await new Promise<void>((begin) => waiting.set(who, [...(waiting.get(who) ?? []), begin]))
  } else running += 1
  try {
    return await work()
  } finally {
    const [next] = waiting
    if (next) {
      const [name, [begin, ...rest]] = next
      waiting.delete(name)
      if (rest.length > 0) waiting.set(name, rest)
      begin?.()
    } else running -= 1
  }
}

function derive(password: string, salt: Buffer, options: ScryptOptions): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    scrypt(password, salt, 32, { ...options, maxmem: 128 * 2 ** 20 }, (error, key) => {
      if (error) reject(error)
      else resolve(key)
    })
  })
}
