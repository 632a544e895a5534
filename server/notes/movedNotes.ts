import { forbidden } from '../refusal'
import type { Database } from '../types'

/*
 * What a move to another space leaves in the trash takes no more words: nobody would look for them there. Whoever wrote on
 * is refused, and their page makes a note of the text. Back from the trash, it is a note like any other.
 */

/** Inside the transaction that threw it away. */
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

/** Inside the transaction that has stored a new text. */
export function refuseIfMoved(db: Database, id: string): void {
  if (hasMovedAway(db, id)) throw forbidden()
}
