import type { MatchedField } from '@/api/records'
import { foldAccents } from '@/lib/foldAccents'
import { sliceText } from '@/lib/sliceText'

/**
 * The full-text index knows words by the spaces between them, and Chinese, Japanese and Korean have none.
 * Their characters are therefore indexed one by one, and a query asks for them as a phrase.
 */
const ideograph = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u
const ideographs = new RegExp(`${ideograph.source}{1,1000}`, 'gu')
/**
 * The index drops signs, but "C#" and "C++" are no "C", and a 🎉 is worth looking for. So each goes in as a word of its
 * own. Those that belong to sentences count only within a word, as in "Node.js"; quotation marks never do, and a sign between
 * blanks is most often Markdown's own, such as that of a list.
 */
const everySign =
  /[$%]|(?<=\S)[+<=>^`|~#&*@/\\_-]|[+<=>^`|~#&*@/\\_-](?=\S)|[.,:;!?()[\]{}](?=[\dA-Za-z\u00c0-\uffff])|[\u00a2-\u00a9\u00ac-\u00b1\u2030-\u2bff]|[\ud83c-\ud83e][\udc00-\udfff]/g
const wordsOfSigns = new Map<string, string>()
/** A letter that nobody writes, so that no word is taken for a sign. */
const signMark = 'ꙮ'
/** They may stand around a word that somebody looks for, and not in the text. */
const before = /^["'“”„‘’«»]+/
const after = /["'“”„‘’«».,:;!?，。；：！？]+$/
/** Whoever pastes a whole page finds the notes that hold its beginning. */
const maxQueryLength = 200
const maxTerms = 12
/** Of all terms together. Each is compared with every place where the one before it stands. */
const maxWords = 24
const snippetLength = 160
const stretchLength = 100_000
const maxMatches = 10_000
const patterns = new WeakMap<readonly string[], RegExp>()

export function indexText(text: string): string {
  return text.replace(everySign, wordOfSign).replace(ideographs, (run) => ` ${[...run].join(' ')} `)
}

/** Kept, since long texts have thousands of them. */
function wordOfSign(sign: string): string {
  const word = wordsOfSigns.get(sign) ?? ` ${signMark}${sign.codePointAt(0)?.toString(36)} `
  wordsOfSigns.set(sign, word)
  return word
}

/** The words of a query, as the user typed them. */
export function queryTerms(query: string): string[] {
  const words = sliceText(query.trim(), 0, maxQueryLength).normalize('NFC').split(/\s+/u).filter(Boolean)
  return [...new Set(words)].slice(0, maxTerms)
}

/** Every term must occur; a word at its end may go on ("meet" finds "meeting"). undefined: nothing to look for. */
export function matchExpression(terms: readonly string[]): string | undefined {
  let room = maxWords
  const phrases = terms.flatMap((term) => {
    const words = (indexText(term).match(/[\p{L}\p{N}\p{M}]*[\p{L}\p{N}][\p{L}\p{N}\p{M}]*/gu) ?? []).slice(0, room)
    room -= words.length
    const last = words.at(-1)
    if (!last) return []
    const isWhole = ideograph.test(last) || last.startsWith(signMark)
    return `"${words.join(' ')}"${isWhole ? '' : '*'}`
  })
  return phrases.length > 0 ? phrases.join(' ') : undefined
}

/** 0: the title is what was typed; 1: it begins with it; 2: it has a word or more that begin so; 3: none of these. */
export function distanceOfTitle(query: string): (title: string) => number {
  const asTyped = (text: string) => plainly(text).toLowerCase().trim().replace(/\s+/gu, ' ')
  const words = asTyped(sliceText(query, 0, maxQueryLength))
  // Where words have no spaces between them, one may begin anywhere.
  const isLoose = !/^[\p{L}\p{N}]/u.test(words) || ideograph.test(words[0] ?? '')
  const inside = new RegExp(`${isLoose ? '' : '(?<![\\p{L}\\p{N}])'}${escaped(words)}`, 'u')
  return (title) => {
    const own = asTyped(title)
    if (own === words) return 0
    if (own.startsWith(words)) return 1
    return inside.test(own) ? 2 : 3
  }
}

interface Highlight {
  html: string
  count: number
}

/** Escapes the text, then marks the terms: what comes out is safe HTML whatever the note says. */
export function highlight(text: string, terms: readonly string[]): Highlight {
  const pattern = termPattern(terms)
  if (!pattern) return { html: escapeHtml(text), count: 0 }
  const { text: shown, plain } = foldAccents(text)
  let html = ''
  let end = 0
  let count = 0
  for (const { index, 0: found } of plain.matchAll(pattern)) {
    const next = index + found.length
    html += `${escapeHtml(shown.slice(end, index))}<mark>${escapeHtml(shown.slice(index, next))}</mark>`
    end = next
    count += 1
  }
  return { html: html + escapeHtml(shown.slice(end)), count }
}

/** The piece of text around the first match, on one line. */
export function excerpt(written: string, terms: readonly string[]): string {
  const pattern = termPattern(terms)
  const found = pattern && stretchesOf(written).find(({ from, to }) => pattern.test(plainly(written.slice(from, to))))
  if (pattern) pattern.lastIndex = 0
  const { from, to } = found ?? { from: 0, to: stretchLength }
  const begin = Math.max(0, from - snippetLength)
  const { text, plain } = foldAccents(written.slice(begin, to + snippetLength))
  const first = pattern ? plain.search(pattern) : 0
  const start = Math.max(0, first - 40)
  const piece = sliceText(text, start, start + snippetLength)
    .replace(/\s{2,}|[^\S ]/gu, ' ')
    .trim()
  const hasMore = start + snippetLength < text.length || to + snippetLength < written.length
  return `${begin + start > 0 ? '…' : ''}${piece}${hasMore ? '…' : ''}`
}

/** Up to a number that nobody counts any further. */
export function countMatches(text: string, terms: readonly string[]): number {
  const pattern = termPattern(terms)
  if (!pattern) return 0
  let count = 0
  for (const { from, to } of stretchesOf(text)) {
    count += plainly(text.slice(from, to)).match(pattern)?.length ?? 0
    if (count >= maxMatches) return maxMatches
  }
  return count
}

const plainly = (text: string) => foldAccents(text).plain

/** A long text is looked through piece by piece, mostly line by line: what is found early ends the search. */
function stretchesOf(text: string): { from: number; to: number }[] {
  const stretches: { from: number; to: number }[] = []
  for (let from = 0; from < text.length; ) {
    const end = from + stretchLength
    const lineEnd = end < text.length ? text.slice(from, end).lastIndexOf('\n') + 1 : 0
    const to = lineEnd > 0 ? from + lineEnd : Math.min(end, text.length)
    stretches.push({ from, to })
    from = to
  }
  return stretches
}

export function matchedField(titleMatches: number, textMatches: number): MatchedField {
  if (titleMatches > 0 && textMatches > 0) return 'title+content'
  return titleMatches > 0 ? 'title' : 'content'
}

/** One for all hits of a search. Nobody steps through a text with it, which would leave its traces there. */
function termPattern(terms: readonly string[]): RegExp | undefined {
  if (terms.length === 0) return undefined
  const known = patterns.get(terms)
  if (known) return known
  const longestFirst = terms.map(patternOf).sort((a, b) => b.length - a.length)
  const pattern = new RegExp(longestFirst.join('|'), 'giu')
  patterns.set(terms, pattern)
  return pattern
}

/**
 * As the index finds it: whatever stands between signs and characters that need no spaces, and however a sign looks.
 * ❤ is ❤️, and don't is don’t.
 */
function patternOf(term: string): string {
  const word = term.replace(before, '').replace(after, '') || term
  const signs = [...foldAccents(word).plain].filter((sign) => sign !== '\ufe0f')
  const middle = signs.map((sign, index) => {
    const next = signs[index + 1]
    const isLoose = next !== undefined && [sign, next].some(standsAlone)
    return `${oneSign(sign)}${isLoose ? '\\s{0,100}' : ''}`
  })
  const [quote = '', end = ''] = word === term ? [] : [before, after].map((around) => around.exec(term)?.[0] ?? '')
  return [quote && `(?:${escaped(quote)})?`, ...middle, end && `(?:${escaped(end)})?`].join('')
}

const standsAlone = (sign: string) => ideograph.test(sign) || !/[\p{L}\p{N}\p{M}]/u.test(sign)

function oneSign(sign: string): string {
  if (/['’‘]/u.test(sign)) return "['’‘]"
  return /\p{S}/u.test(sign) ? `${escaped(sign)}\ufe0f?` : escaped(sign)
}

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

function escapeHtml(text: string): string {
  if (!/[&<>"]/.test(text)) return text
  return text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;')
}
