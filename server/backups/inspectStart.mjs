// Worker thread of inspect.ts: checking a large database takes seconds.
import { parentPort, workerData } from 'node:worker_threads'
import SqliteDatabase from 'better-sqlite3'

const { path, isCopy, isThorough } = workerData
const db = new SqliteDatabase(path, { readonly: !isCopy, fileMustExist: true })
try {
  // Merges the write-ahead log, so that the single file is complete and readable on read-only disks.
  if (isCopy) db.pragma('journal_mode = DELETE')
  if (isThorough) {
    const [verdict] = db.pragma('integrity_check(1)')
    if (verdict?.integrity_check !== 'ok') throw new Error(String(verdict?.integrity_check))
    // A migration deletes invalid rows of this table.
    const broken = db.pragma('foreign_key_check').filter(({ table }) => table !== 'kept_answer_things')
    if (broken.length > 0) throw new Error('broken references')
  }
  const list = (sql) => db.prepare(sql).pluck().all()
  const tables = list(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND sql NOT LIKE 'CREATE VIRTUAL%' ORDER BY name",
  )
  const isOwn = (name) => !/^sqlite_|_(?:config|data|docsize|idx|content)$/.test(name)
  const count = (name) =>
    db
      .prepare(`SELECT COUNT(*) FROM "${name.replaceAll('"', '""')}"`)
      .pluck()
      .get()
  const counted = isThorough ? tables.filter(isOwn) : ['notes', 'notebooks']
  parentPort.postMessage({
    migrations: list('SELECT name FROM migrations ORDER BY rowid'),
    tables: counted.map((name) => ({ name, rows: count(name) })),
    // SQL that runs without being called.
    programs: db.prepare("SELECT name, sql FROM sqlite_master WHERE type IN ('trigger', 'view') ORDER BY name").all(),
  })
} finally {
  db.close()
}
