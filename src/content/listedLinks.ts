import type { ListedLink } from '@/api/listingRecords'
import type { Note } from '@/api/records'
import { listAutoTitleLinks } from './autoTitleLinks'
import { findNoteLinkMarkup, hasAutoTitleLinks, noteLinkLabel, parseNoteLink } from './noteLink'

const excerptLength = 100
/** In longer texts, finding the links would take too long. */
const maxTextLength = 500_000

/** Returns the link titles at the start of a text, so that note lists can replace outdated ones. */
export function findListedLinks({
  content = '',
  contentText = '',
  contentFormat,
}: Pick<Note, 'content' | 'contentText' | 'contentFormat'>): ListedLink[] {
  if (content.length > maxTextLength) return []
  const beginning = contentText.slice(0, excerptLength)
  if (contentFormat === 'markdown') {
    // Links without text have the same label in the excerpt, in the language of their author.
    const label = beginning.includes(noteLinkLabel) ? noteLinkLabel : 'Linked note'
    const count = beginning.split(label).length - 1
    const unnamed = count > 0 ? findNoteLinkMarkup(content).filter(({ alias }) => !alias) : []
    return unnamed.slice(0, count).map(({ noteId }) => [label, noteId])
  }
  if (!hasAutoTitleLinks(content)) return []
  try {
    return listAutoTitleLinks(JSON.parse(content)).flatMap(({ href, storedTitle }): ListedLink[] => {
      const link = parseNoteLink(href)
      return link?.blockId === null && storedTitle.trim() && beginning.includes(storedTitle)
        ? [[storedTitle, link.noteId]]
        : []
    })
  } catch {
    return [] // HTML also contains such links.
  }
}
