import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'

/** A place for what is being packed, apart from the files. What a stopped server left there goes at the next start. */
export function openWorkFolder(dataFolder: string, name: string): string {
  const folder = join(dataFolder, 'work', name)
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}
