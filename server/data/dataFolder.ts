import {
  accessSync,
  chmodSync,
  closeSync,
  constants,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { parseStoredJson } from '../requests/json'

/** Creates the data folder, and closes it to other accounts of the machine, also if it existed before. */
export function openDataFolder(dataFolder: string): void {
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  for (const name of ['', 'files', 'backups']) {
    const folder = join(dataFolder, name)
    try {
      if (statSync(folder).mode & 0o077) chmodSync(folder, 0o700)
    } catch {
      // Missing, or owned by another account, such as a mounted disk, which keeps its permissions.
    }
  }
}

/** SQLite sorts large results in temporary files. Call before opening the first database: it reads TMPDIR only once. */
export function ensureTempFolder(dataFolder: string): void {
  try {
    accessSync(tmpdir(), constants.W_OK)
  } catch {
    process.env.TMPDIR = join(dataFolder, 'work', 'temporary')
    mkdirSync(process.env.TMPDIR, { recursive: true, mode: 0o700 })
  }
  try {
    homedir()
  } catch {
    // Accounts in containers may have no home folder, but the PDF reader needs one.
    process.env.HOME = tmpdir()
  }
}

/** A restore or reset prepares its files in the folder `change`. The next start of the server puts them in place. */
export const newDatabasePath = (dataFolder: string) => join(swapFolder(dataFolder), 'sorna-note.db')

const swapFolder = (dataFolder: string) => join(dataFolder, 'change')

export const newKeyPath = (dataFolder: string) => join(swapFolder(dataFolder), 'secret.key')

export function beginDatabaseSwap(dataFolder: string): void {
  rmSync(swapFolder(dataFolder), { recursive: true, force: true })
  mkdirSync(swapFolder(dataFolder), { mode: 0o700 })
}

/** Deletes the prepared files after a failure, to free the disk. */
export function discardDatabaseSwap(dataFolder: string): void {
  rmSync(swapFolder(dataFolder), { recursive: true, force: true })
}

/** Content of `change.json`. The swap is final once this file exists. */
interface DatabaseSwap {
  /** Path of the backup that is made of the old database. null: it is deleted. */
  oldGoesTo: string | null
  /** The backup contains its server's key, which replaces this one's. */
  bringsKey: boolean
  /** Also deletes all files. */
  isReset: boolean
  /** Result of the job that requested the swap. Stored here so that it survives the restart. */
  answer?: DatabaseSwapResult
}

export interface DatabaseSwapResult {
  jobId: string
  userId: string
  result: object
}

export function commitDatabaseSwap(dataFolder: string, swap: DatabaseSwap): void {
  const path = join(swapFolder(dataFolder), 'change.json')
  writeFileSync(`${path}.part`, JSON.stringify(swap), { flush: true })
  renameSync(`${path}.part`, path)
}

/**
 * Call before the database is opened. Completes a committed swap, also one that was interrupted, and discards any
 * other. The data folder then has either the complete old data or the complete new ones. Returns the result of the job.
 */
export function finishDatabaseSwap(dataFolder: string): DatabaseSwapResult | undefined {
  // Temporary copies of backups that a killed server was checking or exporting.
  for (const name of existsSync(dataFolder) ? readdirSync(dataFolder) : []) {
    if (/^\.(?:checking|export)-/.test(name)) rmSync(join(dataFolder, name), { recursive: true, force: true })
  }
  const folder = swapFolder(dataFolder)
  const swapPath = join(folder, 'change.json')
  let result: DatabaseSwapResult | undefined
  if (existsSync(swapPath)) {
    const { oldGoesTo, bringsKey, isReset, answer } = parseStoredJson<DatabaseSwap>(readFileSync(swapPath, 'utf8'))
    result = answer
    const next = newDatabasePath(dataFolder)
    const current = join(dataFolder, 'sorna-note.db')
    if (existsSync(next)) {
      if (existsSync(current)) backUpAndRemove(current, oldGoesTo)
      for (const suffix of ['-wal', '-shm']) rmSync(current + suffix, { force: true })
      if (isReset) rmSync(join(dataFolder, 'files'), { recursive: true, force: true })
      if (bringsKey && existsSync(newKeyPath(dataFolder)))
        renameSync(newKeyPath(dataFolder), join(dataFolder, 'secret.key'))
      renameSync(next, current)
    }
  }
  rmSync(folder, { recursive: true, force: true })
  return result
}

function backUpAndRemove(database: string, backupPath: string | null): void {
  if (!backupPath) {
    rmSync(database)
    return
  }
  const copy = `${backupPath}.part`
  const db = new SqliteDatabase(database)
  try {
    // Backups contain no sessions. VACUUM also drops their remains in free pages.
    db.exec('DELETE FROM sessions')
    rmSync(copy, { force: true })
    db.prepare('VACUUM INTO ?').run(copy)
    chmodSync(copy, 0o600)
    flushToDisk(copy)
    renameSync(copy, backupPath)
    db.close()
    rmSync(database)
  } catch (error) {
    // No space for a copy: moves the file itself, or keeps it in the data folder if backups are on another disk.
    db.pragma('wal_checkpoint(TRUNCATE)')
    db.pragma('journal_mode = DELETE')
    db.close()
    rmSync(copy, { force: true })
    const fallbackPath = `${database}.${Date.now()}.bak`
    try {
      renameSync(database, backupPath)
    } catch {
      renameSync(database, fallbackPath)
      console.error(`The database from before could not be put among the backups, and lies in ${fallbackPath}:`, error)
    }
  }
}

function flushToDisk(path: string): void {
  const file = openSync(path, 'r+')
  fsyncSync(file)
  closeSync(file)
}

export async function countFiles(folder: string): Promise<{ files: number; bytes: number }> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true })
  const sum = { files: 0, bytes: 0 }
  for (const entry of entries) {
    if (!entry.isFile()) continue
    const stats = await stat(join(entry.parentPath ?? entry.path, entry.name)).catch(() => undefined)
    if (!stats) continue
    sum.files += 1
    sum.bytes += stats.size
  }
  return sum
}
