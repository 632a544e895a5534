import type { NoteListItem } from '@/api/records'
import { findListedTitle } from '@/offline'

/** Rows in which links without words of their own say the titles that their notes have now. */
export function withTitlesOfNow(rows: NoteListItem[], findTitle = findListedTitle): NoteListItem[] {
  // Of thousands, most have none.
  if (!rows.some(({ links }) => links?.length)) return rows
  const titles = new Map(rows.map(({ id, title }) => [id, title]))
  return rows.map((row) => {
    if (!row.links?.length) return row
    let [contentText, rest] = ['', row.contentText ?? '']
    for (const [words, noteId] of row.links) {
      const at = rest.indexOf(words)
      if (at === -1) continue
      contentText += rest.slice(0, at) + (titles.get(noteId) || findTitle(noteId) || words)
      rest = rest.slice(at + words.length)
    }
    contentText += rest
    return contentText === row.contentText ? row : { ...row, contentText }
  })
}
