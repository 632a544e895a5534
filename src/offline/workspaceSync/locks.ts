import type { LocalDb } from '../store/db'

/*
 * All windows of a browser share one copy, so only one of them downloads at a time. The Web Locks API exists only in
 * secure contexts; without it, each window downloads for itself, which is slower but safe.
 */

const { locks } = navigator as { locks?: LockManager }

/** Runs `work` once no other window is syncing notes. */
export async function withNotesLock<T>(db: LocalDb, signal: AbortSignal, work: () => Promise<T>): Promise<T> {
  return locks ? locks.request(`sorna-offline-notes:${db.name}`, { signal }, work) : work()
}

/** Returns null without running `work` if another window is already downloading files. */
export async function withFilesLockIfFree<T>(db: LocalDb, work: () => Promise<T>): Promise<T | null> {
  if (!locks) return work()
  return locks.request(`sorna-offline-files:${db.name}`, { ifAvailable: true }, async (lock) => (lock ? work() : null))
}
