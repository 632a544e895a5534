let user: string | null = null
let leaving = new AbortController()

export const offlineSyncUser = () => user

/** Of the run that is under way, or of the next one. */
export const runSignal = () => leaving.signal

/** Whose spaces are kept; null: nobody's. Comes before the local store changes hands, since a run writes there. */
export function setOfflineSyncUser(userId: string | null): void {
  if (userId === user) return
  abortOfflineWorkspaceSync()
  user = userId
}

export function abortOfflineWorkspaceSync(): void {
  leaving.abort()
  leaving = new AbortController()
}
