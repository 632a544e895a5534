const wantedKey = 'sorna-login-page-wanted'

/** The user goes there for another account: the phone doesn't offer the one that was just left. */
export function wantLoginPage(): void {
  try {
    sessionStorage.setItem(wantedKey, '1')
  } catch {
    // It is offered once more, then.
  }
}

/** Since the program was started. */
export function isLoginPageWanted(): boolean {
  try {
    return sessionStorage.getItem(wantedKey) !== null
  } catch {
    return false
  }
}
