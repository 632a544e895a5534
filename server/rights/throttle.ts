import { HttpError } from '../httpError'
import { createLruCache } from '../scheduling/lruCache'

/**
 * Limits attempts per key, such as password guesses. Call `attempt` before checking, so that simultaneous attempts
 * count. A success reverts only its own attempt: signing in to one's own account allows no further guesses at others.
 * The counts are in memory, and lost at a restart or when there are too many keys.
 */
export function createThrottle(limit: number, seconds: number, createError = tooManyAttempts) {
  const attempts = createLruCache<{ count: number; until: number }>(20_000)

  return {
    attempt(key: string) {
      const now = Date.now()
      const existing = attempts.get(key)
      const entry = existing && existing.until > now ? existing : { count: 0, until: now + seconds * 1000 }
      if (entry.count >= limit) throw createError(Math.ceil((entry.until - now) / 60_000))
      entry.count += 1
      attempts.set(key, entry)
    },
    recordSuccess(key: string) {
      const entry = attempts.get(key)
      if (entry && entry.count > 0) entry.count -= 1
    },
  }
}

function tooManyAttempts(minutes: number): HttpError {
  return new HttpError(429, 'TOO_MANY_ATTEMPTS', {
    en: `Too many attempts. Please try again in ${minutes} min.`,
    zh: `尝试次数过多，请在 ${minutes} 分钟后重试`,
  })
}
