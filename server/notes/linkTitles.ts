import { addLinkTitles, type TitleOfNote, updateAutoTitles } from '@/content/autoTitleLinks'
import { detectFormat, type RichTextNode } from '@/content/formats'
import { hasAutoTitleLinks } from '@/content/noteLink'
import { parseStoredJson } from '../requests/json'
import type { Access, Database, Principal } from '../types'
import type { IndexedText } from './searchIndex'

/* Links without a custom text show the current title of their note, if the reader may read that note. */

/** Characters. Longer texts keep their stored titles: finding the links would take a second. */
const maxLength = 500_000

/** Returns a function for a note's title. If the user can't read the note: the link's stored text, or `fallback`. */
export function titlesFor(
  { db, access }: { db: Database; access: Access },
  user: Principal,
  locked: ReadonlySet<string>,
  fallback: string,
): TitleOfNote {
  const find = db.prepare('SELECT title, notebookId FROM notes WHERE id = ? AND isTrashed = 0')
  const cache = new Map<string, string>()

  function readTitle(noteId: string): string {
    const note = find.get(noteId) as { title: string; notebookId: string | null } | undefined
    const resource = note && access.noteResource(noteId)
    const isClosed = !resource || (note.notebookId && locked.has(note.notebookId))
    return (!isClosed && access.forFeature('notes').may(user, 'read', resource) && note.title) || ''
  }

  return (noteId, storedText) => {
    const title = cache.get(noteId) ?? readTitle(noteId)
    cache.set(noteId, title)
    return title || storedText || fallback
  }
}

export function withLinkTitles(note: Omit<IndexedText, 'contentText'>, titleOf: TitleOfNote): string {
  const { content, contentFormat } = note
  if (content.length > maxLength) return content
  if (contentFormat === 'markdown') return addLinkTitles(content, ({ noteId }) => titleOf(noteId))
  const isRich = hasAutoTitleLinks(content) && detectFormat(content) === 'tiptap-json'
  return isRich ? JSON.stringify(updateAutoTitles(parseStoredJson<RichTextNode>(content), titleOf)) : content
}
