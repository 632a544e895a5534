import { chmodSync, closeSync, existsSync, openSync } from 'node:fs'
import { join } from 'node:path'
import SqliteDatabase, { type Database } from 'better-sqlite3'
import type { Transaction } from '../types'
import { type Migration, migrations } from './migrations'

export type { Database }

/** Milliseconds that a statement waits for the locks of other connections. */
const busyTimeout = 5000
const pendingCallbacks = new WeakMap<Database, (() => void)[]>()

export function openDatabase(folder: string): Database {
  const path = join(folder, 'sorna-note.db')
  // Readable by this account only. SQLite gives the files beside it the same mode.
  closeSync(openSync(path, 'a', 0o600))
  for (const file of [path, `${path}-wal`, `${path}-shm`]) if (existsSync(file)) chmodSync(file, 0o600)
  const db = new SqliteDatabase(path)
  // Only takes effect in an empty database; older ones get it with their next VACUUM.
  db.pragma('auto_vacuum = INCREMENTAL')
  db.pragma('journal_mode = WAL')
  // Confirmed writes survive a power failure.
  db.pragma('synchronous = FULL')
  db.pragma('foreign_keys = ON')
  db.pragma(`busy_timeout = ${busyTimeout}`)
  // SQLite's own `lower` only changes ASCII letters, so that "über" wouldn't find "Über". `directOnly`: indexes and
  // triggers can't use it, since other connections to the file don't have it.
  const options = { deterministic: true, directOnly: true }
  db.function('lower', options, (text: unknown) => (text === null ? null : String(text).toLowerCase()))
  migrate(db, migrations)
  return db
}

/** Moves the write-ahead log into the database. Doesn't wait for other connections, such as a running backup. */
export function checkpointWal(db: Database): void {
  db.pragma('busy_timeout = 0')
  try {
    db.pragma('wal_checkpoint(TRUNCATE)')
  } finally {
    db.pragma(`busy_timeout = ${busyTimeout}`)
  }
}

export function createTransaction(db: Database): Transaction {
  const run = db.transaction((work: () => unknown) => work())
  return <T>(work: () => T) => {
    const isOuter = !db.inTransaction
    const callbacks = pendingCallbacks.get(db) ?? []
    pendingCallbacks.set(db, callbacks)
    const countBefore = callbacks.length
    let result: T
    try {
      result = run.immediate(work) as T
    } catch (error) {
      callbacks.length = countBefore
      throw error
    }
    if (isOuter) for (const callback of callbacks.splice(0)) runCallback(callback)
    return result
  }
}

/** Runs `callback` once the current transaction is committed, never if it fails. Without a transaction, runs it now. */
export function afterCommit(db: Database, callback: () => void): void {
  const callbacks = pendingCallbacks.get(db)
  if (db.inTransaction && callbacks) callbacks.push(callback)
  else runCallback(callback)
}

/** Only logs errors: the transaction is committed, so the request must not fail. */
function runCallback(callback: () => void): void {
  try {
    callback()
  } catch (error) {
    console.error('After a transaction:', error)
  }
}

/**
 * Each migration runs once per data folder, in the order of the list, in a transaction of its own. In a new database, all
 * share one: that halves the time of the first start.
 */
export function migrate(db: Database, list: readonly Migration[]): void {
  db.exec(
    'CREATE TABLE IF NOT EXISTS migrations (name TEXT PRIMARY KEY, appliedAt TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP)',
  )
  const applied = new Set(db.prepare('SELECT name FROM migrations').pluck().all() as string[])
  const knownNames = new Set(list.map(({ name }) => name))
  if ([...applied].some((name) => !knownNames.has(name))) {
    throw new Error('The data folder was written by a newer version of sorna-note. Please update first.')
  }
  function applyMissing(): void {
    for (const { name, up } of list) {
      if (applied.has(name)) continue
      db.transaction(() => {
        if (typeof up === 'string') db.exec(up)
        else up(db)
        db.prepare('INSERT INTO migrations (name) VALUES (?)').run(name)
      }).immediate()
    }
  }
  if (applied.size === 0) db.transaction(applyMissing).immediate()
  else applyMissing()
}
