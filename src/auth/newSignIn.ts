import { getAuthToken } from '@/api/session'

const key = 'sorna-new-sign-in'

/** Remembers a new sign-in, to offer quick login after it. With a second factor, the page reloads in between. */
export function recordNewSignIn(username: string): void {
  try {
    sessionStorage.setItem(key, username)
  } catch {
    // Quick login is not offered then.
  }
}

/** Returns a new sign-in once. null: the user was already signed in. */
export function takeNewSignIn(): { token: string; username: string } | null {
  try {
    const username = sessionStorage.getItem(key)
    sessionStorage.removeItem(key)
    const token = getAuthToken()
    return username && token ? { token, username } : null
  } catch {
    return null
  }
}
