let user: string | null = null
let leaving = new AbortController()

export const offlineSyncUser = () => user

/** The abort signal of the current run, or of the next one. */
export const runSignal = () => leaving.signal

/**
 * Sets the user whose workspaces are downloaded, or null. Call before the local store is switched, since runs write to
 * it.
 */
export function setOfflineSyncUser(userId: string | null): void {
  if (userId === user) return
  abortOfflineWorkspaceSync()
  user = userId
}

export function abortOfflineWorkspaceSync(): void {
  leaving.abort()
  leaving = new AbortController()
}
