import type { LocalDb } from '../store/db'

/* One window at a time downloads the shared copy. Without the Web Locks API, each one does: slower, but safe. */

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
