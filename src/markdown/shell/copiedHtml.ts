import type { RichTextNode } from '@/content/formats'
import { buildConvertedNoteContent } from '@/content/noteConversion'
import { htmlToRichText, parseInertHtml } from '@/content/richTextHtml'
import { sanitizeEditorHtml } from '@/content/sanitize'
import { restorePictures } from '@/editor/copiedPictures'
import { fontColorToSpan, stripTextColors } from '@/editor/paste/colors'
import { normalizePastedHtmlForBlocks } from '@/editor/paste/normalizeHtml'

/** The start of a line: quotes, list markers and the checkbox of a task. */
const lineStart = /^((?:[ \t]*(?:>|[-*+](?=[ \t])|\d{1,9}[.)](?=[ \t])))*[ \t]*)(\[[ xX]\][ \t]+)?/
/** The last line of a block (table, code, formula or HTML) after which no text may follow on the same line. */
const blockEnd = /^[ \t>]*(?:\|.*\||`{3,}|~{3,}|\$\$|<(?:table|div|p|h\d)\b.*>)[ \t]*$/
const lastListMarker = /(?:[-*+]|\d{1,9}[.)])[ \t]+$/

/**
 * Converts copied HTML of a rich-text note or web page to Markdown between two texts. Inline text continues the current
 * line; blocks are separated from the surrounding text, within the same list item or quote.
 */
export function copiedHtmlToMarkdown(html: string, before: string, after: string): string {
  const firstElement = parseInertHtml(restorePictures(html)).querySelector('[data-pm-slice]') ?? parseWebPage(html)
  const container = firstElement.parentElement
  const { content: blocks = [] } = htmlToRichText(container?.innerHTML ?? '')
  const [first, last] = [blocks[0], blocks.at(-1)]
  if (!container || !first || !last) return ''
  for (const { type, content: rows = [] } of blocks) if (type === 'table') fitTableToMarkdown(rows)
  const line = before.slice(before.lastIndexOf('\n') + 1)
  const [linePrefix = '', containers = '', checkbox] = lineStart.exec(line) ?? []
  const isLineStart = line === linePrefix
  const isLineEnd = /^[ \t]*(?:\n|$)/.test(after)
  const isAfterBlock = isLineEnd && blockEnd.test(line)
  const leadingSpace = /^[ \t]/.test(firstElement.textContent ?? '') && !isLineStart ? ' ' : ''
  const trailingSpace = /[ \t]$/.test(container.lastElementChild?.textContent ?? '') ? ' ' : ''
  const isInline = !isAfterBlock && !(isLineStart && isLineEnd)
  if (first === last && isInline && isSingleLine(first)) {
    const [start = ''] = /[\p{L}\p{N}]$/u.exec(line + leadingSpace) ?? []
    const [end = ''] = /^[\p{L}\p{N}]/u.exec(trailingSpace + after) ?? []
    return leadingSpace + lineToMarkdown(first, start, end) + trailingSpace
  }

  let text = toMarkdown(blocks)
  let outerContainers = containers
  if (isLineStart && lastListMarker.test(containers) && first.type.endsWith('List')) {
    // The first list marker already exists.
    outerContainers = containers.replace(lastListMarker, '')
    text = text.replace(/^\S+ /, '')
    if (checkbox) text = text.replace(/^\[[ x]\] ?/, '')
  }
  const indent = outerContainers.replace(/[^>\t]/g, ' ')
  const blankLine = `\n${indent.trimEnd()}`
  text = text.replace(/\n(?=(.?))/g, (_, next) => (next ? `\n${indent}` : blankLine))
  const isBelowText = !linePrefix && /\S[ \t]*\n$/.test(before)
  const isAboveText = /^[ \t]*\n[ \t]*\S/.test(after)
  if (isTextParagraph(first) && !isAfterBlock) text = leadingSpace + text
  else if (!isLineStart) text = `${blankLine}\n${indent}${text}`
  else if (isBelowText) text = `\n${text}`
  if (isTextParagraph(last)) return text + trailingSpace
  // What is typed next would belong to the footnote.
  const needsBlankLine = !isLineEnd || last.type === 'paragraph' || last.type === 'footnoteDefinition'
  if (needsBlankLine) return `${text}${blankLine}\n${indent}`
  return isAboveText && !containers ? `${text}\n` : text
}

/** Makes the first row the header, and aligns each column like its first cell below. Other tables would become HTML. */
function fitTableToMarkdown(rows: readonly RichTextNode[]): void {
  const secondRow = rows[1]?.content ?? []
  for (const row of rows) {
    for (const [column, cell] of (row.content ?? []).entries()) {
      cell.type = row === rows[0] ? 'tableHeader' : 'tableCell'
      cell.attrs = { ...cell.attrs, align: secondRow[column]?.attrs?.align ?? null }
    }
  }
}

/** Returns the first block of a web page, without font sizes. */
function parseWebPage(html: string): Element {
  const { html: page } = normalizePastedHtmlForBlocks(fontColorToSpan(html))
  const body = parseInertHtml(sanitizeEditorHtml(stripTextColors(page)))
  for (const element of body.querySelectorAll<HTMLElement>('[style*="font-size"]')) {
    element.style.fontSize = ''
    if (!element.getAttribute('style')) element.removeAttribute('style')
  }
  return body.firstElementChild ?? body
}

/** Whether a node contains text. Empty paragraphs at the ends are only line breaks. */
const isTextParagraph = ({ type, content = [] }: RichTextNode) => type === 'paragraph' && content.length > 0

function isSingleLine({ type, content = [] }: RichTextNode): boolean {
  return type === 'codeBlock' ? !content.some(({ text }) => text?.includes('\n')) : /^(?:paragraph|heading)$/.test(type)
}

/**
 * Returns the Markdown of a single line. Text without formatting isn't escaped. `start` and `end` are the adjacent
 * letters: beside these, `**` doesn't work next to punctuation, and `$` only beside Chinese ones.
 */
function lineToMarkdown({ content = [] }: RichTextNode, start: string, end: string): string {
  const isPlain = content.every(({ text, marks }) => text !== undefined && !marks?.length)
  if (isPlain) return content.map(({ text }) => text).join('')
  const line = [{ type: 'text', text: start }, ...content, { type: 'text', text: end }]
  const markdown = toMarkdown([{ type: 'paragraph', content: line }])
  return markdown.slice(start.length, markdown.length - end.length)
}

function toMarkdown(content: RichTextNode[]): string {
  return buildConvertedNoteContent(JSON.stringify({ type: 'doc', content }), '', 'markdown', 'tiptap-json').content
}
