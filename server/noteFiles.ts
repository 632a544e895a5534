import type { SignedInUser } from './auth'
import type { Services } from './services'

const fileAddress = /\/api\/attachments\/([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})/gi

/**
 * Remembers which files a note's text names, so that its readers can load them. Pictures are copied from note to note,
 * hence the question whether the writer may read them: naming a stranger's file must not open it.
 * Belongs into the transaction of every save of a text.
 */
export function recordNoteFiles(
  { db, access }: Pick<Services, 'db' | 'access'>,
  writer: Pick<SignedInUser, 'id'>,
  noteId: string,
  content: string,
) {
  const named = new Set([...content.matchAll(fileAddress)].map(([, id = '']) => id.toLowerCase()))
  const known = db.prepare('SELECT attachmentId FROM note_files WHERE noteId = ?').pluck().all(noteId) as string[]
  const insert = db.prepare('INSERT INTO note_files (noteId, attachmentId) VALUES (?, ?)')
  for (const id of named) {
    if (!known.includes(id) && access.mayReadFile(writer, id)) insert.run(noteId, id)
  }
  const remove = db.prepare('DELETE FROM note_files WHERE noteId = ? AND attachmentId = ?')
  for (const id of known) if (!named.has(id)) remove.run(noteId, id)
}

/** The files that come with a note: named in its text, or uploaded to it a moment before the text says so. */
export function filesOfNote({ db }: Pick<Services, 'db'>, noteId: string): string[] {
  return db
    .prepare(
      `SELECT attachmentId FROM note_files WHERE noteId = @noteId
       UNION SELECT id FROM attachments WHERE noteId = @noteId`,
    )
    .pluck()
    .all({ noteId }) as string[]
}
