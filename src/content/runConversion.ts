import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { detectFormat, markdownToPlainText } from './contentFormat'
import type { ContentJob, ConversionJob, ConversionLoss, ConvertedText } from './conversionJobs'
import { findConversionLoss } from './conversionLoss'
import { adaptForeignHtml } from './foreignHtml'
import { EMPTY_RICH_TEXT_DOC, type RichTextDocument } from './formats'
import { getInlineImageSchema } from './headlessExtensions'
import { htmlToMarkdown } from './htmlToMarkdown'
import { findPictureAddresses, type MarkdownRange } from './markdownTargets'
import { markdownToHtml } from './markdownToHtml'
import { richTextToPlainText } from './noteBlocks'
import { htmlToRichText, parseInertHtml, richTextToHtml } from './richTextHtml'
import { sanitizeEditorHtml } from './sanitize'

/** Entry point of the server's worker thread (`contentWorkerStart.mjs`). */
export function runContentJob(job: ContentJob): ConvertedText | ConversionLoss | MarkdownRange[] {
  if ('markdown' in job) return findPictureAddresses(job.markdown)
  return 'before' in job ? findConversionLoss(job.before, job.after) : runConversion(job)
}

/** Needs a DOM. Throws if a text with content would become empty. */
export function runConversion({ text, from = formatOf(text), to }: ConversionJob): ConvertedText {
  const sourceHtml = from === 'markdown' ? '' : htmlOf(text, from)
  const markdown = from === 'markdown' ? normalizeLineEndings(text) : htmlToMarkdown(sourceHtml)
  if (to === 'markdown') {
    if (!markdown.trim() && /[^\s<>]/.test(from === 'html' ? text.replace(/<[^>]*>/g, '') : markdown)) {
      throw new Error('The conversion gave no text.')
    }
    return { content: markdown, contentText: markdownToPlainText(markdown), contentFormat: 'markdown' }
  }
  const html = from === 'markdown' ? markdownToHtml(markdown, 'importedDocument') : sourceHtml
  const document = htmlToRichText(html, getInlineImageSchema())
  const content = JSON.stringify(document)
  if (content === JSON.stringify(EMPTY_RICH_TEXT_DOC) && markdownToPlainText(markdown).trim()) {
    throw new Error('The conversion gave no text.')
  }
  return { content, contentText: richTextToPlainText(document), contentFormat: 'tiptap-json' }
}

function formatOf(text: string): 'markdown' | 'html' | 'tiptap-json' {
  const found = detectFormat(text)
  return found === 'html' || found === 'tiptap-json' ? found : 'markdown'
}

function htmlOf(text: string, from: 'html' | 'tiptap-json'): string {
  if (from === 'html') return sanitizeEditorHtml(adaptForeignHtml(parseInertHtml(text)).innerHTML)
  return richTextToHtml(JSON.parse(text) as RichTextDocument).replaceAll('</code></pre>', '\n</code></pre>')
}
