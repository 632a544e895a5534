import { withoutPictureData } from '@/lib/pictureData'
import { sliceText } from '@/lib/sliceText'
import { stripBlockMarkers } from './blockMarkers'
import { findCodeRanges } from './codeRanges'
import { inlineFormulas } from './inlineFormula'
import { findNoteLinkMarkup, noteLinkLabel } from './noteLink'
import { noteTags } from './noteTags'
import { formatSuperscriptTag } from './superscripts'

/*
 * Each of these patterns gives up at the next mark of its own kind, so that none runs over the whole text from each. Long
 * stretches go by a single class: a choice for each character would run out of stack within a picture's data.
 */

export const label = String.raw`\[([^[\]]*(?:\[[^[\]]*\][^[\]]*)*)\]`
export const target = String.raw`\([^()\n]*(?:\([^()\n]*\)[^()\n]*)*\)`
/** Tags that end a word: cells, lines and blocks. */
const between = '(?:</?(?:p|div|h[1-6]|ul|ol|li|table|thead|tbody|tr|t[dh]|blockquote|pre|br|hr)\\b[^<>]*>)+'

/** As long as a novel. What follows is taken as it is written: it has all its words, too, and nobody waits for more. */
const maxMarkup = 500_000

/** Stands where a block or a cell begins or ends: no mark reaches over it. */
const edge = '\x01'
const letter = '[\\p{L}\\p{N}_]'
/** Punctuation that ends an address belongs to the sentence. */
const address = /(?:https?:\/\/|www\.)[^\s<>]*[^\s<>*_~=?!.,:'")\]]/gi

const characters: Record<string, string> = {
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

/** In this order, over the whole text. */
const links: readonly Replacement[] = [
  [/^[ \t]*@\[video\]\(\s*\S+?(?:\s+"([^"\n]*)")?\s*\)/gm, '$1'],
  [new RegExp(`!${label}${target}`, 'g'), '$1'],
  [new RegExp(`${label}${target}`, 'g'), '$1'],
  [/<([a-z][a-z0-9+.-]*:[^\s<>]*|[^\s<>@]+@[^\s<>]+)>/gi, '$1'],
]

const raised: Replacement = [
  /<(su[bp])>([^<>]{1,20})<\/\1>/gi,
  (_, side = '', text = '') => formatSuperscriptTag(text, side.toLowerCase()),
]

/** Afterwards, once the addresses that people see wait, too. */
const marks: readonly Replacement[] = [
  raised,
  raised,
  [new RegExp(`^${between}`, 'gim'), ''],
  [new RegExp(between, 'gi'), ' '],
  [/<\/?([a-z][a-z0-9]*)(?=[\s/>])[^<>]*>/gi, (tag, name) => (noteTags.has(name?.toLowerCase() ?? '') ? '' : tag)],
  [/^[ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/gm, ''],
  [/^[ \t]*(?:\|[ \t]*)?:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)+\|?[ \t]*$/gm, ''],
  [/^[ \t]{0,3}#{1,6}[ \t]+([^\n]*)/gm, `${edge}$1${edge}`],
  [/^(?:[ \t]{0,3}>[ \t]?)+/gm, ''],
  [/^[ \t]*[-*+][ \t]+(?:\[[ xX]\][ \t]+)?/gm, edge],
  [new RegExp(`^[${edge} \\t]*\\d+\\.[ \\t]+`, 'gm'), edge],
  [/^[ \t]*\|[^\n]*\|[ \t]*$/gm, (row) => row.replaceAll('|', `|${edge}`)],
  [new RegExp(marked('\\*\\*', '*'), 'g'), '$1'],
  [new RegExp(marked('\\*', '*'), 'g'), '$1'],
  [new RegExp(`(?<!${letter})${marked('__', '_')}(?!${letter})`, 'gu'), '$1'],
  [new RegExp(`(?<!${letter})${marked('_', '_')}(?!${letter})`, 'gu'), '$1'],
  [new RegExp(marked('~~', '~'), 'g'), '$1'],
  [new RegExp(marked('==', '='), 'g'), '$1'],
  [/^\[\^[A-Za-z0-9_-]+\]:[ \t]?/gm, ''],
  [/\[\^[A-Za-z0-9_-]+\]/g, ''],
  [/(?<![ \t])[ \t]*\^blk_[A-Za-z0-9_-]{6,}[ \t]*$/gm, ''],
]

/**
 * The bare text of a Markdown body: for previews, counts and search. Fenced code is left out.
 * `linkLabel` stands for note links without a text of their own.
 */
export function markdownToPlainText(markdown: string, linkLabel = noteLinkLabel): string {
  if (markdown.length <= maxMarkup) return withoutMarkup(markdown, linkLabel)
  const text = withoutPictureData(markdown)
  if (text.length <= maxMarkup) return withoutMarkup(text, linkLabel)
  const beginning = sliceText(text, 0, text.lastIndexOf('\n', maxMarkup) + 1 || maxMarkup)
  return `${withoutMarkup(beginning, linkLabel)}\n${text.slice(beginning.length)}`.trim()
}

function withoutMarkup(markdown: string, linkLabel: string): string {
  // Text that is no markup any more waits behind NUL characters until all patterns have run: equal ones in one place, since
  // a long text may be full of them.
  const kept: string[] = []
  const places = new Map<string, string>()
  const restored = (text: string) => text.replace(/\0(\d+)\0/g, (_, index: string) => kept[Number(index)] ?? '')
  function keep(written: string): string {
    const text = restored(written)
    const known = places.get(text) ?? `\0${kept.push(text) - 1}\0`
    places.set(text, known)
    return known
  }
  let text = stripBlockMarkers(markdown.replaceAll('\r\n', '\n').replaceAll('\0', '').replaceAll(edge, ''))
  text = replaceRanges(text, findNoteLinkMarkup(text), (link) => keep(link.alias || linkLabel))
  text = replaceRanges(text, findCodeRanges(text), (code, source) => {
    return code.kind === 'block' ? '' : keep(source.replace(/^(`+)([\s\S]*)\1$/, '$2'))
  })
  if (text.includes('$')) text = text.replace(/(?<!\\)\$\$[^$]+\$\$/g, keep).replace(inlineFormulas, keep)
  text = text.replace(/\\([!-/:-@[-`{-~])/g, (_, character: string) => keep(character))
  text = withoutComments(text)
  for (const [pattern, replacement] of links) text = text.replace(pattern, replacement as string)
  text = text.replace(address, keep)
  for (const [pattern, replacement] of marks) text = text.replace(pattern, replacement as string)
  text = text.replaceAll(edge, '').replace(/&(?:#(\d{1,6})|([a-z]{2,6}));/g, (written, code?: string, name = '') => {
    return code ? String.fromCodePoint(Number(code)) : (characters[name] ?? written)
  })
  return restored(text)
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Text between two marks that touch it, within one paragraph. */
function marked(mark: string, inner: string): string {
  const text = `[^${inner}${edge}\\n]*`
  return `${mark}(?=[^\\s${inner}])(${text}(?:\\n(?![ \\t]*\\n)${text})*[^\\s${inner}${edge}])${mark}`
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
