import type { Schema } from '@tiptap/pm/model'
import type { ContentFormat } from '@/api/records'
import { closesFence, type Fence, openingFence } from '@/content/codeRanges'
import { withDerivedIds } from '@/content/derivedIds'
import { escapeHtmlText } from '@/content/escapeHtml'
import { detectFormat, type RichTextDocument } from '@/content/formats'
import { getReadingSchema } from '@/content/headlessExtensions'
import { htmlToMarkdown } from '@/content/htmlToMarkdown'
import { markdownToHtml } from '@/content/markdownToHtml'
import { richTextToHtml } from '@/content/richTextHtml'
import type { ArchiveFolder } from './archiveNames'
import { type ExportAsset, extractDataUriImages } from './assets'

export interface NoteText {
  id?: string
  content?: string | null
  contentText?: string | null
  contentFormat?: ContentFormat
}

/** Converts stored rich text to HTML. Stored HTML stays as it is. Invalid documents become plain paragraphs. */
export function richTextContentToHtml(
  content: string | null | undefined,
  contentText: string | null | undefined,
  schema?: Schema,
  transform = (document: RichTextDocument) => document,
): string {
  const text = content?.trim()
  if (text && !/^[{[]/.test(text)) return content as string
  try {
    const document = text ? JSON.parse(text) : null
    if (document?.type === 'doc' || Array.isArray(document?.content)) {
      return richTextToHtml(transform(document), schema)
    }
  } catch (error) {
    console.warn('[exportService] document not readable, its plain text is exported:', error)
  }
  const paragraphs = (contentText ?? '').split(/\n+/).filter((line) => line.trim())
  return paragraphs.map((line) => `<p>${escapeHtmlText(line)}</p>`).join('')
}

export function noteContentToExportHtml(
  content: string | null | undefined,
  contentText: string | null | undefined,
  contentFormat?: ContentFormat,
): string {
  const text = content || contentText || ''
  if (contentFormat === 'markdown' || detectFormat(text) === 'md') return markdownToHtml(text)
  return richTextContentToHtml(content, contentText, getReadingSchema())
}

/**
 * Converts a note to Markdown; Markdown notes stay as stored. Moves `data:` images to `folder`; without one, they stay
 * in the text. `linkedBlocks`: blocks that are exported with their ids, since other notes link to them.
 */
export function noteToExportMarkdown(
  { id = '', content, contentText, contentFormat }: NoteText,
  folder: ArchiveFolder | null,
  linkedBlocks?: ReadonlySet<string>,
): { markdown: string; images: ExportAsset[] } {
  if (contentFormat === 'markdown') return { markdown: content || contentText || '', images: [] }
  const fullHtml = richTextContentToHtml(content, contentText, undefined, (document) =>
    linkedBlocks ? withDerivedIds(id, document) : document,
  )
  const { html, images } = folder ? extractDataUriImages(fullHtml, folder) : { html: fullHtml, images: [] }
  return { markdown: htmlToExportMarkdown(html, linkedBlocks), images }
}

export function htmlToExportMarkdown(html: string, linkedBlocks?: ReadonlySet<string>): string {
  // The conversion drops the last line break of code, as browsers do. An additional one preserves the code's own.
  const page = html.replaceAll('</code></pre>', '\n</code></pre>')
  return tidyMarkdownWhitespace(htmlToMarkdown(page, { isForFiles: true, linkedBlocks }))
}

/** Removes trailing spaces, except the two of a hard line break, and repeated blank lines. Code stays unchanged. */
function tidyMarkdownWhitespace(markdown: string): string {
  let fence: Fence | null = null
  let blankLines = 0
  const lines: string[] = []
  const inputLines = markdown.split('\n')
  for (const [index, line] of inputLines.entries()) {
    if (fence) {
      if (closesFence(line, fence)) fence = null
      lines.push(line)
      continue
    }
    fence = openingFence(line)
    const text = line.replace(/(?<![ \t])[ \t]+$/, (blanks) =>
      blanks === '  ' && inputLines[index + 1]?.trim() ? blanks : '',
    )
    blankLines = text.trim() ? 0 : blankLines + 1
    if (blankLines < 2) lines.push(text.trim() ? text : '')
  }
  return lines.join('\n')
}
