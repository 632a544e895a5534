// Copies a living database on a thread of its own: with all its pages that takes seconds.
import { closeSync, openSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import SqliteDatabase from 'better-sqlite3'

const { from, to } = workerData
// Other accounts of this machine read nothing, from the first byte on.
closeSync(openSync(to, 'wx', 0o600))
const source = new SqliteDatabase(from, { readonly: true, fileMustExist: true })
try {
  // Written anew: what was deleted long ago may still stand between the pages of the living one.
  source.prepare('VACUUM INTO ?').run(to)
} finally {
  source.close()
}
const copy = new SqliteDatabase(to)
try {
  copy.pragma('journal_mode = DELETE')
  copy.pragma('foreign_keys = OFF')
  copy.pragma('secure_delete = ON')
  // Emptied, its first page would go on telling what stood there.
  const anew = copy.prepare("SELECT sql FROM sqlite_master WHERE tbl_name = 'sessions' AND sql <> '' ORDER BY rowid")
  const statements = anew.pluck().all()
  copy.exec(['DROP TABLE sessions', ...statements].join(';'))
} finally {
  copy.close()
}
parentPort.postMessage('copied')
