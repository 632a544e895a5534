import { closeSync, openSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import SqliteDatabase from 'better-sqlite3'
import { codeOf } from '@/lib/errors'

/** A server that is just ending, as at a restart by whoever keeps it running, gets time to do so. */
const lockTimeout = 5000

/**
 * Two servers on one data folder would each undo what the other confirms. The second one ends here, before it has touched
 * anything. The lock is the system's own, on a file beside the database: it goes with this process, however that ends,
 * and stays when a restore exchanges the database.
 */
export async function lockDataFolder(folder: string): Promise<() => void> {
  const path = join(folder, 'server.lock')
  closeSync(openSync(path, 'a', 0o600))
  const lock = new SqliteDatabase(path, { timeout: 0 })
  for (const giveUpAt = Date.now() + lockTimeout; ; await wait(100)) {
    try {
      // Nothing is ever written there, which a full disk would refuse.
      lock.pragma('journal_mode = MEMORY')
      lock.exec('BEGIN EXCLUSIVE')
      return () => lock.close()
    } catch (error) {
      const code = codeOf(error)
      if (code === 'SQLITE_BUSY' && Date.now() < giveUpAt) continue
      lock.close()
      if (code !== 'SQLITE_BUSY') throw error
      throw new Error(
        `Another sorna-note is running on the data folder ${folder}. Stop it first, or give this one a folder of its own: SORNA_DATA=… npm start`,
      )
    }
  }
}
