import type { RichTextNode } from './formats'
import {
  findNoteLinkMarkup,
  formatNoteLink,
  isAutoTitleRel,
  type NoteLinkTarget,
  noteLinkLabel,
  noteLinkRel,
  parseNoteLink,
} from './noteLink'

/* In Markdown, links that display their target's title have no text. AI models get and return Markdown with titles. */

type TitleOf = (target: NoteLinkTarget & { href: string }) => string | undefined

/** Writes the title into each link without text, if it is known. */
export const addLinkTitles = (markdown: string, titleOf: TitleOf) =>
  replaceAliases(markdown, (link) => (link.alias ? undefined : titleOf(link)))

/** Reverses `addLinkTitles`. Links whose text was changed keep it. */
export const removeLinkTitles = (markdown: string, titleOf: TitleOf) =>
  replaceAliases(markdown, (link) => (link.alias && link.alias === titleOf(link) ? '' : undefined))

/** Replaces links in plain text with their text or title. Footnotes contain such links. */
export function replaceLinksWithText(text: string, titleOf: TitleOf): string {
  let result = ''
  let position = 0
  for (const link of findNoteLinkMarkup(text)) {
    result += text.slice(position, link.from) + (link.alias || titleOf(link) || noteLinkLabel)
    position = link.to
  }
  return result + text.slice(position)
}

function replaceAliases(
  markdown: string,
  aliasFor: (link: NoteLinkTarget & { href: string; alias: string }) => string | undefined,
): string {
  let text = ''
  let position = 0
  // Cached, since one line may contain all links.
  let line = { end: -1, hasBars: false }
  for (const link of findNoteLinkMarkup(markdown)) {
    const alias = link.isEmbed ? undefined : aliasFor(link)
    if (alias === undefined) continue
    const { from, to, noteId, blockId } = link
    if (from > line.end) line = lineContaining(markdown, from, to)
    const linkMarkup = formatNoteLink(noteId, blockId, alias)
    // In a table, `|` would end the cell.
    text += markdown.slice(position, from) + (line.hasBars ? linkMarkup.replaceAll('|', '\\|') : linkMarkup)
    position = to
  }
  return text + markdown.slice(position)
}

function lineContaining(markdown: string, from: number, to: number): { end: number; hasBars: boolean } {
  const next = markdown.indexOf('\n', to)
  const end = next === -1 ? markdown.length : next
  const line = markdown.slice(markdown.lastIndexOf('\n', from) + 1, end)
  return { end, hasBars: line.replace(/\[\[note:[^\]]*\]\]/gi, '').includes('|') }
}

/** Turns automatic titles into fixed text, so that Markdown contains them. */
export function freezeLinkTitles<T extends RichTextNode>(node: T): T {
  const { marks, content } = node
  return {
    ...node,
    ...(marks && { marks: marks.map((mark) => (isAutoTitleMark(mark) ? withRel(mark, 'alias') : mark)) }),
    ...(content && { content: content.map(freezeLinkTitles) }),
  }
}

/** Reverses `freezeLinkTitles`: links whose text still equals an automatic title in `before` become automatic again. */
export function restoreAutoTitles<T extends RichTextNode>(node: T, before: RichTextNode): T {
  const autoTitles = new Set<string>()
  visitNoteLinks(before, (parts, href) => {
    if (parts.some(hasAutoTitle)) autoTitles.add(`${href} ${textOf(parts)}`)
  })
  if (autoTitles.size === 0) return node
  const copy = structuredClone(node)
  visitNoteLinks(copy, (parts, href) => {
    const mode = autoTitles.has(`${href} ${textOf(parts)}`) ? 'auto' : 'alias'
    for (const part of parts)
      part.marks = part.marks?.map((mark) => (mark.type === 'link' ? withRel(mark, mode) : mark))
  })
  return copy
}

export interface AutoTitleLink {
  href: string
  /** The title at the time of the last update. */
  storedTitle: string
  setTitle(title: string): void
}

/** Lists the links of a document that display their target's title. `setTitle` changes the document. */
export function listAutoTitleLinks(document: RichTextNode): AutoTitleLink[] {
  const links: AutoTitleLink[] = []
  visitNoteLinks(document, (parts, href) => {
    if (!parts.some(hasAutoTitle)) return
    const setTitle = (title: string) => {
      for (const [index, part] of parts.entries()) part.text = index === 0 ? title : ''
    }
    links.push({ href, storedTitle: textOf(parts), setTitle })
  })
  return links
}

/** Returns '' for unknown titles. `storedTitle`: '' if the link has none. */
export type TitleOfNote = (noteId: string, storedTitle?: string) => string

/** Updates automatic titles in place. Links whose title `titleOf` doesn't know stay unchanged. */
export function updateAutoTitles<T extends RichTextNode>(document: T, titleOf: TitleOfNote): T {
  for (const { href, storedTitle, setTitle } of listAutoTitleLinks(document)) {
    const link = parseNoteLink(href)
    // The title of a block link also contains the start of the block.
    const [title = ''] = link?.blockId ? storedTitle.split(' > ', 1) : [storedTitle]
    const currentTitle = link && titleOf(link.noteId, title === noteLinkLabel ? '' : title)
    if (currentTitle && currentTitle !== title) setTitle(currentTitle + storedTitle.slice(title.length))
  }
  return document
}

type Mark = NonNullable<RichTextNode['marks']>[number]

const hrefOf = ({ marks }: RichTextNode) => {
  const href = marks?.find(({ type }) => type === 'link')?.attrs?.href
  return typeof href === 'string' && /^note:/i.test(href) ? href : undefined
}

const isAutoTitleMark = ({ type, attrs }: Mark) =>
  type === 'link' && /^note:/i.test(String(attrs?.href)) && isAutoTitleRel(attrs?.rel)

const hasAutoTitle = ({ marks = [] }: RichTextNode) => marks.some(isAutoTitleMark)

const withRel = (mark: Mark, mode: 'auto' | 'alias'): Mark => ({
  ...mark,
  attrs: { ...mark.attrs, rel: noteLinkRel(mode) },
})

const textOf = (parts: readonly RichTextNode[]) => parts.map(({ text }) => text ?? '').join('')

/** Calls `visit` for each note link. A link consists of several nodes if only a part of it is bold. */
function visitNoteLinks({ content = [] }: RichTextNode, visit: (parts: RichTextNode[], href: string) => void): void {
  for (let childIndex = 0; childIndex < content.length; childIndex += 1) {
    const child = content[childIndex] as RichTextNode
    const href = hrefOf(child)
    if (href === undefined) {
      visitNoteLinks(child, visit)
      continue
    }
    const parts = [child]
    const belongsToLink = (next: RichTextNode) => hrefOf(next) === href && hasAutoTitle(next) === hasAutoTitle(child)
    for (let next = content[childIndex + 1]; next && belongsToLink(next); next = content[childIndex + 1]) {
      parts.push(next)
      childIndex += 1
    }
    visit(parts, href)
  }
}
