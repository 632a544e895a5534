import type { ContentFormat } from '@/api/records'
import { outsideCode } from './codeRanges'
import type { RichTextNode } from './formats'
import { markdownToPlainText } from './markdownToPlainText'
import { richTextToPlainText } from './noteBlocks'
import { findCodeOutsideLinks, findNoteLinkMarkup, type NoteLinkTarget, parseNoteLink } from './noteLink'

/** Link attributes in rich-text JSON and HTML. Text in the JSON can't match, since its quotation marks are escaped. */
const linkAttribute = /(?:"href":\s*|(?:href|data-sorna-block-embed)=)["'](note:[^"'\\]+)["']/gi
const linkTag = /\s(?:href|data-sorna-block-embed)=["'](note:[^"'<>]+)["'][^<>]{0,500}>([^<]*)/gi
/** Footnotes contain Markdown: in a JSON string or an HTML attribute. */
const footnoteText = /"content":\s*("(?:[^"\\]|\\.)*")|\sdata-footnote-content="([^"]*)"/g
const blockStart = /^[ \t]*(?:[-*+]|\d+[.)]|#{1,6})[ \t]/

/** Further links are ignored, since this runs on every save. */
const maxLinks = 10_000
/** In characters. Beyond this position, links inside code aren't excluded. */
const maxCodeRead = 2_000_000

/** Returns each target once. Uses regular expressions instead of a parser, since it runs on every save. */
export function listLinkTargets(text: string, format: ContentFormat | undefined): NoteLinkTarget[] {
  const content = limitLinks(text)
  if (!content.includes('note:')) return []
  const hrefs =
    format === 'markdown'
      ? findMarkdownLinks(content).map(({ href }) => href)
      : [
          ...Array.from(content.matchAll(linkAttribute), ([, href = '']) => href),
          ...footnotesIn(content).flatMap((footnote) => findMarkdownLinks(footnote).map(({ href }) => href)),
        ]
  const targets = new Map<string, NoteLinkTarget>()
  for (const href of hrefs) {
    const target = parseNoteLink(href)
    if (target) targets.set(`${target.noteId} ${target.blockId ?? ''}`, target)
  }
  return [...targets.values()]
}

function footnotesIn(content: string): string[] {
  if (!content.includes('"footnoteDefinition"') && !content.includes('data-footnote-content')) return []
  return Array.from(content.matchAll(footnoteText), ([, json = '', attribute = '']) =>
    (json || attribute).replace(/\\(["\\])/g, '$1'),
  ).filter((footnote) => footnote.includes('note:'))
}

/** Cuts the text after `maxLinks` links. */
function limitLinks(text: string): string {
  const address = /note:/gi
  for (let count = 0; count <= maxLinks; count += 1) if (!address.test(text)) return text
  return text.slice(0, address.lastIndex - 'note:'.length)
}

interface OutgoingLink extends NoteLinkTarget {
  sourceBlockId?: string
  linkText: string
  /** Plain text of the paragraph that contains the link. */
  context: string
}

/** Returns all links with their context. `linkLabel` replaces links without text. */
export function listOutgoingLinks(
  content: string,
  format: ContentFormat | undefined,
  linkLabel?: string,
): OutgoingLink[] {
  if (!content.includes('note:')) return []
  if (format === 'markdown') return listMarkdownLinks(limitLinks(content), linkLabel)
  if (format === 'html') return listHtmlLinks(content)
  try {
    return listRichTextLinks(JSON.parse(content), linkLabel)
  } catch {
    return listHtmlLinks(content)
  }
}

interface MarkdownLink {
  href: string
  text: string
  from: number
  to: number
}

/** Finds `[[…]]` links, ordinary Markdown links to notes, and links in HTML blocks. */
function findMarkdownLinks(markdown: string): MarkdownLink[] {
  const code = findCodeOutsideLinks(markdown.slice(0, maxCodeRead))
  const wiki = findNoteLinkMarkup(markdown, code).map(({ href, alias, from, to }) => ({ href, text: alias, from, to }))
  const ordinary = Array.from(markdown.matchAll(/\]\(<?(note:[^\s()<>]+)/gi), ({ 0: whole, 1: href = '', index }) => ({
    href,
    text: /\[([^[\]]*)$/.exec(markdown.slice(Math.max(0, index - 300), index))?.[1] ?? '',
    from: index,
    to: index + whole.length,
  }))
  const tags = Array.from(markdown.matchAll(linkTag), ({ 0: whole, 1: href = '', 2: text = '', index }) => ({
    href,
    text: text.trim(),
    from: index,
    to: index + whole.length - text.length,
  }))
  return [...wiki, ...outsideCode(ordinary, code), ...outsideCode(tags, code)].sort((a, b) => a.from - b.from)
}

function listMarkdownLinks(markdown: string, linkLabel?: string): OutgoingLink[] {
  // Cached, since one paragraph may contain all links.
  let block = { end: 0, context: '', sourceBlockId: undefined as string | undefined }
  return findMarkdownLinks(markdown).flatMap(({ href, text, from, to }) => {
    const target = parseNoteLink(href)
    if (!target) return []
    if (from >= block.end) {
      const { start, end } = blockAround(markdown, from, to)
      const source = markdown.slice(start, end)
      const [, sourceBlockId] = /\^(blk_[\w-]{6,})\s*$/.exec(source) ?? []
      block = { end, sourceBlockId, context: markdownToPlainText(source, linkLabel) }
    }
    const { sourceBlockId, context } = block
    return { ...target, ...(sourceBlockId && { sourceBlockId }), linkText: text, context }
  })
}

/** Returns the paragraph, list item or heading that contains a range. */
function blockAround(markdown: string, from: number, to: number): { start: number; end: number } {
  let start = markdown.lastIndexOf('\n', from - 1) + 1
  while (start > 0 && !blockStart.test(markdown.slice(start, from))) {
    const before = markdown.lastIndexOf('\n', start - 2) + 1
    if (!markdown.slice(before, start).trim()) break
    start = before
  }
  let end = endOfLine(markdown, to)
  while (end < markdown.length) {
    const next = endOfLine(markdown, end + 1)
    const line = markdown.slice(end + 1, next)
    if (!line.trim() || blockStart.test(line)) break
    end = next
  }
  return { start, end }
}

function endOfLine(text: string, from: number): number {
  const end = text.indexOf('\n', from)
  return end === -1 ? text.length : end
}

function listRichTextLinks(document: RichTextNode, linkLabel?: string): OutgoingLink[] {
  const links: OutgoingLink[] = []
  function walk(node: RichTextNode, blockId: string | undefined): void {
    const ownId = node.attrs?.blockId
    const sourceBlockId = typeof ownId === 'string' && ownId ? ownId : blockId

    function addLink(href: unknown, linkText: string, context: string): void {
      const target = typeof href === 'string' ? parseNoteLink(href) : null
      if (target) links.push({ ...target, ...(sourceBlockId && { sourceBlockId }), linkText, context })
    }

    if (node.type === 'blockEmbed') addLink(node.attrs?.href, '', '')
    if (node.type === 'footnoteDefinition') {
      for (const link of listMarkdownLinks(String(node.attrs?.content ?? ''), linkLabel)) {
        links.push({ ...link, ...(sourceBlockId && { sourceBlockId }) })
      }
    }
    let context: string | undefined
    let openLink: { href: unknown; text: string } | undefined

    function addOpenLink(): void {
      if (!openLink) return
      // Without nested blocks: malicious deeply nested documents would repeat their text at each level.
      context ??= richTextToPlainText({ ...node, content: node.content?.filter((child) => !child.content) })
      addLink(openLink.href, openLink.text, context)
      openLink = undefined
    }

    for (const child of node.content ?? []) {
      const href = child.marks?.find(({ type }) => type === 'link')?.attrs?.href
      // A link consists of several nodes if only a part of it is bold.
      if (openLink && href === openLink.href) openLink.text += child.text ?? ''
      else {
        addOpenLink()
        if (href) openLink = { href, text: child.text ?? '' }
      }
      walk(child, sourceBlockId)
    }
    addOpenLink()
  }
  walk(document, undefined)
  return links
}

function listHtmlLinks(html: string): OutgoingLink[] {
  return Array.from(html.matchAll(/(?:href|data-sorna-block-embed)=["'](note:[^"']+)["'][^<>]*>([^<]*)/gi)).flatMap(
    ([, href = '', text = '']) => {
      const target = parseNoteLink(href)
      return target ? { ...target, linkText: text.trim(), context: '' } : []
    },
  )
}
