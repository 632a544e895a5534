import { withoutPictureData } from '@/lib/pictureData'
import { sliceText } from '@/lib/sliceText'
import { stripBlockMarkers } from './blockMarkers'
import { findCodeRanges } from './codeRanges'
import { inlineFormulas } from './inlineFormula'
import { findNoteLinkMarkup, noteLinkLabel } from './noteLink'
import { noteTags } from './noteTags'
import { formatSuperscriptTag } from './superscripts'

/*
 * Each pattern stops at the next character of its own kind, so that the time stays linear. Long parts match a single
 * character class, since alternatives would overflow the stack in embedded images.
 */

export const label = String.raw`\[([^[\]]*(?:\[[^[\]]*\][^[\]]*)*)\]`
export const target = String.raw`\([^()\n]*(?:\([^()\n]*\)[^()\n]*)*\)`
/** Tags that separate words. */
const wordSeparatingTags = '(?:</?(?:p|div|h[1-6]|ul|ol|li|table|thead|tbody|tr|t[dh]|blockquote|pre|br|hr)\\b[^<>]*>)+'

/** In longer texts, the rest stays unchanged: markup isn't removed there, but all words remain. */
const maxMarkup = 500_000

/** Marks the start or end of a block or table cell, where emphasis ends. */
const boundary = '\x01'
const letter = '[\\p{L}\\p{N}_]'
/** A URL without the punctuation that belongs to the sentence. */
const address = /(?:https?:\/\/|www\.)[^\s<>]*[^\s<>*_~=?!.,:'")\]]/gi

const entities: Record<string, string> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
  copy: '©',
  reg: '®',
  trade: '™',
  hellip: '…',
  ndash: '–',
  mdash: '—',
  times: '×',
}

type Replacement = readonly [RegExp, string | ((...match: string[]) => string)]

