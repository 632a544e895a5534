let user: string | null = null
let abortController = new AbortController()

export const getOfflineSyncUserId = () => user

/** The abort signal of the current run, or of the next one. */
export const getRunSignal = () => abortController.signal

/** Call before the local store is switched, since runs write to it. */
export function setOfflineSyncUser(userId: string | null): void {
  if (userId === user) return
  abortOfflineWorkspaceSync()
  user = userId
}

export function abortOfflineWorkspaceSync(): void {
  abortController.abort()
  abortController = new AbortController()
}
