import { getTokenUserId } from '@/api/session'
import { on } from '@/lib/events'

const cookieKey = 'mi-cloud-cookie'

/** As good as a password for the cloud: only this tab has it, until it closes or somebody else signs in. */
export function loadMiCloudCookie(): string {
  try {
    return sessionStorage.getItem(cookieKey) ?? ''
  } catch {
    // A browser that keeps nothing has none.
    return ''
  }
}

export function saveMiCloudCookie(cookie: string): void {
  try {
    sessionStorage.setItem(cookieKey, cookie)
  } catch {
    // It has to be pasted again, then.
  }
}

export function clearMiCloudCookie(): void {
  try {
    sessionStorage.removeItem(cookieKey)
  } catch {
    // Nothing was kept either.
  }
}

/** The next account must not find it. */
export function forgetMiCloudCookieOfOthers(): void {
  let user = getTokenUserId()
  on('sorna:token-changed', () => {
    const now = getTokenUserId()
    if (now !== user) clearMiCloudCookie()
    user = now
  })
}
