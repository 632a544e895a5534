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

/** Other accounts of this machine see nothing of it, also where the folder was there before. */
export function openDataFolder(dataFolder: string): void {
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  for (const name of ['', 'files', 'backups']) {
    const folder = join(dataFolder, name)
    try {
      if (statSync(folder).mode & 0o077) chmodSync(folder, 0o700)
    } catch {
      // It isn't there yet, or belongs to somebody else, as a mounted disk may. What lies below is closed by itself then.
    }
  }
}

/**
 * In a container nothing else may be writable, but the database sorts large answers in files of its own. It asks for their
 * place once, when the first one is opened.
 */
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
    // An account without one, as containers have. Whoever reads PDFs asks for it.
    process.env.HOME = tmpdir()
  }
}

export const nextDatabase = (dataFolder: string) => join(changeFolder(dataFolder), 'sorna-note.db')

const changeFolder = (dataFolder: string) => join(dataFolder, 'change')

export const nextKey = (dataFolder: string) => join(changeFolder(dataFolder), 'secret.key')

/** An empty place beside the data, in which the next database is prepared. */
export function beginDatabaseSwap(dataFolder: string): void {
  rmSync(changeFolder(dataFolder), { recursive: true, force: true })
  mkdirSync(changeFolder(dataFolder), { mode: 0o700 })
}

/** Of a change that could not be prepared nothing stays, least of all on a full disk. */
export function discardDatabaseSwap(dataFolder: string): void {
  rmSync(changeFolder(dataFolder), { recursive: true, force: true })
}

/** What stands in `change.json` once a change of the whole database is final. */
interface DatabaseChange {
  /** Where the old database goes. null: nowhere, it was reset. */
  oldGoesTo: string | null
  /** The other server's key comes along. */
  bringsKey: boolean
  /** Files go, too. */
  isReset: boolean
  /** What whoever has asked for it hears, also when the server is killed before it could say so. */
  answer?: DatabaseSwapResult
}

export interface DatabaseSwapResult {
  jobId: string
  userId: string
  result: object
}

/** From here on the change happens, also when the server is killed: at its next start. */
export function commitDatabaseSwap(dataFolder: string, change: DatabaseChange): void {
  const mark = join(changeFolder(dataFolder), 'change.json')
  writeFileSync(`${mark}.part`, JSON.stringify(change), { flush: true })
  renameSync(`${mark}.part`, mark)
}

/**
 * Before the database is opened: a change that was made final is carried out, or carried on where it was cut off; one
 * that was not is dropped. Either the old data are there afterwards or the new ones, whole. Gives what is to be told of it.
 */
export function finishDatabaseSwap(dataFolder: string): DatabaseSwapResult | undefined {
  // Copies that a killed server was looking at, or giving out.
  for (const name of existsSync(dataFolder) ? readdirSync(dataFolder) : []) {
    if (/^\.(?:checking|export)-/.test(name)) rmSync(join(dataFolder, name), { recursive: true, force: true })
  }
  const folder = changeFolder(dataFolder)
  const mark = join(folder, 'change.json')
  let told: DatabaseSwapResult | undefined
  if (existsSync(mark)) {
    const { oldGoesTo, bringsKey, isReset, answer } = parseStoredJson<DatabaseChange>(readFileSync(mark, 'utf8'))
    told = answer
    const next = nextDatabase(dataFolder)
    const current = join(dataFolder, 'sorna-note.db')
    if (existsSync(next)) {
      if (existsSync(current)) putAside(current, oldGoesTo)
      for (const side of ['-wal', '-shm']) rmSync(current + side, { force: true })
      if (isReset) rmSync(join(dataFolder, 'files'), { recursive: true, force: true })
      if (bringsKey && existsSync(nextKey(dataFolder))) renameSync(nextKey(dataFolder), join(dataFolder, 'secret.key'))
      renameSync(next, current)
    }
  }
  rmSync(folder, { recursive: true, force: true })
  return told
}

function putAside(database: string, place: string | null): void {
  if (!place) {
    rmSync(database)
    return
  }
  const copy = `${place}.part`
  const db = new SqliteDatabase(database)
  try {
    // Sessions live on in the new one. No backup holds any, nor what is left of them between its pages.
    db.exec('DELETE FROM sessions')
    rmSync(copy, { force: true })
    db.prepare('VACUUM INTO ?').run(copy)
    chmodSync(copy, 0o600)
    storeSafely(copy)
    renameSync(copy, place)
    db.close()
    rmSync(database)
  } catch (error) {
    // Too little room for a copy: then it goes there itself, or stays beside the new one where the disk is another.
    db.pragma('wal_checkpoint(TRUNCATE)')
    db.pragma('journal_mode = DELETE')
    db.close()
    rmSync(copy, { force: true })
    const kept = `${database}.${Date.now()}.bak`
    try {
      renameSync(database, place)
    } catch {
      renameSync(database, kept)
      console.error(`The database from before could not be put among the backups, and lies in ${kept}:`, error)
    }
  }
}

function storeSafely(path: string): void {
  const file = openSync(path, 'r+')
  fsyncSync(file)
  closeSync(file)
}

/** What a folder takes, while others go on writing there. */
export async function filesBelow(folder: string): Promise<{ files: number; bytes: number }> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true })
  const sum = { files: 0, bytes: 0 }
  for (const entry of entries) {
    if (!entry.isFile()) continue
    const found = await stat(join(entry.parentPath ?? entry.path, entry.name)).catch(() => undefined)
    if (!found) continue
    sum.files += 1
    sum.bytes += found.size
  }
  return sum
}
