import type { Access, Asker } from './access'
import type { Database } from './db'

const fileAddress = /\/api\/(?:task-)?attachments\/([0-9a-f]{8}-[0-9a-f-]{27})/gi

/** A note also shows what was uploaded to it a moment before its text says so. */
export const filesOfNote = `
  SELECT attachmentId FROM file_uses WHERE noteId = @noteId UNION SELECT id FROM attachments WHERE noteId = @noteId`

/**
 * One line for each kind of thing that shows files, each with a column of its own in `file_uses`: the things that show
 * the file `@id`. Whoever may read one of them may read the file.
 */
export const thingsWithFile: readonly string[] = [
  `SELECT userId, workspaceId, 'note:' || id AS node FROM notes WHERE id IN (
     SELECT noteId FROM file_uses WHERE attachmentId = @id UNION SELECT noteId FROM attachments WHERE id = @id)`,
  `SELECT userId, workspaceId, NULL AS node FROM tasks WHERE id IN (
     SELECT taskId FROM file_uses WHERE attachmentId = @id)`,
  `SELECT userId, workspaceId, NULL AS node FROM moments WHERE id IN (
     SELECT momentId FROM file_uses WHERE attachmentId = @id)`,
]

/**
 * Keeps which files a text shows. A file counts only if the writer may read it, or if the text showed it before:
 * otherwise anybody could open any file by naming it.
 */
export function recordFileUses(
  { db, access }: { db: Database; access: Access },
  writer: Asker,
  column: 'noteId' | 'taskId',
  holderId: string,
  text: string,
) {
  const named = new Set([...text.matchAll(fileAddress)].map((match) => (match[1] ?? '').toLowerCase()))
  const known = new Set(
    db.prepare(`SELECT attachmentId FROM file_uses WHERE ${column} = ?`).pluck().all(holderId) as string[],
  )
  for (const id of known) {
    if (!named.has(id)) db.prepare(`DELETE FROM file_uses WHERE ${column} = ? AND attachmentId = ?`).run(holderId, id)
  }
  for (const id of named) {
    if (known.has(id) || !access.mayReadFile(writer, id)) continue
    db.prepare(`INSERT INTO file_uses (${column}, attachmentId) VALUES (?, ?)`).run(holderId, id)
  }
}
