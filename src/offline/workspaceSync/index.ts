import type { OfflineSyncState } from './progress'

/*
 * Keeps whole spaces on this device. The start of the application knows only this door; the rest is loaded with the first
 * run.
 */

export { setOfflineSyncUser } from './session'

interface OfflineSyncOptions {
  /** Also when the last run is younger than the chosen interval. */
  force?: boolean
  /** Answers as soon as the notes are here; their files go on arriving. */
  until?: 'notes'
}

/** What goes wrong stands in the answer. */
export async function startOfflineWorkspaceSync({
  force = false,
  until,
}: OfflineSyncOptions = {}): Promise<OfflineSyncState> {
  const { startRun } = await import('./run')
  const run = startRun(force)
  return until === 'notes' ? run.notes : run.all
}
