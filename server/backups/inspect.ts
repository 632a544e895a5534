import { Worker } from 'node:worker_threads'

export interface Inspection {
  migrations: string[]
  tables: { name: string; rows: number }[]
  /** Triggers and views. */
  programs: { name: string; sql: string }[]
}

/**
 * Reads the structure of a database file, in a worker thread. `isCopy`: the file may be modified. `isThorough`: also
 * checks its integrity, and counts the rows of all tables. Rejects if it isn't a sorna-note database.
 */
export function inspectDatabase(
  path: string,
  options: { isCopy?: boolean; isThorough?: boolean } = {},
): Promise<Inspection> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(new URL('./inspectStart.mjs', import.meta.url), {
      execArgv: [],
      workerData: { path, ...options },
    })
    worker.once('message', resolve)
    worker.once('error', reject)
    worker.once('exit', () => reject(new Error('The file could not be read.')))
  })
}

export const countRows = ({ tables }: Inspection, table: string) => tables.find(({ name }) => name === table)?.rows ?? 0
