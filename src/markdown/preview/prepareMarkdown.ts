/*
 * Hides syntax that a Markdown parser would misread, and keeps what is needed to bring it back
 * after parsing. findMarkup collects ranges in order of priority, and prepareMarkdown walks
 * through them from start to end, writing placeholders whose digits are an index into one of two
 * lists. getMarkup turns these digits back into the list entry. The text and both lists belong
 * together: digits from one prepared text mean nothing with the lists of another.
 */
import { findBlockMarkers } from '@/content/blockMarkers'
import { frontMatterAsCode } from '@/content/frontMatter'
import { inlineFormulas } from '@/content/inlineFormula'
import { looseJoiner } from '@/content/invisibles'
import { findCodeOutsideLinks, findNoteLinkMarkup } from '@/content/noteLink'
import { excessiveIndentPattern, excessiveNestingPattern } from '@/content/readingLimits'
import { findVideoLines } from '@/content/videoLines'

/*
 * Replaces syntax unknown to Markdown parsers (formulas, note links, embeds, videos, block markers) by placeholders of
 * the same length. This way, all positions reported by the parser are positions in the source.
 */

export type Markup =
  | { type: 'math'; latex: string; display: boolean; source: string }
  | { type: 'link'; href: string; alias: string; source: string }
  | { type: 'embed'; href: string; source: string }
  | { type: 'video'; url: string; name: string; source: string }
  | { type: 'text'; source: string }

export interface PreparedMarkdown {
  /** The prepared text, which has the same length as the source. */
  text: string
  /** Markup by the number in its placeholder. Formulas of one character have a separate list. */
  shortMarkup: Markup[]
  longMarkup: Markup[]
}

/** Videos are passed through the parser as images whose alternative text starts with this. */
export const videoAltPrefix = 'sorna-video:'
/** The start, one or two digits, any number of `filler`, and the end. No note contains these characters. */
const placeholderStart = '\uFDD0'
const placeholderEnd = '\uFDD1'
const filler = '\uFDD2'
const digitBase = 0xe000
/**
 * Digits run from 0 to 5999, so the highest character is U+F76F, which is inside the range that
 * markupPlaceholderPattern accepts.
 */
const radix = 6000
export const markupPlaceholderPattern = new RegExp(
  `${placeholderStart}([\\uE000-\\uF7FF]{1,2})${filler}*${placeholderEnd}`,
  'g',
)
export const fillerPattern = new RegExp(filler, 'g')
/**
 * Matches lazily, so that two formulas in a text don't merge into one, and also across blank
 * lines.
 */
const displayMath = /\$\$([\s\S]+?)\$\$/g

/**
 * Reads the digits as a number with base radix: U+E001 followed by U+E002 means entry 1 * 6000 + 2
 * = 6002 of the long list. The result is undefined if the list has no such entry.
 */
export function getMarkup(
  { shortMarkup, longMarkup }: Pick<PreparedMarkdown, 'shortMarkup' | 'longMarkup'>,
  digits: string,
): Markup | undefined {
  const value = (index: number) => digits.charCodeAt(index) - digitBase
  return digits.length === 1 ? shortMarkup[value(0)] : longMarkup[value(0) * radix + value(1)]
}

export function prepareMarkdown(original: string): PreparedMarkdown {
  const source = frontMatterAsCode(original)
  const prepared: PreparedMarkdown = { text: source, shortMarkup: [], longMarkup: [] }
  // Repeated markup shares one entry, so a formula that is written ten times uses up only one
  // number.
  const numberBySource = new Map<string, number>()
  const found = findMarkup(source)
  let text = ''
  let position = 0
  for (const { from, to, markup } of found) {
    if (!markup) {
      // Block markers turn into spaces, but line breaks stay, so that the parser sees the same
      // lines.
      text += source.slice(position, from) + source.slice(from, to).replace(/[^\r\n]/g, ' ')
      position = to
      continue
    }
    // Three characters only have room for the start, one digit and the end. Longer markup gets two
    // digits and fillers for the rest: $x+1$ has five characters, which become start, two digits,
    // one filler and end.
    const isShort = to - from === 3
    const list = isShort ? prepared.shortMarkup : prepared.longMarkup
    const existingNumber = numberBySource.get(markup.source)
    const number = existingNumber ?? list.push(markup) - 1
    if (existingNumber === undefined) numberBySource.set(markup.source, number)
    const digits = isShort ? [number] : [Math.floor(number / radix), number % radix]
    // The number doesn't fit into the digits. Since position isn't moved, the next slice copies
    // this markup as it was written.
    if ((digits[0] as number) >= radix) continue
    const encodedNumber = String.fromCharCode(...digits.map((digit) => digitBase + digit))
    text +=
      source.slice(position, from) +
      placeholderStart +
      encodedNumber +
      filler.repeat(to - from - encodedNumber.length - 2) +
      placeholderEnd
    position = to
  }
  text += source.slice(position)
  return { ...prepared, text: replaceInvisibles(text) }
}

