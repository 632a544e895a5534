import { addLinkTitles, replaceLinksWithText, type TitleOfNote, updateAutoTitles } from '@/content/autoTitleLinks'
import { detectFormat, type RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { hasAutoTitleLinks } from '@/content/noteLink'
import { type IndexedText, searchedText } from '../notes/searchIndex'
import { parseStoredJson } from '../requests/json'

/* Links that show the title of a note become placeholders, so that the indexed text doesn't depend on other notes. */

const placeholder = /⟦note:([0-9a-f-]{36})(?::([\w-]*))?⟧/g
/** The placeholder contains no spaces, so that it isn't split when long texts are shortened. */
const createPlaceholder = (noteId: string, text = '') =>
  `⟦note:${noteId}${text && `:${Buffer.from(text).toString('base64url')}`}⟧`
/** Links in longer texts aren't replaced, because finding them takes too long. */
const maxSearchedLength = 500_000

export function textForModels(note: IndexedText): string {
  const { content, contentFormat } = note
  const contentText = contentFormat === 'tiptap-json' ? insertPlaceholders(note) : note.contentText
  if (contentFormat !== 'markdown' && contentText.length <= maxSearchedLength && contentText.includes('[[note:')) {
    // Footnotes in rich text contain Markdown links.
    return replaceLinksWithText(contentText, ({ noteId }) => createPlaceholder(noteId))
  }
  if (contentFormat !== 'markdown' || content.length > maxSearchedLength || !/\[\[note:[^|\]]*\]\]/i.test(content)) {
    return searchedText({ ...note, contentText })
  }
  const contentWithPlaceholders = addLinkTitles(content, ({ noteId }) => createPlaceholder(noteId))
  return searchedText({ ...note, contentText: markdownToPlainText(contentWithPlaceholders) })
}

function insertPlaceholders({ content, contentText }: IndexedText): string {
  if (content.length > maxSearchedLength || !hasAutoTitleLinks(content) || detectFormat(content) !== 'tiptap-json')
    return contentText
  return richTextToPlainText(updateAutoTitles(parseStoredJson<RichTextNode>(content), createPlaceholder))
}

export const fillPlaceholders = (text: string, titleOf: TitleOfNote) =>
  text.replace(placeholder, (_, noteId, encoded = '') => titleOf(noteId, Buffer.from(encoded, 'base64url').toString()))
