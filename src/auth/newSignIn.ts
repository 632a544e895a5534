import { getAuthToken } from '@/api/session'

const key = 'sorna-new-sign-in'

/** With a second factor, the page starts over between the sign-in and what is offered after it. */
export function recordNewSignIn(username: string): void {
  try {
    sessionStorage.setItem(key, username)
  } catch {
    // Nothing is offered, then.
  }
}

/** Once. null: whoever is here was signed in before. */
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
