import { join } from 'node:path'
import { Worker } from 'node:worker_threads'

/**
 * The database as it is at this moment, as one file. Nobody's session comes along: beside the server's key, which full
 * backups need, it would sign in whoever finds the copy.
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
