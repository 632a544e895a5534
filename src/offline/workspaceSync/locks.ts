import type { LocalDb } from '../store/db'

/*
 * All windows of a browser share one copy, and would only hinder one another. Browsers lend locks to safe pages alone;
 * elsewhere each window works for itself, which costs time and nothing else.
 */

const { locks } = navigator as { locks?: LockManager }

/** Waits until no other window is at it. */
export async function withNotesLock<T>(db: LocalDb, signal: AbortSignal, work: () => Promise<T>): Promise<T> {
  return locks ? locks.request(`sorna-offline-notes:${db.name}`, { signal }, work) : work()
}

/** null: another window does the same already. */
export async function withFilesLockIfFree<T>(db: LocalDb, work: () => Promise<T>): Promise<T | null> {
  if (!locks) return work()
  return locks.request(`sorna-offline-files:${db.name}`, { ifAvailable: true }, async (lock) => (lock ? work() : null))
}
