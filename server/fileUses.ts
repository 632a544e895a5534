import type { Access, Asker } from './access'
import type { Database } from './db'

const fileAddress = /\/api\/(?:task-)?attachments\/([0-9a-f]{8}-[0-9a-f-]{27})/gi

/**
 * A note also shows what was uploaded to it a moment before its text says so. Once any text has named a file, only texts
 * count: what was taken out of a note is not for its readers.
 */
export const filesOfNote = `
  SELECT attachmentId FROM file_uses WHERE noteId = @noteId
  UNION SELECT id FROM attachments WHERE noteId = @noteId AND isNamed = 0`

/**
 * One line for each kind of thing that shows files, each with a column of its own in `file_uses`: the things that show
 * the file `@id`. Whoever holds `needed` on one of them may read the file.
 */
export const thingsWithFile: readonly string[] = [
  `SELECT userId, workspaceId, 'note:' || id AS node, 'read' AS needed FROM notes WHERE id IN (
     SELECT noteId FROM file_uses WHERE attachmentId = @id
     UNION SELECT noteId FROM attachments WHERE id = @id AND isNamed = 0)`,
  `SELECT userId, workspaceId, NULL AS node, 'read' AS needed FROM tasks WHERE id IN (
     SELECT taskId FROM file_uses WHERE attachmentId = @id)`,
  `SELECT userId, workspaceId, NULL AS node, 'read' AS needed FROM moments WHERE id IN (
     SELECT momentId FROM file_uses WHERE attachmentId = @id)`,
  // Its history is open to whoever may write in a note.
  `SELECT userId, workspaceId, 'note:' || id AS node, 'write' AS needed FROM notes WHERE id IN (
     SELECT noteId FROM note_version_files WHERE attachmentId = @id)`,
]

/** The ids of files in use, which nothing may clean up. Whoever keeps uses in a table of their own adds a line. */
export const fileHolders: readonly string[] = [
  'SELECT attachmentId FROM file_uses',
  'SELECT attachmentId FROM note_version_files',
]

/**
 * Short texts in small tables that may name files without a use of their own. A clean-up looks through them for each file
 * that nothing else holds.
 */
export const textsWithFiles: readonly string[] = ['SELECT items AS text FROM task_templates']

export function isFileInUse(db: Database, id: string): boolean {
  return fileHolders.some((select) => db.prepare(`SELECT 1 FROM (${select}) WHERE attachmentId = ?`).get(id))
}

export function filesNamedIn(text: string): Set<string> {
  return new Set([...text.matchAll(fileAddress)].map((match) => (match[1] ?? '').toLowerCase()))
}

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
  const named = filesNamedIn(text)
  const known = new Set(
    db.prepare(`SELECT attachmentId FROM file_uses WHERE ${column} = ?`).pluck().all(holderId) as string[],
  )
  for (const id of known) {
    if (!named.has(id)) db.prepare(`DELETE FROM file_uses WHERE ${column} = ? AND attachmentId = ?`).run(holderId, id)
  }
  for (const id of named) if (!known.has(id)) recordFileUse({ db, access }, writer, column, holderId, id)
}

/** False: the writer may not show it there. */
export function recordFileUse(
  { db, access }: { db: Database; access: Access },
  writer: Asker,
  column: 'noteId' | 'taskId',
  holderId: string,
  id: string,
): boolean {
  const held = access.heldOnFile(writer, id)
  if (held === 'nothing') return false
  if (held === 'sight' && !isMedia(db, id)) {
    // Nobody gets at a document by naming it where they may download.
    const note = column === 'noteId' ? access.noteThing(holderId) : undefined
    if (!note || access.mayDownload(writer, note)) return false
  }
  db.prepare(`INSERT OR IGNORE INTO file_uses (${column}, attachmentId) VALUES (?, ?)`).run(holderId, id)
  return true
}

/** What a text shows by itself: whoever sees it has it. A file that is gone counts, so that its absence is told. */
export function isMedia(db: Database, id: string): boolean {
  const type = db.prepare('SELECT mimeType FROM attachments WHERE id = ?').pluck().get(id) as string | undefined
  return type === undefined || /^(?:image|video|audio)\//.test(type)
}
