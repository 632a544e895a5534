import type { Schema } from '@tiptap/pm/model'
import { detectFormat, EMPTY_RICH_TEXT_DOC, type RichTextDocument } from './formats'
import { getTiptapExtensions } from './headlessExtensions'
import { htmlToMarkdown } from './htmlToMarkdown'
import { markdownToHtml } from './markdownToHtml'
import { markdownToPlainText } from './markdownToPlainText'
import { htmlToRichText, richTextToHtml } from './richTextHtml'

/* Failed conversions return an empty result or the fallback. If the source had text, don't store an empty result. */

export { detectFormat, getTiptapExtensions, markdownToHtml, markdownToPlainText }

export function markdownToTiptapJSON(markdown: string, schema?: Schema): RichTextDocument {
  try {
    return htmlToRichText(markdownToHtml(markdown, 'document'), schema)
  } catch (error) {
    console.warn('[contentFormat] markdownToTiptapJSON failed:', error)
    return EMPTY_RICH_TEXT_DOC
  }
}

/** Accepts the document or its JSON. */
export function tiptapJsonToMarkdown(value: unknown): string {
  try {
    const document: unknown = typeof value === 'string' ? JSON.parse(value) : value
    if (typeof document !== 'object' || document === null) return ''
    // `htmlToMarkdown` drops the last line break of code, which browsers don't display. In rich text, it is displayed.
    return htmlToMarkdown(richTextToHtml(document as RichTextDocument).replaceAll('</code></pre>', '\n</code></pre>'))
  } catch (error) {
    console.warn('[contentFormat] tiptapJsonToMarkdown failed:', error)
    return ''
  }
}

/** Converts a stored text of any format. Markdown is returned unchanged. */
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
