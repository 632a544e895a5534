import type { NoteListItem } from '@/api/records'
import { findListedTitle } from '@/offline'

/** Links without a text of their own show the title of their note. Replaces outdated titles in the rows' texts. */
export function withCurrentTitles(rows: NoteListItem[], findTitle = findListedTitle): NoteListItem[] {
  // Most rows have no links.
  if (!rows.some(({ links }) => links?.length)) return rows
  const titles = new Map(rows.map(({ id, title }) => [id, title]))
  return rows.map((row) => {
    if (!row.links?.length) return row
    let [contentText, remainingText] = ['', row.contentText ?? '']
    for (const [text, noteId] of row.links) {
      const index = remainingText.indexOf(text)
      if (index === -1) continue
      contentText += remainingText.slice(0, index) + (titles.get(noteId) || findTitle(noteId) || text)
      remainingText = remainingText.slice(index + text.length)
    }
    contentText += remainingText
    return contentText === row.contentText ? row : { ...row, contentText }
  })
}
