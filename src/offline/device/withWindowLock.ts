import { randomUuid } from '@/lib/randomUuid'
import { wait } from '@/lib/wait'
import { areOtherPagesOpen, isOtherPageOpen, pageId } from './page'

/** The lease of a crashed window expires after this time (ms). */
const leaseTime = 90_000
/** After this time (ms), another window's claim is visible here. */
const claimTime = 50

/** Runs `work` in one window at a time. It should check first what others have already done. */
export function withWindowLock<T>(name: string, work: () => Promise<T>): Promise<T> {
  const locks = typeof navigator === 'undefined' ? undefined : (navigator as { locks?: LockManager }).locks
  return locks ? (locks.request(name, work) as Promise<T>) : withLease(`sorna-lock:${name}`, work)
}

/** Fallback for pages on plain http, where the Web Locks API is missing. */
async function withLease<T>(key: string, work: () => Promise<T>): Promise<T> {
  const claim = randomUuid()

  function currentClaim(): string | undefined {
    const [activeClaim, page, until] = (localStorage.getItem(key) ?? '').split(' ')
    const isAlive = Number(until) > Date.now() && (page === pageId || isOtherPageOpen(page))
    return isAlive ? activeClaim : undefined
  }

  function renew(): boolean {
    try {
      localStorage.setItem(key, `${claim} ${pageId} ${Date.now() + leaseTime}`)
      return true
    } catch {
      return false
    }
  }

  while (currentClaim() !== claim) {
    if (currentClaim() !== undefined) {
      await wait(4 * claimTime)
      continue
    }
    // If storage is full, the work runs without a lease.
    if (!renew() || !areOtherPagesOpen()) break
    await wait(claimTime)
  }
  const renewing = setInterval(renew, leaseTime / 3)
  try {
    return await work()
  } finally {
    clearInterval(renewing)
    if (currentClaim() === claim) localStorage.removeItem(key)
  }
}
