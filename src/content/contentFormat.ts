import type { Schema } from '@tiptap/pm/model'
import { detectFormat, EMPTY_RICH_TEXT_DOC, type RichTextDocument } from './formats'
import { getTiptapExtensions } from './headlessExtensions'
import { htmlToMarkdown } from './htmlToMarkdown'
import { markdownToHtml } from './markdownToHtml'
import { markdownToPlainText } from './markdownToPlainText'
import { htmlToRichText, richTextToHtml } from './richTextHtml'

/*
 * What a note's text is, and the ways from one form to another. None of them throws: a failed conversion gives
 * an empty result and a warning, so whoever stores a result refuses an empty one made from text.
 */

export { detectFormat, getTiptapExtensions, markdownToHtml, markdownToPlainText }

export function markdownToTiptapJSON(markdown: string, schema?: Schema): RichTextDocument {
  try {
    return htmlToRichText(markdownToHtml(markdown, 'document'), schema)
  } catch (error) {
    console.warn('[contentFormat] markdownToTiptapJSON failed:', error)
    return EMPTY_RICH_TEXT_DOC
  }
}

/** Takes the document or its JSON text. */
export function tiptapJsonToMarkdown(value: unknown): string {
  try {
    const document: unknown = typeof value === 'string' ? JSON.parse(value) : value
    if (typeof document !== 'object' || document === null) return ''
    // Pages end code with a line break that shows nothing; a document's own last line must not pass for it.
    return htmlToMarkdown(richTextToHtml(document as RichTextDocument).replaceAll('</code></pre>', '\n</code></pre>'))
  } catch (error) {
    console.warn('[contentFormat] tiptapJsonToMarkdown failed:', error)
    return ''
  }
}

/** A stored body of any format as Markdown; Markdown itself comes back to the character. */
export function normalizeToMarkdown(content: string | null | undefined, fallbackText = ''): string {
  switch (detectFormat(content)) {
    case 'empty':
      return ''
    case 'tiptap-json':
      return tiptapJsonToMarkdown(content) || fallbackText
    case 'html':
      try {
        return htmlToMarkdown(content ?? '')
      } catch (error) {
        console.warn('[contentFormat] normalizeToMarkdown failed:', error)
        return fallbackText
      }
    default:
      return content ?? ''
  }
}
