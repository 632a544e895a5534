const requestedKey = 'sorna-login-page-wanted'

/** Call before the user signs in with another account: skips quick login, which would offer the current one. */
export function requestLoginPage(): void {
  try {
    sessionStorage.setItem(requestedKey, '1')
  } catch {
    // Quick login is offered then.
  }
}

/** Stays true until the program is restarted. */
export function isLoginPageRequested(): boolean {
  try {
    return sessionStorage.getItem(requestedKey) !== null
  } catch {
    return false
  }
}
