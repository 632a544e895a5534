import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'

/** Creates an empty folder for temporary files. Deletes what a stopped server left in it. */
export function openWorkFolder(dataFolder: string, name: string): string {
  const folder = join(dataFolder, 'work', name)
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}
