import { closeSync, openSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import SqliteDatabase from 'better-sqlite3'
import { codeOf } from '@/lib/errors'

/** Milliseconds that a starting server waits for the previous one to end, as in restarts by a service manager. */
const lockTimeout = 5000

/**
 * Locks the data folder for this server, or throws before anything is changed: two servers would overwrite each other's
 * data. Returns the function that releases the lock. It is a file lock of the operating system, which ends with the
 * process, on a file that restores don't replace.
 */
export async function lockDataFolder(folder: string): Promise<() => void> {
  const path = join(folder, 'server.lock')
  closeSync(openSync(path, 'a', 0o600))
  const lock = new SqliteDatabase(path, { timeout: 0 })
  for (const giveUpAt = Date.now() + lockTimeout; ; await wait(100)) {
    try {
      // Without a journal file the lock also works on a full disk.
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
