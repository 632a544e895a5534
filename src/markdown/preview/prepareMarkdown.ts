import { findBlockMarkers } from '@/content/blockMarkers'
import { frontMatterAsCode } from '@/content/frontMatter'
import { inlineFormulas } from '@/content/inlineFormula'
import { looseJoiner } from '@/content/invisibles'
import { findCodeBesideLinks, findNoteLinkMarkup } from '@/content/noteLink'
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
  short: Markup[]
  long: Markup[]
}

/** Videos are passed through the parser as images whose alternative text starts with this. */
export const videoAlt = 'sorna-video:'
/** A placeholder is `open`, one or two digits, any number of `fill`, and `close`. No note contains these characters. */
const open = '\uFDD0'
const close = '\uFDD1'
const fill = '\uFDD2'
const digitBase = 0xe000
const maxDigits = 6000
export const markupPlaceholderPattern = new RegExp(`${open}([\\uE000-\\uF7FF]{1,2})${fill}*${close}`, 'g')
export const fillers = new RegExp(fill, 'g')
const displayMath = /\$\$([\s\S]+?)\$\$/g

export function markupOf(
  { short, long }: Pick<PreparedMarkdown, 'short' | 'long'>,
  digits: string,
): Markup | undefined {
  const value = (index: number) => digits.charCodeAt(index) - digitBase
  return digits.length === 1 ? short[value(0)] : long[value(0) * maxDigits + value(1)]
}

export function prepareMarkdown(written: string): PreparedMarkdown {
  const source = frontMatterAsCode(written)
  const prepared: PreparedMarkdown = { text: source, short: [], long: [] }
  const numbers = new Map<string, number>()
  const found = findMarkup(source)
  let text = ''
  let position = 0
  for (const { from, to, markup } of found) {
    if (!markup) {
      text += source.slice(position, from) + source.slice(from, to).replace(/[^\r\n]/g, ' ')
      position = to
      continue
    }
    const isShort = to - from === 3
    const list = isShort ? prepared.short : prepared.long
    const known = numbers.get(markup.source)
    const number = known ?? list.push(markup) - 1
    if (known === undefined) numbers.set(markup.source, number)
    const digits = isShort ? [number] : [Math.floor(number / maxDigits), number % maxDigits]
    if ((digits[0] as number) >= maxDigits) continue
    const name = String.fromCharCode(...digits.map((digit) => digitBase + digit))
    text += source.slice(position, from) + open + name + fill.repeat(to - from - name.length - 2) + close
    position = to
  }
  text += source.slice(position)
  return { ...prepared, text: cleanBlanks(text) }
}

interface Found {
  from: number
  to: number
  /** `null` for block markers, which are invisible. */
  markup: Markup | null
}

function findMarkup(source: string): Found[] {
  const found: Found[] = []
  const taken = findCodeBesideLinks(source).map(({ from, to }) => ({ from, to }))
  function add(from: number, to: number, markup: Markup | null): void {
    if (to - from < 3) return
    const index = lowerBound(taken, from)
    const [before, after] = [taken[index - 1], taken[index]]
    if ((before && before.to > from) || (after && after.from < to)) return
    taken.splice(index, 0, { from, to })
    found.push({ from, to, markup })
  }
  for (const { index, 0: marks } of [
    ...source.matchAll(excessiveNestingPattern),
    ...source.matchAll(excessiveIndentPattern),
  ]) {
    const from = index + marks.length
    const end = source.indexOf('\n', from)
    const to = end === -1 ? source.length : end
    add(from, to, { type: 'text', source: source.slice(from, to) })
  }
  for (const { from, to } of findBlockMarkers(source)) add(from, to, null)
  for (const { from, to, href, alias, isEmbed } of findNoteLinkMarkup(source)) {
    const written = source.slice(from, to)
    add(from, to, isEmbed ? { type: 'embed', href, source: written } : { type: 'link', href, alias, source: written })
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
        const isQuoted =
          display && /^[ \t]*>/.test(source.slice(source.lastIndexOf('\n', match.index) + 1, match.index + 1))
        const latex = (isQuoted ? match[1]?.replace(/^[ \t]*>[ \t]?/gm, '') : match[1])?.trim() ?? ''
        add(match.index, match.index + match[0].length, { type: 'math', latex, display, source: match[0] })
      }
    }
  }
  return found.sort((a, b) => a.from - b.from)
}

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
function cleanBlanks(text: string): string {
  if (!/[\u00A0\u3000\uFEFF]|\u200B|\u200C|\u200D/.test(text)) return text
  return text
    .replace(/[\u00A0\u3000]/g, ' ')
    .replace(looseJoiner, fill)
    .replace(/\u200B|\u200C|\uFEFF/g, fill)
    .replace(new RegExp(`^${fill}+|(?<!${fill})${fill}+$`, 'gm'), (run) => ' '.repeat(run.length))
}
