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

/*
 * A link that follows its target's title has no words of its own in Markdown. A model has to read them, or its sentence lacks
 * a word, and gives them back: then the link follows its title as before.
 */

type TitleOf = (target: NoteLinkTarget & { href: string }) => string | undefined

/** Markdown in which each link says its title, as far as that is known. */
export const addLinkTitles = (markdown: string, titleOf: TitleOf) =>
  withAliases(markdown, (link) => (link.alias ? undefined : titleOf(link)))

/** The way back. A link for which somebody has found other words keeps them. */
export const removeLinkTitles = (markdown: string, titleOf: TitleOf) =>
  withAliases(markdown, (link) => (link.alias && link.alias === titleOf(link) ? '' : undefined))

/** Plain text may hold links, too, as footnotes write them. This leaves only what they say. */
export function replaceLinksWithText(text: string, titleOf: TitleOf): string {
  let words = ''
  let position = 0
  for (const link of findNoteLinkMarkup(text)) {
    words += text.slice(position, link.from) + (link.alias || titleOf(link) || noteLinkLabel)
    position = link.to
  }
  return words + text.slice(position)
}

function withAliases(
  markdown: string,
  aliasFor: (link: NoteLinkTarget & { href: string; alias: string }) => string | undefined,
): string {
  let text = ''
  let position = 0
  // One line may hold them all.
  let line = { end: -1, hasBars: false }
  for (const link of findNoteLinkMarkup(markdown)) {
    const alias = link.isEmbed ? undefined : aliasFor(link)
    if (alias === undefined) continue
    const { from, to, noteId, blockId } = link
    if (from > line.end) line = lineAround(markdown, from, to)
    const written = formatNoteLink(noteId, blockId, alias)
    // In a table a bar would end the cell.
    text += markdown.slice(position, from) + (line.hasBars ? written.replaceAll('|', '\\|') : written)
    position = to
  }
  return text + markdown.slice(position)
}

function lineAround(markdown: string, from: number, to: number): { end: number; hasBars: boolean } {
  const next = markdown.indexOf('\n', to)
  const end = next === -1 ? markdown.length : next
  const line = markdown.slice(markdown.lastIndexOf('\n', from) + 1, end)
  return { end, hasBars: line.replace(/\[\[note:[^\]]*\]\]/gi, '').includes('|') }
}

/** Rich text whose links say in Markdown what they say here. */
export function freezeLinkTitles<T extends RichTextNode>(node: T): T {
  const { marks, content } = node
  return {
    ...node,
    ...(marks && { marks: marks.map((mark) => (isFollowing(mark) ? withRel(mark, 'alias') : mark)) }),
    ...(content && { content: content.map(freezeLinkTitles) }),
  }
}

/** The way back: what says the same as a link that followed its title in `before` follows it again. */
export function restoreAutoTitles<T extends RichTextNode>(node: T, before: RichTextNode): T {
  const known = new Set<string>()
  eachLink(before, (parts, href) => {
    if (parts.some(follows)) known.add(`${href} ${wordsOf(parts)}`)
  })
  if (known.size === 0) return node
  const copy = structuredClone(node)
  eachLink(copy, (parts, href) => {
    const mode = known.has(`${href} ${wordsOf(parts)}`) ? 'auto' : 'alias'
    for (const part of parts)
      part.marks = part.marks?.map((mark) => (mark.type === 'link' ? withRel(mark, mode) : mark))
  })
  return copy
}

export interface AutoTitleLink {
  href: string
  /** As it was written: its title at that time. */
  words: string
  setWords(words: string): void
}

/** The links of a rich text that follow their titles, ready to be given those of now. */
export function listAutoTitleLinks(document: RichTextNode): AutoTitleLink[] {
  const links: AutoTitleLink[] = []
  eachLink(document, (parts, href) => {
    if (!parts.some(follows)) return
    const setWords = (words: string) => {
      for (const [index, part] of parts.entries()) part.text = index === 0 ? words : ''
    }
    links.push({ href, words: wordsOf(parts), setWords })
  })
  return links
}

/** `words`: the title as it was written there, '' where there is none. */
export type TitleOfNote = (noteId: string, words?: string) => string

/** Changes a rich text so that these links say `titleOf`, or keep their words where that says nothing. */
export function updateAutoTitles<T extends RichTextNode>(document: T, titleOf: TitleOfNote): T {
  for (const { href, words, setWords } of listAutoTitleLinks(document)) {
    const link = parseNoteLink(href)
    // That of a block also says how the block begins.
    const [title = ''] = link?.blockId ? words.split(' > ', 1) : [words]
    const now = link && titleOf(link.noteId, title === noteLinkLabel ? '' : title)
    if (now && now !== title) setWords(now + words.slice(title.length))
  }
  return document
}

type Mark = NonNullable<RichTextNode['marks']>[number]

const hrefOf = ({ marks }: RichTextNode) => {
  const href = marks?.find(({ type }) => type === 'link')?.attrs?.href
  return typeof href === 'string' && /^note:/i.test(href) ? href : undefined
}

const isFollowing = ({ type, attrs }: Mark) =>
  type === 'link' && /^note:/i.test(String(attrs?.href)) && isAutoTitleRel(attrs?.rel)

const follows = ({ marks = [] }: RichTextNode) => marks.some(isFollowing)

const withRel = (mark: Mark, mode: 'auto' | 'alias'): Mark => ({
  ...mark,
  attrs: { ...mark.attrs, rel: noteLinkRel(mode) },
})

const wordsOf = (parts: readonly RichTextNode[]) => parts.map(({ text }) => text ?? '').join('')

/** Half of a link may be bold. */
function eachLink({ content = [] }: RichTextNode, take: (parts: RichTextNode[], href: string) => void): void {
  for (let at = 0; at < content.length; at += 1) {
    const child = content[at] as RichTextNode
    const href = hrefOf(child)
    if (href === undefined) {
      eachLink(child, take)
      continue
    }
    const parts = [child]
    const isRest = (next: RichTextNode) => hrefOf(next) === href && follows(next) === follows(child)
    for (let next = content[at + 1]; next && isRest(next); next = content[at + 1]) {
      parts.push(next)
      at += 1
    }
    take(parts, href)
  }
}
