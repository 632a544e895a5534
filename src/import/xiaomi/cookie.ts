import { getTokenUserId } from '@/api/session'
import { on } from '@/lib/events'

const cookieKey = 'mi-cloud-cookie'

/** The cookie gives full access to the cloud account: it is only stored for this tab, until another user signs in. */
export function loadMiCloudCookie(): string {
  try {
    return sessionStorage.getItem(cookieKey) ?? ''
  } catch {
    // The browser blocks storage.
    return ''
  }
}

export function saveMiCloudCookie(cookie: string): void {
  try {
    sessionStorage.setItem(cookieKey, cookie)
  } catch {
    // Not stored: the user has to paste it again.
  }
}

export function clearMiCloudCookie(): void {
  try {
    sessionStorage.removeItem(cookieKey)
  } catch {
    // Storage is blocked, so there is nothing to remove.
  }
}

/** Call at start-up. Deletes the cookie when another user signs in. */
export function clearMiCloudCookieOnUserChange(): void {
  let userId = getTokenUserId()
  on('sorna:token-changed', () => {
    const newUserId = getTokenUserId()
    if (newUserId !== userId) clearMiCloudCookie()
    userId = newUserId
  })
}
