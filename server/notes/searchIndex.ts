import type { Database } from 'better-sqlite3'
import { indexText } from './searchText'

interface IndexedNote {
  id: string
  title: string
  contentText: string
}

/** The index keeps no text of its own; its rows are found through the number that each note has in `note_search_ids`. */
export function indexNote(db: Database, note: IndexedNote) {
  db.prepare('INSERT OR IGNORE INTO note_search_ids (noteId) VALUES (?)').run(note.id)
  const { rowid } = db.prepare('SELECT rowid FROM note_search_ids WHERE noteId = ?').get(note.id) as { rowid: number }
  db.prepare('INSERT OR REPLACE INTO note_search (rowid, title, body) VALUES (?, ?, ?)').run(
    rowid,
    indexText(note.title),
    indexText(note.contentText),
  )
}
