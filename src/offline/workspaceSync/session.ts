let currentUserId: string | null = null
let abortController = new AbortController()

export const getOfflineSyncUserId = () => currentUserId

/** The abort signal of the current run, or of the next one. */
export const getRunSignal = () => abortController.signal

/** Call before the local store is switched, since runs write to it. */
export function setOfflineSyncUser(userId: string | null): void {
  if (userId === currentUserId) return
  abortOfflineWorkspaceSync()
  currentUserId = userId
}

export function abortOfflineWorkspaceSync(): void {
  abortController.abort()
  abortController = new AbortController()
}
