import type { ListedLink } from '@/api/listingRecords'
import type { Note } from '@/api/records'
import { listFollowing } from './namedLinks'
import { hasFollowing, parseNoteLink } from './noteLink'

/** Characters, as lists have them. */
const shown = 100
/** To read a book's links takes longer than they are worth. */
const maxRead = 500_000

/**
 * Lists show how a note begins, and a link in rich text is stored with the title that its note had when the link was made.
 * This says which words of the beginning are whose title: a page knows the titles of now that are for its reader.
 */
export function findListedLinks({
  content = '',
  contentText = '',
  contentFormat,
}: Pick<Note, 'content' | 'contentText' | 'contentFormat'>): ListedLink[] {
  if (contentFormat === 'markdown' || content.length > maxRead || !hasFollowing(content)) return []
  const beginning = contentText.slice(0, shown)
  try {
    return listFollowing(JSON.parse(content)).flatMap(({ href, words }): ListedLink[] => {
      const link = parseNoteLink(href)
      return link?.blockId === null && words.trim() && beginning.includes(words) ? [[words, link.noteId]] : []
    })
  } catch {
    return [] // HTML has such links, too.
  }
}
