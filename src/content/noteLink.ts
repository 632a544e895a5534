import { type CodeRange, findCodeRanges, outsideCode } from './codeRanges'
import { escapeHtmlText } from './escapeHtml'

/*
 * Note links: `note:<noteId>` or `note:<noteId>#blk:<blockId>`. Markdown writes them as `[[target]]` or
 * `[[target|alias]]`, and embedded blocks as `![[target]]`. In tables, the bar is escaped: `[[target\|alias]]`.
 */

export interface NoteLinkTarget {
  noteId: string
  /** null: the link points to the whole note. */
  blockId: string | null
}

/** `auto` displays the target's current title, `alias` a fixed text. */
export type NoteLinkTitleMode = 'auto' | 'alias'

export interface NoteLinkQuery {
  /** Text after the `[[`. */
  query: string
  from: number
  to: number
}

/** Text of a link whose title isn't known yet. */
export const noteLinkLabel = '关联笔记'
const targetPattern = /^note:([0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12})(?:#blk:([a-z0-9_-]+))?$/i
/** An escaped exclamation mark is punctuation, no embed. */
const linkPattern =
  /((?<!(?<!\\)(?:\\\\)*\\)!|)\[\[(note:([0-9a-f-]{36})(?:#blk:([a-z0-9_-]+))?)(?:(\\?\|)((?:\\\]|[^\][]|\[(?!\[note:))*))?\]\]/gi
const maxBlockText = 80

export function parseNoteLink(href: string): NoteLinkTarget | null {
  const match = targetPattern.exec(href)
  return match?.[1] ? { noteId: match[1].toLowerCase(), blockId: match[2] ?? null } : null
}

export function noteLinkHref(noteId: string, blockId?: string | null): string {
  return blockId ? `note:${noteId}#blk:${blockId}` : `note:${noteId}`
}

/** Only `]` is escaped in an alias. Backslashes stay unchanged. */
export function formatNoteLink(noteId: string, blockId: string | null, alias?: string | null): string {
  const href = noteLinkHref(noteId, blockId)
  return alias ? `[[${href}|${alias.replaceAll(']', '\\]')}]]` : `[[${href}]]`
}

export const titleModeFor = (alias: string): NoteLinkTitleMode => (alias.trim() ? 'alias' : 'auto')

/** Text of a link with an automatic title in rich text. */
export function noteLinkTitle(
  note: { title: string },
  block?: { blockType: string; plainText?: string | null } | null,
): string {
  return block ? `${note.title} > ${block.plainText?.slice(0, maxBlockText) || block.blockType}` : note.title
}

/** Rich text stores the title mode only in `rel`. HTML also has `data-sorna-title-mode`, which shared pages read. */
export const noteLinkRel = (mode: NoteLinkTitleMode) => `noopener noreferrer nofollow sorna-title-${mode}`

/** Links without this mode keep their text. */
export const isAutoTitleRel = (rel: unknown) => /(?:^|\s)sorna-title-auto(?:\s|$)/.test(String(rel ?? ''))

/** Whether a stored text may contain links with an automatic title. */
export const hasAutoTitleLinks = (content: string) => content.includes('sorna-title-auto')

/** Parses the input of the link picker: `title` or `title|alias`. */
export function splitNoteLinkQuery(query: string): { searchText: string; alias: string } {
  const bar = query.indexOf('|')
  if (bar === -1) return { searchText: query.trim(), alias: '' }
  return { searchText: query.slice(0, bar).trim(), alias: query.slice(bar + 1).trim() }
}

/** Returns the unclosed `[[` before the cursor in this line. */
export function findNoteLinkQuery(textBeforeCaret: string, caret: number, lineStart: number): NoteLinkQuery | null {
  const start = textBeforeCaret.lastIndexOf('[[')
  if (start === -1) return null
  const query = textBeforeCaret.slice(start + 2)
  return query.includes(']]') ? null : { query, from: lineStart + start, to: caret }
}

interface NoteLinkMarkup extends NoteLinkTarget {
  from: number
  to: number
  href: string
  /** '' if there is none. */
  alias: string
  isEmbed: boolean
}

/** Finds note links and block embeds outside of code. `code`: the result of `findCodeOutsideLinks`, if known. */
export function findNoteLinkMarkup(markdown: string, code?: readonly CodeRange[]): NoteLinkMarkup[] {
  if (!/\[\[note:/i.test(markdown)) return []
  const starts = Array.from(markdown.matchAll(linkPattern), (match) => ({
    from: match.index,
    to: match.index + 2,
    match,
  }))
  return outsideCode(starts, code ?? findCodeOutsideLinks(markdown)).map(({ from, match }) => ({
    from,
    to: from + match[0].length,
    ...readMarkup(match),
  }))
}

/** Returns the code ranges of a text. Backticks inside link texts don't start code. */
export function findCodeOutsideLinks(markdown: string): CodeRange[] {
  const hasBoth = markdown.includes('`') && /\[\[note:/i.test(markdown)
  return findCodeRanges(hasBoth ? markdown.replace(linkPattern, (link) => link.replaceAll('`', ' ')) : markdown)
}

function readMarkup([, exclamationMark, href = '', noteId = '', blockId, bar, alias = '']: RegExpExecArray) {
  const text = bar === '\\|' ? alias.replaceAll('\\|', '|') : alias
  return {
    href,
    noteId: noteId.toLowerCase(),
    blockId: blockId ?? null,
    alias: text.replaceAll('\\]', ']'),
    isEmbed: exclamationMark === '!',
  }
}

export function noteLinkHtml({ href, alias, isEmbed }: Pick<NoteLinkMarkup, 'href' | 'alias' | 'isEmbed'>): string {
  const target = escapeHtmlText(href)
  if (isEmbed) return `<div data-sorna-block-embed="${target}"></div>`
  const mode = titleModeFor(alias)
  const label = escapeHtmlText(alias || noteLinkLabel)
  return `<a href="${target}" data-sorna-title-mode="${mode}" rel="${noteLinkRel(mode)}">${label}</a>`
}
