import { forEachConcurrent } from '@/lib/forEachConcurrent'
import type { Services } from '../services'
import type { Database } from '../types'

export type PendingFiles = ReturnType<typeof createPendingFiles>

/**
 * For files that are written to the disk before their records are stored. Call `register` first, then write the files,
 * then call `confirm` in the transaction that stores the records, or `discard` after a failure. If the server stops in
 * between, its next start deletes the files.
 */
export function createPendingFiles({ db, files, transaction }: Pick<Services, 'db' | 'files' | 'transaction'>) {
  const insert = db.prepare('INSERT INTO arriving_files (id) VALUES (?)')
  const remove = db.prepare('DELETE FROM arriving_files WHERE id = ?')
  const isStored = db.prepare('SELECT 1 FROM attachments WHERE id = ?')

  function register(ids: Iterable<string>): void {
    transaction(() => {
      for (const id of ids) insert.run(id)
    })
  }

  /** Call in a transaction. */
  function confirm(ids: Iterable<string>): void {
    for (const id of ids) remove.run(id)
  }

  /** Deletes the files, except those whose records are stored after all. */
  async function discard(ids: Iterable<string>): Promise<void> {
    await forEachConcurrent([...ids], async (id) => {
      // The record was committed before a later step failed, so the file may be in use.
      if (isStored.get(id)) return
      try {
        await files.remove(id)
        remove.run(id)
      } catch (error) {
        console.error('An unused file could not be deleted:', error)
      }
    })
  }

  return { register, confirm, discard }
}

/** Schedules the files of interrupted writes for deletion. Call before the first request. */
export function discardPendingFiles(db: Database): void {
  db.exec('INSERT OR IGNORE INTO gone_files (id) SELECT id FROM arriving_files; DELETE FROM arriving_files')
}
