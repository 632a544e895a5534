import { forbidden } from '../httpError'
import type { Database } from '../types'

/*
 * Moving a note to another space leaves the original in the recycle bin. It refuses text that nobody would find there:
 * pages save unsent changes as a new note. After it is restored, the note is editable again.
 */

/** Call in the transaction that moves the original to the recycle bin. */
export function markMoved(db: Database, id: string): void {
  db.prepare('INSERT OR REPLACE INTO moved_notes (noteId, trashedAt) SELECT id, trashedAt FROM notes WHERE id = ?').run(
    id,
  )
}

export function hasMovedAway(db: Database, id: string): boolean {
  const found = db
    .prepare(
      `SELECT 1 FROM moved_notes JOIN notes ON notes.id = noteId
       WHERE noteId = ? AND isTrashed = 1 AND notes.trashedAt = moved_notes.trashedAt`,
    )
    .get(id)
  return found !== undefined
}

/** Call in the transaction that stores a new text. */
export function refuseIfMovedAway(db: Database, id: string): void {
  if (hasMovedAway(db, id)) throw forbidden()
}
