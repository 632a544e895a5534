/*
 * Turns stored note content into a Word file in steps: parse it to rich text, add link titles,
 * convert that to the intermediate form and write the archive. Content in Markdown or HTML takes a
 * detour through HTML, so the later steps handle only one format.
 */
import { calloutKindOf } from '@/content/callouts'
import { type ContentFormat, detectFormat, type RichTextDocument } from '@/content/formats'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import { withLinkTitles } from '@/content/linkTitles'
import { markdownToHtml } from '@/content/markdownToHtml'
import { htmlToRichText } from '@/content/richTextHtml'
import { saveBlob } from '../download'
import { withDocxExtension } from './docxFile'
import { type RichTextToWordOptions, richTextToWordIr } from './richTextToWordIr'
import { irToDocx } from './writeDocx'

/** Exports a note's stored text of any format as a Word file. */
export async function exportNoteAsDocx(
  content: string,
  title?: string,
  author?: string,
  {
    contentFormat,
    ...options
  }: { contentFormat?: ContentFormat } & Pick<RichTextToWordOptions, 'drawFormula' | 'onPictureLost'> = {},
): Promise<Blob> {
  const text = await withLinkTitles(parseNoteContent(content, contentFormat), { forReaders: true })
  const document = await richTextToWordIr(text, { title, author, ...options })
  return irToDocx(document, { title, author })
}

/**
 * Content declared as Markdown skips the JSON attempt. Other content is rich text only if it
 * parses to an object of type `doc`; valid JSON such as `42` or `null` goes on to format detection
 * like any text.
 */
export function parseNoteContent(content: string, contentFormat?: ContentFormat): RichTextDocument {
  if (contentFormat !== 'markdown') {
    try {
      const parsed = JSON.parse(content)
      if (parsed?.type === 'doc') return parsed
    } catch {
      // Not rich text.
    }
  }
  const isMarkdown = contentFormat === 'markdown' || detectFormat(content) === 'md'
  const html = isMarkdown ? normalizeCalloutKinds(markdownToHtml(content, 'sentDocument')) : content
  return htmlToRichText(html, getInlineImageSchema())
}

/** Replaces callout names that only the Markdown preview supports with those of rich text. */
function normalizeCalloutKinds(html: string): string {
  // Matches only a marker at the start of a quote's first paragraph. Names that `calloutKindOf`
  // doesn't know stay unchanged.
  return html.replace(
    /(<blockquote[^>]*>\s*<p[^>]*>\s*\[!)([\w-]+)(?=\])/g,
    (_, start: string, word: string) => start + (calloutKindOf(word) ?? word),
  )
}

export const downloadDocxBlob = (blob: Blob, name: string) => saveBlob(blob, withDocxExtension(name))
