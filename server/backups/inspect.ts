import { Worker } from 'node:worker_threads'

export interface Inspection {
  migrations: string[]
  tables: { name: string; rows: number }[]
  programs: { name: string; sql: string }[]
}

/**
 * What a database file holds. `isCopy`: the file is ours to tidy up. `isThorough`: damage is looked for, and all tables
 * are counted. Rejects for what is no database of ours.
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

export const rowsOf = ({ tables }: Inspection, table: string) => tables.find(({ name }) => name === table)?.rows ?? 0
