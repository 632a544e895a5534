import { randomUuid } from '@/lib/randomUuid'
import { wait } from '@/lib/wait'
import { areOthersOpen, isOtherPageOpen, pageId } from './page'

/** A window that has crashed without a word gives way after this long. */
const leaseTime = 90_000
/** By then, a claim of another window has come over. */
const claimTime = 50

/** One window at a time: the others wait, then look what is left to do. */
export function withWindowLock<T>(name: string, work: () => Promise<T>): Promise<T> {
  const locks = typeof navigator === 'undefined' ? undefined : (navigator as { locks?: LockManager }).locks
  return locks ? (locks.request(name, work) as Promise<T>) : withLease(`sorna-lock:${name}`, work)
}

/** For pages on plain http, to which browsers lend no locks. */
async function withLease<T>(key: string, work: () => Promise<T>): Promise<T> {
  const claim = randomUuid()

  function holder(): string | undefined {
    const [held, page, until] = (localStorage.getItem(key) ?? '').split(' ')
    const isAlive = Number(until) > Date.now() && (page === pageId || isOtherPageOpen(page))
    return isAlive ? held : undefined
  }

  function renew(): boolean {
    try {
      localStorage.setItem(key, `${claim} ${pageId} ${Date.now() + leaseTime}`)
      return true
    } catch {
      return false
    }
  }

  while (holder() !== claim) {
    if (holder() !== undefined) {
      await wait(4 * claimTime)
      continue
    }
    // On a full device the work matters more.
    if (!renew() || !areOthersOpen()) break
    await wait(claimTime)
  }
  const renewing = setInterval(renew, leaseTime / 3)
  try {
    return await work()
  } finally {
    clearInterval(renewing)
    if (holder() === claim) localStorage.removeItem(key)
  }
}
