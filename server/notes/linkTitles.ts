import { addLinkTitles, type TitleOfNote, updateAutoTitles } from '@/content/autoTitleLinks'
import { detectFormat, type RichTextNode } from '@/content/formats'
import { hasAutoTitleLinks } from '@/content/noteLink'
import { parseStoredJson } from '../requests/json'
import type { Access, Database, Principal } from '../types'
import type { IndexedText } from './searchIndex'

/* Links without words of their own say the title that their note has now: to each reader those that are for them. */

/** The links of a book are not worth the second that it takes to find them. */
const maxRead = 500_000

/** The titles of notes that somebody may read. Others keep the words that stood there, or `otherwise`. */
export function titlesFor(
  { db, access }: { db: Database; access: Access },
  user: Principal,
  locked: ReadonlySet<string>,
  otherwise: string,
): TitleOfNote {
  const find = db.prepare('SELECT title, notebookId FROM notes WHERE id = ? AND isTrashed = 0')
  const known = new Map<string, string>()

  function read(noteId: string): string {
    const note = find.get(noteId) as { title: string; notebookId: string | null } | undefined
    const thing = note && access.noteThing(noteId)
    const isClosed = !thing || (note.notebookId && locked.has(note.notebookId))
    return (!isClosed && access.of('notes').may(user, 'read', thing) && note.title) || ''
  }

  return (noteId, words) => {
    const title = known.get(noteId) ?? read(noteId)
    known.set(noteId, title)
    return title || words || otherwise
  }
}

/** A note's text, in its own format, as that reader sees it. */
export function withLinkTitles(note: Omit<IndexedText, 'contentText'>, titleOf: TitleOfNote): string {
  const { content, contentFormat } = note
  if (content.length > maxRead) return content
  if (contentFormat === 'markdown') return addLinkTitles(content, ({ noteId }) => titleOf(noteId))
  const isRich = hasAutoTitleLinks(content) && detectFormat(content) === 'tiptap-json'
  return isRich ? JSON.stringify(updateAutoTitles(parseStoredJson<RichTextNode>(content), titleOf)) : content
}
