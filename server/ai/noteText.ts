import { markdownToPlainText } from '@/content/markdownToPlainText'
import { linksAsWords, nameLinks } from '@/content/namedLinks'
import { type IndexedText, searchedText } from '../notes/searchIndex'
import type { Access, Asker, Database } from '../types'

/*
 * What models and their index read of a note. A link that follows its target's title has no words in Markdown: there stands
 * a mark, so that the text stays the same whatever the title is, and each reader gets the titles that are for them.
 */

const mark = /⟦note:([0-9a-f-]{36})⟧/g
const markOf = (noteId: string) => `⟦note:${noteId}⟧`
/** The marks of a book are not worth the second that it takes to find them. */
const maxRead = 500_000

export function textForModels(note: IndexedText): string {
  const { content, contentText, contentFormat } = note
  if (contentFormat !== 'markdown' && contentText.length <= maxRead && contentText.includes('[[note:')) {
    // Of footnotes, which are Markdown within rich text.
    return linksAsWords(contentText, ({ noteId }) => markOf(noteId))
  }
  if (contentFormat !== 'markdown' || content.length > maxRead || !/\[\[note:[^|\]]*\]\]/i.test(content)) {
    return searchedText(note)
  }
  const named = nameLinks(content, ({ noteId }) => markOf(noteId))
  return searchedText({ ...note, contentText: markdownToPlainText(named) })
}

export const withTitles = (text: string, titleOf: (noteId: string) => string) =>
  text.replace(mark, (_, noteId) => titleOf(noteId))

/** The titles of notes that somebody may read. `otherwise` stands for all others. */
export function titlesFor(
  { db, access }: { db: Database; access: Access },
  user: Asker,
  locked: ReadonlySet<string>,
  otherwise: string,
): (noteId: string) => string {
  const find = db.prepare('SELECT title, notebookId FROM notes WHERE id = ? AND isTrashed = 0')
  const known = new Map<string, string>()

  function read(noteId: string): string {
    const note = find.get(noteId) as { title: string; notebookId: string | null } | undefined
    const thing = note && access.noteThing(noteId)
    const isClosed = !thing || (note.notebookId && locked.has(note.notebookId))
    return (!isClosed && access.of('notes').may(user, 'read', thing) && note.title) || otherwise
  }

  return (noteId) => {
    const title = known.get(noteId) ?? read(noteId)
    known.set(noteId, title)
    return title
  }
}
