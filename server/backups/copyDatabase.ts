import { join } from 'node:path'
import { Worker } from 'node:worker_threads'

/**
 * Writes a consistent copy of the running database to one file, without sessions: full backups also contain the
 * server's key, so sessions would allow anyone with the backup to sign in.
 */
export function copyDatabase(dataFolder: string, to: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(new URL('./copyStart.mjs', import.meta.url), {
      execArgv: [],
      workerData: { from: join(dataFolder, 'sorna-note.db'), to },
    })
    worker.once('message', () => resolve())
    worker.once('error', reject)
    worker.once('exit', () => reject(new Error('The database could not be copied.')))
  })
}
