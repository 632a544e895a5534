import { Refusal } from '../refusal'
import { createLruCache } from '../scheduling/lruCache'

/**
 * Counts attempts before they are judged, so that many at once count too. A success takes back only itself: signing in
 * to an account of one's own buys no further guesses at others. Kept in memory: a restart forgives, and so do thousands of
 * others' attempts after one's last.
 */
export function createThrottle(limit: number, seconds: number, refusalOf = tooManyAttempts) {
  const attempts = createLruCache<{ count: number; until: number }>(20_000)

  return {
    attempt(key: string) {
      const now = Date.now()
      const known = attempts.get(key)
      const entry = known && known.until > now ? known : { count: 0, until: now + seconds * 1000 }
      if (entry.count >= limit) throw refusalOf(Math.ceil((entry.until - now) / 60_000))
      entry.count += 1
      attempts.set(key, entry)
    },
    succeeded(key: string) {
      const entry = attempts.get(key)
      if (entry && entry.count > 0) entry.count -= 1
    },
  }
}

function tooManyAttempts(minutes: number): Refusal {
  return new Refusal(429, 'TOO_MANY_ATTEMPTS', {
    en: `Too many attempts. Please try again in ${minutes} min.`,
    zh: `尝试次数过多，请在 ${minutes} 分钟后重试`,
  })
}
