import { withoutPictureData } from '@/lib/pictureData'
import { sliceText } from '@/lib/sliceText'
import { stripBlockMarkers } from './blockMarkers'
import { findCodeRanges } from './codeRanges'
import { htmlTags } from './htmlTags'
import { inlineFormulas } from './inlineFormula'
import { findNoteLinkMarkup, noteLinkLabel } from './noteLink'
import { formatSuperscriptTag } from './superscripts'

/*
 * These patterns take linear time, since each stops at the next delimiter of its kind. Long parts match a single
 * character class: alternatives such as `(?:a|b)*` would overflow the stack in embedded images.
 */

export const linkTextPattern = String.raw`\[([^[\]]*(?:\[[^[\]]*\][^[\]]*)*)\]`
export const destinationPattern = String.raw`\([^()\n]*(?:\([^()\n]*\)[^()\n]*)*\)`
/** Tags that separate words. */
const wordSeparatingTags = '(?:</?(?:p|div|h[1-6]|ul|ol|li|table|thead|tbody|tr|t[dh]|blockquote|pre|br|hr)\\b[^<>]*>)+'

/** In longer texts, the rest stays unchanged: markup isn't removed there, but all words remain. */
const maxMarkupLength = 500_000

/** Marks the start or end of a block or table cell, where emphasis ends. */
const blockBoundary = '\x01'
const letter = '[\\p{L}\\p{N}_]'
/** A URL without the punctuation that belongs to the sentence. */
const urlPattern = /(?:https?:\/\/|www\.)[^\s<>]*[^\s<>*_~=?!.,:'")\]]/gi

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
const linkReplacements: readonly Replacement[] = [
  [/^[ \t]*@\[video\]\(\s*\S+?(?:\s+"([^"\n]*)")?\s*\)/gm, '$1'],
  [new RegExp(`!${linkTextPattern}${destinationPattern}`, 'g'), '$1'],
  [new RegExp(`${linkTextPattern}${destinationPattern}`, 'g'), '$1'],
  [/<([a-z][a-z0-9+.-]*:[^\s<>]*|[^\s<>@]+@[^\s<>]+)>/gi, '$1'],
]

const superscripts: Replacement = [
  /<(su[bp])>([^<>]{1,20})<\/\1>/gi,
  (_, tagName = '', text = '') => formatSuperscriptTag(text, tagName.toLowerCase()),
]

/** Applied when placeholders have replaced the URLs, which may contain `_` and `*`. */
const markupReplacements: readonly Replacement[] = [
  superscripts,
  superscripts, // again, for exponents of exponents
  [new RegExp(`^${wordSeparatingTags}`, 'gim'), ''],
  [new RegExp(wordSeparatingTags, 'gi'), ' '],
  [/<iframe\s[^<>]*>\s*<\/iframe>/gi, ''],
  [/<\/?([a-z][a-z0-9]*)(?=[\s/>])[^<>]*>/gi, (tag, name) => (htmlTags.has(name?.toLowerCase() ?? '') ? '' : tag)],
  [/^[ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/gm, ''],
  [/^[ \t]*(?:\|[ \t]*)?:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)+\|?[ \t]*$/gm, ''],
  [/^[ \t]{0,3}#{1,6}[ \t]+([^\n]*)/gm, `${blockBoundary}$1${blockBoundary}`],
  [/^(?:[ \t]{0,3}>[ \t]?)+/gm, ''],
  [/^[ \t]*[-*+][ \t]+(?:\[[ xX]\][ \t]+)?/gm, blockBoundary],
  [new RegExp(`^[${blockBoundary} \\t]*\\d+\\.[ \\t]+`, 'gm'), blockBoundary],
  [/^[ \t]*\|[^\n]*\|[ \t]*$/gm, (row) => row.replaceAll('|', `|${blockBoundary}`)],
  [new RegExp(emphasisPattern('\\*\\*', '*'), 'g'), '$1'],
  [new RegExp(emphasisPattern('\\*', '*'), 'g'), '$1'],
  [new RegExp(`(?<!${letter})${emphasisPattern('__', '_')}(?!${letter})`, 'gu'), '$1'],
  [new RegExp(`(?<!${letter})${emphasisPattern('_', '_')}(?!${letter})`, 'gu'), '$1'],
  [new RegExp(emphasisPattern('~~', '~'), 'g'), '$1'],
  [new RegExp(emphasisPattern('==', '='), 'g'), '$1'],
  [/^\[\^[A-Za-z0-9_-]+\]:[ \t]?/gm, ''],
  [/\[\^[A-Za-z0-9_-]+\]/g, ''],
  [/(?<![ \t])[ \t]*\^blk_[A-Za-z0-9_-]{6,}[ \t]*$/gm, ''], // also ids that aren't UUIDs
]

/** For previews, word counts and search. Skips code blocks. `linkLabel` replaces note links without text. */
export function markdownToPlainText(markdown: string, linkLabel = noteLinkLabel): string {
  if (markdown.length <= maxMarkupLength) return withoutMarkup(markdown, linkLabel)
  const text = withoutPictureData(markdown)
  if (text.length <= maxMarkupLength) return withoutMarkup(text, linkLabel)
  const beginning = sliceText(text, 0, text.lastIndexOf('\n', maxMarkupLength) + 1 || maxMarkupLength)
  return `${withoutMarkup(beginning, linkLabel)}\n${text.slice(beginning.length)}`.trim()
}

function withoutMarkup(markdown: string, linkLabel: string): string {
  // Text that contains no more markup is replaced with numbered placeholders until all patterns are applied. Equal
  // texts share one, since a long text may contain many.
  const finishedTexts: string[] = []
  const placeholders = new Map<string, string>()
  const restore = (text: string) => text.replace(/\0(\d+)\0/g, (_, index: string) => finishedTexts[Number(index)] ?? '')
  function protect(written: string): string {
    const text = restore(written)
    const placeholder = placeholders.get(text) ?? `\0${finishedTexts.push(text) - 1}\0`
    placeholders.set(text, placeholder)
    return placeholder
  }
  let text = stripBlockMarkers(markdown.replaceAll('\r\n', '\n').replaceAll('\0', '').replaceAll(blockBoundary, ''))
  text = replaceRanges(text, findNoteLinkMarkup(text), (link) => protect(link.alias || linkLabel))
  text = replaceRanges(text, findCodeRanges(text), (code, source) => {
    return code.kind === 'block' ? '' : protect(source.replace(/^(`+)([\s\S]*)\1$/, '$2'))
  })
  if (text.includes('$')) text = text.replace(/(?<!\\)\$\$[^$]+\$\$/g, protect).replace(inlineFormulas, protect)
  text = text.replace(/\\([!-/:-@[-`{-~])/g, (_, character: string) => protect(character))
  text = withoutComments(text)
  for (const [pattern, replacement] of linkReplacements) text = text.replace(pattern, replacement as string)
  text = text.replace(urlPattern, protect)
  for (const [pattern, replacement] of markupReplacements) text = text.replace(pattern, replacement as string)
  text = text
    .replaceAll(blockBoundary, '')
    .replace(/&(?:#(\d{1,6})|([a-z]{2,6}));/g, (written, code?: string, name = '') => {
      return code ? String.fromCodePoint(Number(code)) : (entities[name] ?? written)
    })
  return restore(text)
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Pattern for emphasized text within one paragraph, without blanks at its ends. */
function emphasisPattern(delimiter: string, delimiterCharacter: string): string {
  const text = `[^${delimiterCharacter}${blockBoundary}\\n]*`
  return `${delimiter}(?=[^\\s${delimiterCharacter}])(${text}(?:\\n(?![ \\t]*\\n)${text})*[^\\s${delimiterCharacter}${blockBoundary}])${delimiter}`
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
