/*
 * Fills a test server with 2,000 notes and 50,000 file records, then times three requests of the
 * file manager beside one bare query. The notes come in through the server, while the file records
 * are written straight into its database over a second connection, with no real files behind them.
 * In each round all four are timed in turn, and the three rows share the same bare time.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { startTestServer } from '../server/tests/testServer'
import type { Note, Notebook } from '../src/api/records'
import type { BenchRow } from './run'

const files = 50_000
const noteCount = 2000
const rounds = 20

/** A page of the file manager, from request to JSON, beside the database finding and counting the same files. */
export async function rows(): Promise<BenchRow[]> {
  const server = await startTestServer()
  const db = new SqliteDatabase(join(server.dataFolder, 'sorna-note.db'))
  try {
    const user = await server.signIn()
    const notebook = (await user.ask<Notebook[]>('/notebooks')).body[0]
    // This note is made for its userId, which the file records and the bare query need.
    const first = (await user.ask<Note>('/notes', { method: 'POST', body: { notebookId: notebook?.id } })).body
    for (let start = 0; start < noteCount; start += 1000) {
      const notes = Array.from({ length: 1000 }, (_, index) => ({ title: `Note ${start + index}`, content: 'x' }))
      await user.ask('/export/import', { method: 'POST', body: { notes } })
    }
    fill(db, first.userId)
    // Finds the user's own files outside any workspace together with the files their notes use;
    // UNION drops those found both ways. The window count is worked out before LIMIT, so each of
    // the 50 rows also carries the full total.
    const bare = db.prepare(
      `SELECT attachments.*, COUNT(*) OVER () AS total FROM attachments WHERE id IN (
         SELECT id FROM attachments WHERE userId = @id AND workspaceId IS NULL
         UNION SELECT attachmentId FROM file_uses WHERE noteId IN (SELECT id FROM notes WHERE userId = @id))
       ORDER BY createdAt DESC LIMIT 50`,
    )
    const times: Record<string, number[]> = { page: [], stats: [], cleanup: [], bare: [] }
    for (let round = 0; round < rounds; round += 1) {
      times.page?.push(await timeOf(() => user.ask('/files?pageSize=50')))
      times.stats?.push(await timeOf(() => user.ask('/files/stats')))
      // Every round has to meet the same files, so the cleanup is asked for as a dry run.
      times.cleanup?.push(await timeOf(() => user.ask('/data-file/cleanup-orphans?dryRun=1', { method: 'POST' })))
      times.bare?.push(await timeOf(() => bare.all({ id: first.userId })))
    }
    const row = (name: string, key: string, goal: number) => ({
      name: `${name} ${files.toLocaleString('en')} files`,
      unit: 'ms',
      goal,
      ours: middle(times[key] ?? []),
      bare: middle(times.bare ?? []),
    })
    return [
      row('A page of the file manager among', 'page', 2),
      row('Counting', 'stats', 4),
      row('Looking for what nothing uses among', 'cleanup', 4),
    ]
  } finally {
    db.close()
    await server.close()
  }
}

/**
 * Spreads the files over all notes in turn, about 25 to a note. Of every three files one is a PDF
 * and two are JPEG images, and each is a minute older than the one before, so sorting by date has
 * real work to do.
 */
function fill(db: SqliteDatabase.Database, userId: string): void {
  const notes = db.prepare('SELECT id FROM notes').pluck().all() as string[]
  const file = db.prepare(
    `INSERT INTO attachments (id, userId, noteId, filename, mimeType, size, createdAt)
     VALUES (?, ?, ?, ?, ?, ?, datetime('now', ?))`,
  )
  const use = db.prepare('INSERT INTO file_uses (attachmentId, noteId) VALUES (?, ?)')
  // One transaction means one commit for everything; without it each of the many inserts would be
  // committed by itself, which is far slower.
  db.transaction(() => {
    for (let index = 0; index < files; index += 1) {
      const [id, note] = [randomUUID(), notes[index % notes.length] as string]
      const type = index % 3 ? 'image/jpeg' : 'application/pdf'
      file.run(id, userId, note, `File ${index}`, type, index, `-${index} minutes`)
      // Files 0, 10, 20 and so on get no use, which leaves 5,000 of the 50,000 for the cleanup to
      // find.
      if (index % 10) use.run(id, note)
    }
  })()
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

const middle = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] as number
