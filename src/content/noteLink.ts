import { type CodeRange, findCodeRanges, outsideCode } from './codeRanges'
import { escapeHtmlText } from './escapeHtml'

/*
 * A note link names a note, or one block of it: `note:<noteId>` or `note:<noteId>#blk:<blockId>`.
 * Markdown writes it as `[[target]]` or `[[target|alias]]`, an embedded block as `![[target]]`. In a table every bar has a
 * backslash: `[[target\|alias]]`.
 */

export interface NoteLinkTarget {
  noteId: string
  /** null: the link names the whole note. */
  blockId: string | null
}

/** `auto` shows the target's current title, `alias` the text that the writer gave. */
export type NoteLinkTitleMode = 'auto' | 'alias'

export interface NoteLinkQuery {
  /** What was typed after the `[[`. */
  query: string
  from: number
  to: number
}

/** What a link without an alias reads until its target's title is known. */
export const noteLinkLabel = '关联笔记'
const targetPattern = /^note:([0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12})(?:#blk:([a-z0-9_-]+))?$/i
/** An exclamation mark with a backslash ends the sentence before the link. */
const markup =
  /((?<!(?<!\\)(?:\\\\)*\\)!|)\[\[(note:([0-9a-f-]{36})(?:#blk:([a-z0-9_-]+))?)(?:(\\?\|)((?:\\\]|[^\][]|\[(?!\[note:))*))?\]\]/gi
const maxBlockText = 80

export function parseNoteLink(href: string): NoteLinkTarget | null {
  const match = targetPattern.exec(href)
  return match?.[1] ? { noteId: match[1].toLowerCase(), blockId: match[2] ?? null } : null
}

export function noteLinkHref(noteId: string, blockId?: string | null): string {
  return blockId ? `note:${noteId}#blk:${blockId}` : `note:${noteId}`
}

/** Backslashes of an alias stay as they are: only `\]` is read back as something else. */
export function formatNoteLink(noteId: string, blockId: string | null, alias?: string | null): string {
  const href = noteLinkHref(noteId, blockId)
  return alias ? `[[${href}|${alias.replaceAll(']', '\\]')}]]` : `[[${href}]]`
}

export const titleModeFor = (alias: string): NoteLinkTitleMode => (alias.trim() ? 'alias' : 'auto')

/** The text of a link in rich text that follows its target's title. */
export function noteLinkTitle(
  note: { title: string },
  block?: { blockType: string; plainText?: string | null } | null,
): string {
  return block ? `${note.title} > ${block.plainText?.slice(0, maxBlockText) || block.blockType}` : note.title
}

/** The `rel` of a note link: the only place where rich text keeps the title mode. */
export const noteLinkRel = (mode: NoteLinkTitleMode) => `noopener noreferrer nofollow sorna-title-${mode}`

/** Whoever writes a link that follows its title says so. All others have words of their own, which belong to their sentence. */
export const isAutoTitleRel = (rel: unknown) => /(?:^|\s)sorna-title-auto(?:\s|$)/.test(String(rel ?? ''))

/** Whether a stored rich text may have links that do. */
export const hasAutoTitleLinks = (content: string) => content.includes('sorna-title-auto')

/** What is typed into the picker: `title` or `title|alias`. */
export function splitNoteLinkQuery(query: string): { searchText: string; alias: string } {
  const bar = query.indexOf('|')
  if (bar === -1) return { searchText: query.trim(), alias: '' }
  return { searchText: query.slice(0, bar).trim(), alias: query.slice(bar + 1).trim() }
}

/** The open `[[` before the caret, if there is one on its line. */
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
  /** Empty when the link has none. */
  alias: string
  isEmbed: boolean
}

/** Every wiki link and block embed of a Markdown text, code left out. `code`: as `findCodeBesideLinks` has found it. */
export function findNoteLinkMarkup(markdown: string, code?: readonly CodeRange[]): NoteLinkMarkup[] {
  if (!/\[\[note:/i.test(markdown)) return []
  const starts = Array.from(markdown.matchAll(markup), (match) => ({ from: match.index, to: match.index + 2, match }))
  return outsideCode(starts, code ?? findCodeBesideLinks(markdown)).map(({ from, match }) => ({
    from,
    to: from + match[0].length,
    ...readMarkup(match),
  }))
}

/** The code of a Markdown text. The words of a link may hold backticks, which begin none. */
export function findCodeBesideLinks(markdown: string): CodeRange[] {
  const hasBoth = markdown.includes('`') && /\[\[note:/i.test(markdown)
  return findCodeRanges(hasBoth ? markdown.replace(markup, (link) => link.replaceAll('`', ' ')) : markdown)
}

function readMarkup([, mark, href = '', noteId = '', blockId, bar, alias = '']: RegExpExecArray) {
  const words = bar === '\\|' ? alias.replaceAll('\\|', '|') : alias
  return {
    href,
    noteId: noteId.toLowerCase(),
    blockId: blockId ?? null,
    alias: words.replaceAll('\\]', ']'),
    isEmbed: mark === '!',
  }
}

export function noteLinkHtml({ href, alias, isEmbed }: Pick<NoteLinkMarkup, 'href' | 'alias' | 'isEmbed'>): string {
  const target = escapeHtmlText(href)
  if (isEmbed) return `<div data-sorna-block-embed="${target}"></div>`
  const mode = titleModeFor(alias)
  const label = escapeHtmlText(alias || noteLinkLabel)
  return `<a href="${target}" data-sorna-title-mode="${mode}" rel="${noteLinkRel(mode)}">${label}</a>`
}
