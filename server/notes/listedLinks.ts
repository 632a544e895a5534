import type { ListedLink } from '@/api/listingRecords'
import { findListedLinks } from '@/content/listedLinks'
import { parseStoredJson } from '../requests/json'
import type { Database } from '../types'
import type { IndexedText } from './searchIndex'

/* Links to other notes in the previews that lists show, so that pages can display current titles there. */

/** Runs with every save. */
export function recordListedLinks(db: Database, note: IndexedText & { id: string }): void {
  const links = findListedLinks(note)
  if (links.length === 0) db.prepare('DELETE FROM listed_links WHERE noteId = ?').run(note.id)
  else {
    db.prepare('INSERT INTO listed_links VALUES (?, ?) ON CONFLICT DO UPDATE SET links = excluded.links').run(
      note.id,
      JSON.stringify(links),
    )
  }
}

export function readListedLinks(db: Database, noteIds: readonly string[]): ReadonlyMap<string, ListedLink[]> {
  const rows = db
    .prepare('SELECT noteId, links FROM listed_links WHERE noteId IN (SELECT value FROM json_each(?))')
    .raw()
    .all(JSON.stringify(noteIds)) as [string, string][]
  return new Map(rows.map(([id, links]) => [id, parseStoredJson<ListedLink[]>(links)]))
}
