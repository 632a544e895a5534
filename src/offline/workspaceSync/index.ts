import type { OfflineSyncState } from './progress'

/* Keeps workspaces available offline. The app's start imports only this file; the rest is loaded with the first run. */

export { setOfflineSyncUser } from './session'

interface OfflineSyncOptions {
  /** Run even if the chosen interval hasn't passed since the last run. */
  force?: boolean
  /** Resolve once the notes are downloaded; their files follow in the background. */
  until?: 'notes'
}

/** Never rejects: errors are reported in the returned state. */
export async function startOfflineWorkspaceSync({
  force = false,
  until,
}: OfflineSyncOptions = {}): Promise<OfflineSyncState> {
  const { startRun } = await import('./run')
  const run = startRun(force)
  return until === 'notes' ? run.notes : run.all
}
