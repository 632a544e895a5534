import { addLinkTitles, replaceLinksWithText, type TitleOfNote, updateAutoTitles } from '@/content/autoTitleLinks'
import { detectFormat, type RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { hasAutoTitleLinks } from '@/content/noteLink'
import { type IndexedText, searchedText } from '../notes/searchIndex'
import { parseStoredJson } from '../requests/json'

/*
 * The text of a note for models and their index. Links that show the title of their note are replaced by placeholders,
 * so that the indexed text doesn't depend on other notes. `withTitles` fills in the titles that the user may read.
 */

const mark = /⟦note:([0-9a-f-]{36})(?::([\w-]*))?⟧/g
/** The placeholder contains no spaces, so that it isn't split when long texts are shortened. */
const markOf = (noteId: string, text = '') => `⟦note:${noteId}${text && `:${Buffer.from(text).toString('base64url')}`}⟧`
/** Links in longer texts aren't replaced, because finding them takes too long. */
const maxRead = 500_000

export function textForModels(note: IndexedText): string {
  const { content, contentFormat } = note
  const contentText = contentFormat === 'tiptap-json' ? withMarks(note) : note.contentText
  if (contentFormat !== 'markdown' && contentText.length <= maxRead && contentText.includes('[[note:')) {
    // Footnotes in rich text contain Markdown links.
    return replaceLinksWithText(contentText, ({ noteId }) => markOf(noteId))
  }
  if (contentFormat !== 'markdown' || content.length > maxRead || !/\[\[note:[^|\]]*\]\]/i.test(content)) {
    return searchedText({ ...note, contentText })
  }
  const named = addLinkTitles(content, ({ noteId }) => markOf(noteId))
  return searchedText({ ...note, contentText: markdownToPlainText(named) })
}

function withMarks({ content, contentText }: IndexedText): string {
  if (content.length > maxRead || !hasAutoTitleLinks(content) || detectFormat(content) !== 'tiptap-json')
    return contentText
  return richTextToPlainText(updateAutoTitles(parseStoredJson<RichTextNode>(content), markOf))
}

export const withTitles = (text: string, titleOf: TitleOfNote) =>
  text.replace(mark, (_, noteId, words = '') => titleOf(noteId, Buffer.from(words, 'base64url').toString()))
