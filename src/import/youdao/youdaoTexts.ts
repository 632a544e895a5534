/*
 * Turns the texts of a Youdao export into stored rich text, and reads titles and plain text out of
 * them. Word files, pages and plain texts become HTML; bookmarks become Markdown, which is then
 * made HTML too, so `htmlToDocumentJson` is the common last step. A page's title has to be read
 * from the original HTML, because the cleaning removes the title element.
 */
import { escapeHtmlText } from '@/content/escapeHtml'
import { adaptForeignHtml } from '@/content/foreignHtml'
import { EMPTY_RICH_TEXT_DOC } from '@/content/formats'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import { markdownToHtml } from '@/content/markdownToHtml'
import { htmlToRichText, parseInertHtml } from '@/content/richTextHtml'
import { convertSuperscripts } from '@/content/superscripts'
import { plainDocument } from '../importRun'

/** Converts HTML to stored rich text. If that fails, keeps the plain text. */
export function htmlToDocumentJson(html: string): string {
  // A line break goes before each `<br>` and closing block tag, because `textContent` alone would
  // join the blocks: `<p>a</p><p>b</p>` gives two lines instead of `ab`.
  function text(): string {
    return parseInertHtml(html.replace(/<(?:br|\/p|\/div|\/li|\/tr|\/h\d)\b[^>]*>/gi, '\n$&')).textContent ?? ''
  }
  try {
    const document = JSON.stringify(htmlToRichText(html, getInlineImageSchema()))
    // An empty result is accepted only if the HTML has no text either. Otherwise the text would be
    // lost without an error.
    if (document !== JSON.stringify(EMPTY_RICH_TEXT_DOC) || !text().trim()) return document
  } catch (error) {
    console.warn('[import] an imported text is kept as plain text:', error)
  }
  return plainDocument(text())
}

/** Keeps the original targets of images. */
export const markdownToDocumentJson = (markdown: string) =>
  htmlToDocumentJson(markdownToHtml(markdown, 'importedDocument'))

export async function convertDocxToHtml(file: Blob): Promise<string> {
  const { docxToHtml } = await import('@/files/wordNoteService')
  return docxToHtml(file)
}

export function isBookmarkFile(text: string): boolean {
  return /<!DOCTYPE\s+NETSCAPE-Bookmark-file-1>/i.test(text.slice(0, 200).replace(/^\ufeff/, ''))
}

/** Folders become headings, with their links as lists. */
export function bookmarksToMarkdown(html: string): string {
  const list = parseInertHtml(html).querySelector('dl')
  const lines: string[] = []
  // Looks at direct children only: `querySelector` would also find the headings and links of
  // nested folders.
  const childOf = (element: Element, name: string) => [...element.children].find(({ nodeName }) => nodeName === name)
  function walk(parent: Element, depth: number): void {
    for (const item of parent.children) {
      // Some exports wrap entries in `<p>`.
      if (item.nodeName === 'P') walk(item, depth)
      if (item.nodeName !== 'DT') continue
      const folder = childOf(item, 'H3')?.textContent?.trim()
      const link = childOf(item, 'A')
      if (folder) {
        // Depth 1 gives `##`. From depth 5 on it stays at six, the deepest heading in Markdown.
        lines.push(`${'#'.repeat(Math.min(depth + 1, 6))} ${folder}`, '')
        const inner = childOf(item, 'DL') ?? findNextList(item)
        if (inner) walk(inner, depth + 1)
      } else if (link) {
        const target = link.getAttribute('href') ?? ''
        const label = (link.textContent?.trim() || target).replaceAll('[', '［').replaceAll(']', '］')
        lines.push(`- [${label}](${target})`)
      }
    }
  }
  if (list) walk(list, 1)
  return lines.join('\n')
}

/**
 * Finds a folder's list when it follows the `DT` instead of lying inside it. Stopping at the next
 * `DT` keeps a folder without a list from taking that of a later folder.
 */
function findNextList(item: Element): Element | undefined {
  let next = item.nextElementSibling
  while (next && next.nodeName !== 'DL' && next.nodeName !== 'DT') next = next.nextElementSibling
  return next?.nodeName === 'DL' ? next : undefined
}

/** Removes scripts, styles, classes and ids. Code blocks keep their class. */
export function cleanYoudaoHtml(html: string): string {
  // First converts formatting that only exists as CSS, such as superscript.
  const body = adaptForeignHtml(parseInertHtml(html))
  for (const element of body.querySelectorAll('script, style, title, meta, link, base')) element.remove()
  for (const element of body.querySelectorAll('[style], [class]:not(code), [id]')) {
    for (const name of ['style', 'class', 'id']) element.removeAttribute(name)
  }
  return body.innerHTML.trim()
}

export function htmlTitleOf(html: string, fallback: string): string {
  const body = convertSuperscripts(parseInertHtml(html))
  const title = body.querySelector('title')?.textContent?.trim()
  // `||` rather than `??`, so that a blank title also falls through to the first heading, and a
  // blank heading to the fallback.
  return title || body.querySelector('h1, h2, h3')?.textContent?.trim() || fallback
}

export function textToParagraphHtml(text: string): string {
  return text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean)
    .map((line) => `<p>${escapeHtmlText(line)}</p>`)
    .join('')
}

export function documentPlainText(content: string): string {
  const texts: string[] = []
  function collect(node: unknown): void {
    if (typeof node !== 'object' || node === null) return
    const { text, content: inner } = node as { text?: unknown; content?: unknown }
    if (typeof text === 'string') texts.push(text)
    if (Array.isArray(inner)) inner.forEach(collect)
  }
  try {
    // A text that is no stored document and one that fails to parse both end in the catch branch,
    // which strips tags. Parsing comes before collecting, so `texts` is still empty there.
    if (!content.startsWith('{') || !content.includes('"type"')) throw new Error('no document')
    collect(JSON.parse(content))
  } catch {
    texts.push(content.replace(/<[^>]*>/g, ' ').replaceAll('&nbsp;', ' '))
  }
  return texts.join(' ').replace(/\s+/g, ' ').trim()
}
