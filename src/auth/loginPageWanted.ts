const wantedKey = 'sorna-login-page-wanted'

/** The user wants to sign in with another account: skips quick login, which would offer the current one. */
export function wantLoginPage(): void {
  try {
    sessionStorage.setItem(wantedKey, '1')
  } catch {
    // Quick login is offered then.
  }
}

/** Until the program is restarted. */
export function isLoginPageWanted(): boolean {
  try {
    return sessionStorage.getItem(wantedKey) !== null
  } catch {
    return false
  }
}