/** Applied first, in this order. */
const links: readonly Replacement[] = [
  [/^[ \t]*@\[video\]\(\s*\S+?(?:\s+"([^"\n]*)")?\s*\)/gm, '$1'],
  [new RegExp(`!${label}${target}`, 'g'), '$1'],
  [new RegExp(`${label}${target}`, 'g'), '$1'],
  [/<([a-z][a-z0-9+.-]*:[^\s<>]*|[^\s<>@]+@[^\s<>]+)>/gi, '$1'],
]

const superscripts: Replacement = [
  /<(su[bp])>([^<>]{1,20})<\/\1>/gi,
  (_, side = '', text = '') => formatSuperscriptTag(text, side.toLowerCase()),
]

/** Applied once URLs are protected. */
const markup: readonly Replacement[] = [
  superscripts,
  superscripts,
  [new RegExp(`^${wordSeparatingTags}`, 'gim'), ''],
  [new RegExp(wordSeparatingTags, 'gi'), ' '],
  [/<\/?([a-z][a-z0-9]*)(?=[\s/>])[^<>]*>/gi, (tag, name) => (noteTags.has(name?.toLowerCase() ?? '') ? '' : tag)],
  [/^[ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/gm, ''],
  [/^[ \t]*(?:\|[ \t]*)?:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)+\|?[ \t]*$/gm, ''],
  [/^[ \t]{0,3}#{1,6}[ \t]+([^\n]*)/gm, `${boundary}$1${boundary}`],
  [/^(?:[ \t]{0,3}>[ \t]?)+/gm, ''],
  [/^[ \t]*[-*+][ \t]+(?:\[[ xX]\][ \t]+)?/gm, boundary],
  [new RegExp(`^[${boundary} \\t]*\\d+\\.[ \\t]+`, 'gm'), boundary],
  [/^[ \t]*\|[^\n]*\|[ \t]*$/gm, (row) => row.replaceAll('|', `|${boundary}`)],
  [new RegExp(emphasisPattern('\\*\\*', '*'), 'g'), '$1'],
  [new RegExp(emphasisPattern('\\*', '*'), 'g'), '$1'],
  [new RegExp(`(?<!${letter})${emphasisPattern('__', '_')}(?!${letter})`, 'gu'), '$1'],
  [new RegExp(`(?<!${letter})${emphasisPattern('_', '_')}(?!${letter})`, 'gu'), '$1'],
  [new RegExp(emphasisPattern('~~', '~'), 'g'), '$1'],
  [new RegExp(emphasisPattern('==', '='), 'g'), '$1'],
  [/^\[\^[A-Za-z0-9_-]+\]:[ \t]?/gm, ''],
  [/\[\^[A-Za-z0-9_-]+\]/g, ''],
  [/(?<![ \t])[ \t]*\^blk_[A-Za-z0-9_-]{6,}[ \t]*$/gm, ''],
]

/**
 * Plain text of a Markdown text, for previews, word counts and search. Skips code blocks. `linkLabel` replaces note
 * links without text.
 */
export function markdownToPlainText(markdown: string, linkLabel = noteLinkLabel): string {
  if (markdown.length <= maxMarkup) return withoutMarkup(markdown, linkLabel)
  const text = withoutPictureData(markdown)
  if (text.length <= maxMarkup) return withoutMarkup(text, linkLabel)
  const beginning = sliceText(text, 0, text.lastIndexOf('\n', maxMarkup) + 1 || maxMarkup)
  return `${withoutMarkup(beginning, linkLabel)}\n${text.slice(beginning.length)}`.trim()
}

function withoutMarkup(markdown: string, linkLabel: string): string {
  // Text that contains no more markup is replaced with numbered placeholders until all patterns are applied. Equal texts
  // share one, since a long text may contain many.
  const kept: string[] = []
  const placeholders = new Map<string, string>()
  const restored = (text: string) => text.replace(/\0(\d+)\0/g, (_, index: string) => kept[Number(index)] ?? '')
  function keep(written: string): string {
    const text = restored(written)
    const placeholder = placeholders.get(text) ?? `\0${kept.push(text) - 1}\0`
    placeholders.set(text, placeholder)
    return placeholder
  }
  let text = stripBlockMarkers(markdown.replaceAll('\r\n', '\n').replaceAll('\0', '').replaceAll(boundary, ''))
  text = replaceRanges(text, findNoteLinkMarkup(text), (link) => keep(link.alias || linkLabel))
  text = replaceRanges(text, findCodeRanges(text), (code, source) => {
    return code.kind === 'block' ? '' : keep(source.replace(/^(`+)([\s\S]*)\1$/, '$2'))
  })
  if (text.includes('$')) text = text.replace(/(?<!\\)\$\$[^$]+\$\$/g, keep).replace(inlineFormulas, keep)
  text = text.replace(/\\([!-/:-@[-`{-~])/g, (_, character: string) => keep(character))
  text = withoutComments(text)
  for (const [pattern, replacement] of links) text = text.replace(pattern, replacement as string)
  text = text.replace(address, keep)
  for (const [pattern, replacement] of markup) text = text.replace(pattern, replacement as string)
  text = text
    .replaceAll(boundary, '')
    .replace(/&(?:#(\d{1,6})|([a-z]{2,6}));/g, (written, code?: string, name = '') => {
      return code ? String.fromCodePoint(Number(code)) : (entities[name] ?? written)
    })
  return restored(text)
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Pattern for emphasized text within one paragraph, without blanks at its ends. */
function emphasisPattern(delimiter: string, inner: string): string {
  const text = `[^${inner}${boundary}\\n]*`
  return `${delimiter}(?=[^\\s${inner}])(${text}(?:\\n(?![ \\t]*\\n)${text})*[^\\s${inner}${boundary}])${delimiter}`
}

function withoutComments(text: string): string {
  let result = ''
  let position = 0
  for (let start = text.indexOf('<!--'); start !== -1; start = text.indexOf('<!--', position)) {
    const end = text.indexOf('-->', start)
    if (end === -1) break
    result += text.slice(position, start)
    position = end + 3
  }
  return result + text.slice(position)
}

function replaceRanges<T extends { from: number; to: number }>(
  text: string,
  ranges: readonly T[],
  replace: (range: T, source: string) => string,
): string {
  let result = ''
  let position = 0
  for (const range of ranges) {
    result += text.slice(position, range.from) + replace(range, text.slice(range.from, range.to))
    position = range.to
  }
  return result + text.slice(position)
}
