const wantedKey = 'sorna-login-page-wanted'

/** Call before the user signs in with another account: skips quick login, which would offer the current one. */
export function wantLoginPage(): void {
  try {
    sessionStorage.setItem(wantedKey, '1')
  } catch {
    // Quick login is offered then.
  }
}

/** Stays true until the program is restarted. */
export function isLoginPageWanted(): boolean {
  try {
    return sessionStorage.getItem(wantedKey) !== null
  } catch {
    return false
  }
}
