import type { ListedLink } from '@/api/listingRecords'
import type { Note } from '@/api/records'
import { listAutoTitleLinks } from './autoTitleLinks'
import { findNoteLinkMarkup, hasAutoTitleLinks, noteLinkLabel, parseNoteLink } from './noteLink'

/** Characters, as lists have them. */
const shown = 100
/** To read a book's links takes longer than they are worth. */
const maxRead = 500_000

/**
 * Lists show how a note begins, and a link in rich text is stored with the title that its note had when the link was made,
 * one in Markdown with none. This says which words of the beginning are whose title: a page knows the titles of now that are for its reader.
 */
export function findListedLinks({
  content = '',
  contentText = '',
  contentFormat,
}: Pick<Note, 'content' | 'contentText' | 'contentFormat'>): ListedLink[] {
  if (content.length > maxRead) return []
  const beginning = contentText.slice(0, shown)
  if (contentFormat === 'markdown') {
    // Each stands there by the same words, those of its writer's language.
    const label = beginning.includes(noteLinkLabel) ? noteLinkLabel : 'Linked note'
    const count = beginning.split(label).length - 1
    const unnamed = count > 0 ? findNoteLinkMarkup(content).filter(({ alias }) => !alias) : []
    return unnamed.slice(0, count).map(({ noteId }) => [label, noteId])
  }
  if (!hasAutoTitleLinks(content)) return []
  try {
    return listAutoTitleLinks(JSON.parse(content)).flatMap(({ href, words }): ListedLink[] => {
      const link = parseNoteLink(href)
      return link?.blockId === null && words.trim() && beginning.includes(words) ? [[words, link.noteId]] : []
    })
  } catch {
    return [] // HTML has such links, too.
  }
}
