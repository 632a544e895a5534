// Looks into a database file on a thread of its own: checking a large one takes seconds.
import { parentPort, workerData } from 'node:worker_threads'
import SqliteDatabase from 'better-sqlite3'

const { path, isCopy, isThorough } = workerData
const db = new SqliteDatabase(path, { readonly: !isCopy, fileMustExist: true })
try {
  // A single file, without others beside it, and readable on a disk that can't be written.
  if (isCopy) db.pragma('journal_mode = DELETE')
  if (isThorough) {
    const [verdict] = db.pragma('integrity_check(1)')
    if (verdict?.integrity_check !== 'ok') throw new Error(String(verdict?.integrity_check))
    // These go with the next start, whatever they refer to.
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
    /** What could act by itself. */
    programs: db.prepare("SELECT name, sql FROM sqlite_master WHERE type IN ('trigger', 'view') ORDER BY name").all(),
  })
} finally {
  db.close()
}
