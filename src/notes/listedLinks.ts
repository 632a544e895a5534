import type { NoteListItem } from '@/api/records'
import { findListedTitle } from '@/offline'

/** Returns the rows with links that have no text of their own showing the current titles of their notes. */
export function withTitlesOfNow(rows: NoteListItem[], findTitle = findListedTitle): NoteListItem[] {
  // Most rows have no links.
  if (!rows.some(({ links }) => links?.length)) return rows
  const titles = new Map(rows.map(({ id, title }) => [id, title]))
  return rows.map((row) => {
    if (!row.links?.length) return row
    let [contentText, rest] = ['', row.contentText ?? '']
    for (const [text, noteId] of row.links) {
      const at = rest.indexOf(text)
      if (at === -1) continue
      contentText += rest.slice(0, at) + (titles.get(noteId) || findTitle(noteId) || text)
      rest = rest.slice(at + text.length)
    }
    contentText += rest
    return contentText === row.contentText ? row : { ...row, contentText }
  })
}
