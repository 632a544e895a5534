// Worker thread that copies the running database, which can take seconds.
import { closeSync, openSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import SqliteDatabase from 'better-sqlite3'

const { from, to } = workerData
// Created first, so that other accounts of the machine can never read it.
closeSync(openSync(to, 'wx', 0o600))
const source = new SqliteDatabase(from, { readonly: true, fileMustExist: true })
try {
  // VACUUM leaves out free pages, which may contain deleted data.
  source.prepare('VACUUM INTO ?').run(to)
} finally {
  source.close()
}
const copy = new SqliteDatabase(to)
try {
  copy.pragma('journal_mode = DELETE')
  copy.pragma('foreign_keys = OFF')
  copy.pragma('secure_delete = ON')
  // Recreates the table: after a mere DELETE, its first page would still contain data.
  const anew = copy.prepare("SELECT sql FROM sqlite_master WHERE tbl_name = 'sessions' AND sql <> '' ORDER BY rowid")
  const statements = anew.pluck().all()
  copy.exec(['DROP TABLE sessions', ...statements].join(';'))
} finally {
  copy.close()
}
parentPort.postMessage('copied')
