import { addLinkTitles, replaceLinksWithText, type TitleOfNote, updateAutoTitles } from '@/content/autoTitleLinks'
import { detectFormat, type RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { hasAutoTitleLinks } from '@/content/noteLink'
import { type IndexedText, searchedText } from '../notes/searchIndex'
import { parseStoredJson } from '../requests/json'

/*
 * What models and their index read of a note. In place of a link that follows its target's title stands a mark, so that the
 * text stays the same whatever the title is, and each reader gets the titles that are for them. Rich text has the title that
 * it once had: whoever may not read the new one knows that one.
 */

const mark = /⟦note:([0-9a-f-]{36})(?::([\w-]*))?⟧/g
/** Long texts are cut between words and sentences, and this is one word. */
const markOf = (noteId: string, words = '') =>
  `⟦note:${noteId}${words && `:${Buffer.from(words).toString('base64url')}`}⟧`
/** The marks of a book are not worth the second that it takes to find them. */
const maxRead = 500_000

export function textForModels(note: IndexedText): string {
  const { content, contentFormat } = note
  const contentText = contentFormat === 'tiptap-json' ? withMarks(note) : note.contentText
  if (contentFormat !== 'markdown' && contentText.length <= maxRead && contentText.includes('[[note:')) {
    // Of footnotes, which are Markdown within rich text.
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