interface MarkupRange {
  from: number
  to: number
  /** `null` for block markers, which are invisible. */
  markup: Markup | null
}

function findMarkup(source: string): MarkupRange[] {
  const found: MarkupRange[] = []
  const takenRanges = findCodeOutsideLinks(source).map(({ from, to }) => ({ from, to }))
  // The first range wins, so the order of the calls below sets the priority, after code.
  // takenRanges must stay sorted by start and free of overlaps, because only the two neighbours of
  // the insertion point are checked. Ranges that merely touch are accepted.
  function add(from: number, to: number, markup: Markup | null): void {
    if (to - from < 3) return
    const index = lowerBound(takenRanges, from)
    const [before, after] = [takenRanges[index - 1], takenRanges[index]]
    if ((before && before.to > from) || (after && after.from < to)) return
    takenRanges.splice(index, 0, { from, to })
    found.push({ from, to, markup })
  }
  for (const { index, 0: prefix } of [
    ...source.matchAll(excessiveNestingPattern),
    ...source.matchAll(excessiveIndentPattern),
  ]) {
    // The matched prefix stays in the text for the parser. Only the rest of the line becomes plain
    // text.
    const from = index + prefix.length
    const end = source.indexOf('\n', from)
    const to = end === -1 ? source.length : end
    add(from, to, { type: 'text', source: source.slice(from, to) })
  }
  for (const { from, to } of findBlockMarkers(source)) add(from, to, null)
  for (const { from, to, href, alias, isEmbed } of findNoteLinkMarkup(source)) {
    const raw = source.slice(from, to)
    add(from, to, isEmbed ? { type: 'embed', href, source: raw } : { type: 'link', href, alias, source: raw })
  }
  for (const { from, to, src, name } of findVideoLines(source)) {
    add(from, to, { type: 'video', url: src, name, source: source.slice(from, to) })
  }
  if (source.includes('$')) {
    for (const [pattern, display] of [
      [displayMath, true],
      [inlineFormulas, false],
    ] as const) {
      for (const match of source.matchAll(pattern)) {
        // In a quote, each line of a formula has its own marker, which isn't part of the formula.
        // The lines "> $$", "> a" and "> $$" give the formula "a".
        const isQuoted =
          display && /^[ \t]*>/.test(source.slice(source.lastIndexOf('\n', match.index) + 1, match.index + 1))
        const latex = (isQuoted ? match[1]?.replace(/^[ \t]*>[ \t]?/gm, '') : match[1])?.trim() ?? ''
        add(match.index, match.index + match[0].length, { type: 'math', latex, display, source: match[0] })
      }
    }
  }
  // Ranges were added by kind, but prepareMarkdown copies the text between them and needs them in
  // order of position.
  return found.sort((a, b) => a.from - b.from)
}

/**
 * Binary search for the first range that starts at or after the position. Returns the length of
 * the list if there is none.
 */
function lowerBound(ranges: readonly { from: number }[], position: number): number {
  let low = 0
  let high = ranges.length
  while (low < high) {
    const middle = (low + high) >> 1
    if ((ranges[middle] as { from: number }).from < position) low = middle + 1
    else high = middle
  }
  return low
}

/** Replaces invisible characters of pasted text, which would hide syntax from the parser. Joiners in emoji are kept. */
function replaceInvisibles(text: string): string {
  // Fillers at the edge of a line become spaces, so a heading after U+FEFF is still recognized as
  // a heading. Fillers inside placeholders aren't affected, because the start and end characters
  // enclose them.
  if (!/[\u00A0\u3000\uFEFF]|\u200B|\u200C|\u200D/.test(text)) return text
  return text
    .replace(/[\u00A0\u3000]/g, ' ')
    .replace(looseJoiner, filler)
    .replace(/\u200B|\u200C|\uFEFF/g, filler)
    .replace(new RegExp(`^${filler}+|(?<!${filler})${filler}+$`, 'gm'), (run) => ' '.repeat(run.length))
}
