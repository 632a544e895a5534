import type { NoteListItem } from '@/api/records'
import { findListedTitle } from '@/offline'

/** Links without a text of their own show the title of their note. Replaces outdated titles in the rows' texts. */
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
