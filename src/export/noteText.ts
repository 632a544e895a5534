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

/** Rich text and clipped pages as HTML. What can't be read as a document leaves at least its words. */
export function richTextContentToHtml(
  content: string | null | undefined,
  contentText: string | null | undefined,
  schema?: Schema,
  change = (document: RichTextDocument) => document,
): string {
  const text = content?.trim()
  if (text && !/^[{[]/.test(text)) return content as string
  try {
    const document = text ? JSON.parse(text) : null
    if (document?.type === 'doc' || Array.isArray(document?.content)) {
      return richTextToHtml(change(document), schema)
    }
  } catch (error) {
    console.warn('[exportService] document not readable, its plain text is exported:', error)
  }
  const paragraphs = (contentText ?? '').split(/\n+/).filter((line) => line.trim())
  return paragraphs.map((line) => `<p>${escapeHtmlText(line)}</p>`).join('')
}

/** The note as a page shows it: for print, PDF and pictures. */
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
 * A note's Markdown, as it leaves the system. Markdown notes go out as stored. Pasted pictures of the others become files
 * of `folder`, unless they shall stay in the text. `linkedBlocks` are those of this note that others of its archive
 * lead to.
 */
export function noteToExportMarkdown(
  { id = '', content, contentText, contentFormat }: NoteText,
  folder: ArchiveFolder | null,
  linkedBlocks?: ReadonlySet<string>,
): { markdown: string; images: ExportAsset[] } {
  if (contentFormat === 'markdown') return { markdown: content || contentText || '', images: [] }
  const whole = richTextContentToHtml(content, contentText, undefined, (document) =>
    linkedBlocks ? withDerivedIds(id, document) : document,
  )
  const { html, images } = folder ? extractDataUriImages(whole, folder) : { html: whole, images: [] }
  return { markdown: htmlToExportMarkdown(html, linkedBlocks), images }
}

export function htmlToExportMarkdown(html: string, linkedBlocks?: ReadonlySet<string>): string {
  // Pages end code with a line break that shows nothing; a document's own last line must not pass for it.
  const page = html.replaceAll('</code></pre>', '\n</code></pre>')
  return tidyMarkdownWhitespace(htmlToMarkdown(page, { isForFiles: true, linkedBlocks }))
}

/** Blanks at the end of lines go, but for the two that break a line; so do blank lines beyond one. Code stays as it is. */
function tidyMarkdownWhitespace(markdown: string): string {
  let fence: Fence | null = null
  let blankLines = 0
  const lines: string[] = []
  const all = markdown.split('\n')
  for (const [at, line] of all.entries()) {
    if (fence) {
      if (closesFence(line, fence)) fence = null
      lines.push(line)
      continue
    }
    fence = openingFence(line)
    const text = line.replace(/(?<![ \t])[ \t]+$/, (blanks) => (blanks === '  ' && all[at + 1]?.trim() ? blanks : ''))
    blankLines = text.trim() ? 0 : blankLines + 1
    if (blankLines < 2) lines.push(text.trim() ? text : '')
  }
  return lines.join('\n')
}
