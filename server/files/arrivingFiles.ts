import { forEachConcurrent } from '@/lib/forEachConcurrent'
import type { Services } from '../services'
import type { Database } from '../types'

export type Arrivals = ReturnType<typeof createArrivals>

/**
 * Files that have to be on the disk before the rows that need them: `expect` them, bring them, and say `arrived` in the
 * transaction that stores those rows. What a stopped server left in between goes at its next start.
 */
export function createArrivals({ db, files, transaction }: Pick<Services, 'db' | 'files' | 'transaction'>) {
  const insert = db.prepare('INSERT INTO arriving_files (id) VALUES (?)')
  const remove = db.prepare('DELETE FROM arriving_files WHERE id = ?')
  const isStored = db.prepare('SELECT 1 FROM attachments WHERE id = ?')

  function expect(ids: Iterable<string>): void {
    transaction(() => {
      for (const id of ids) insert.run(id)
    })
  }

  /** Inside a transaction. */
  function arrived(ids: Iterable<string>): void {
    for (const id of ids) remove.run(id)
  }

  async function giveUp(ids: Iterable<string>): Promise<void> {
    await forEachConcurrent([...ids], async (id) => {
      // Stored with something that failed later, and in use since.
      if (isStored.get(id)) return
      try {
        await files.remove(id)
        remove.run(id)
      } catch (error) {
        console.error('A file that nothing needs is still on the disk:', error)
      }
    })
  }

  return { expect, arrived, giveUp }
}

/** Before the first request. */
export function dropUnfinishedArrivals(db: Database): void {
  db.exec('INSERT OR IGNORE INTO gone_files (id) SELECT id FROM arriving_files; DELETE FROM arriving_files')
}
