import type { MatchedField } from '@/api/records'
import { foldAccents } from '@/lib/foldAccents'
import { sliceText } from '@/lib/sliceText'

/**
 * SQLite's tokenizer splits words at spaces, which Chinese and Japanese lack. So each character is indexed as a word,
 * and a query searches for several as a phrase. Korean is treated alike.
 */
const ideograph = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u
const ideographs = new RegExp(`${ideograph.source}{1,1000}`, 'gu')
/**
 * Symbols that are indexed as separate words, since the tokenizer drops them: "C#" differs from "C", and users search
 * for emoji. Punctuation counts only within a word, as in "Node.js". Excluded are quotation marks, and symbols between
 * spaces, which usually are Markdown.
 */
const symbols =
  /[$%]|(?<=\S)[+<=>^`|~#&*@/\\_-]|[+<=>^`|~#&*@/\\_-](?=\S)|[.,:;!?()[\]{}](?=[\dA-Za-z\u00c0-\uffff])|[\u00a2-\u00a9\u00ac-\u00b1\u2030-\u2bff]|[\ud83c-\ud83e][\udc00-\udfff]/g
const symbolWords = new Map<string, string>()
/** Starts the words that stand for symbols. A rare letter, so that they never equal real words. */
const symbolPrefix = 'ꙮ'
/** Quotation marks and punctuation around a search term, which the text needn't contain. */
const leadingQuotes = /^["'“”„‘’«»]+/
const trailingPunctuation = /["'“”„‘’«».,:;!?，。；：！？]+$/
/** Characters. Longer queries are truncated. */
const maxQueryLength = 200
const maxTerms = 12
/** Words of all terms together. Phrases get slower with each word. */
const maxWords = 24
const snippetLength = 160
const chunkLength = 100_000
const maxMatches = 10_000
const patternCache = new WeakMap<readonly string[], RegExp>()

export function toIndexedText(text: string): string {
  return text
    .normalize('NFC')
    .replace(symbols, symbolWord)
    .replace(ideographs, (run) => ` ${[...run].join(' ')} `)
}

/** Cached, since long texts contain thousands of symbols. */
function symbolWord(character: string): string {
  const word = symbolWords.get(character) ?? ` ${symbolPrefix}${character.codePointAt(0)?.toString(36)} `
  symbolWords.set(character, word)
  return word
}

export function queryTerms(query: string): string[] {
  const words = sliceText(query.trim(), 0, maxQueryLength).normalize('NFC').split(/\s+/u).filter(Boolean)
  return [...new Set(words)].slice(0, maxTerms)
}

/** The FTS5 expression. All terms must occur; "meet" also finds "meeting". undefined: no searchable term. */
export function matchExpression(terms: readonly string[]): string | undefined {
  let remaining = maxWords
  const phrases = terms.flatMap((term) => {
    const words = (toIndexedText(term).match(/[\p{L}\p{N}\p{M}]*[\p{L}\p{N}][\p{L}\p{N}\p{M}]*/gu) ?? []).slice(
      0,
      remaining,
    )
    remaining -= words.length
    const last = words.at(-1)
    if (!last) return []
    const isExactWord = ideograph.test(last) || last.startsWith(symbolPrefix)
    return `"${words.join(' ')}"${isExactWord ? '' : '*'}`
  })
  return phrases.length > 0 ? phrases.join(' ') : undefined
}

/** 0: the title equals the query. 1: it starts with it. 2: one of its words does. 3: none of these. */
export function distanceOfTitle(query: string): (title: string) => number {
  const normalized = (text: string) => withoutAccents(text).toLowerCase().trim().replace(/\s+/gu, ' ')
  const wanted = normalized(sliceText(query, 0, maxQueryLength))
  // Without spaces between words, a word can start anywhere.
  const canStartAnywhere = !/^[\p{L}\p{N}]/u.test(wanted) || ideograph.test(wanted[0] ?? '')
  const inside = new RegExp(`${canStartAnywhere ? '' : '(?<![\\p{L}\\p{N}])'}${escapeRegExp(wanted)}`, 'u')
  return (title) => {
    const normalizedTitle = normalized(title)
    if (normalizedTitle === wanted) return 0
    if (normalizedTitle.startsWith(wanted)) return 1
    return inside.test(normalizedTitle) ? 2 : 3
  }
}

interface Highlight {
  html: string
  count: number
}

/** Marks the terms with `<mark>`. The text is escaped, so the result is safe HTML. */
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

/** About `snippetLength` characters around the first match, on one line. */
export function excerpt(source: string, terms: readonly string[]): string {
  const pattern = termPattern(terms)
  const found = pattern && chunksOf(source).find(({ from, to }) => pattern.test(withoutAccents(source.slice(from, to))))
  if (pattern) pattern.lastIndex = 0
  const { from, to } = found ?? { from: 0, to: chunkLength }
  const begin = Math.max(0, from - snippetLength)
  const { text, plain } = foldAccents(source.slice(begin, to + snippetLength))
  const first = pattern ? plain.search(pattern) : 0
  const start = Math.max(0, first - 40)
  const piece = sliceText(text, start, start + snippetLength)
    .replace(/\s{2,}|[^\S ]/gu, ' ')
    .trim()
  const hasMore = start + snippetLength < text.length || to + snippetLength < source.length
  return `${begin + start > 0 ? '…' : ''}${piece}${hasMore ? '…' : ''}`
}

/** Stops at `maxMatches`. */
export function countMatches(text: string, terms: readonly string[]): number {
  const pattern = termPattern(terms)
  if (!pattern) return 0
  let count = 0
  for (const { from, to } of chunksOf(text)) {
    count += withoutAccents(text.slice(from, to)).match(pattern)?.length ?? 0
    if (count >= maxMatches) return maxMatches
  }
  return count
}

const withoutAccents = (text: string) => foldAccents(text).plain

/** Splits a long text at line ends, if possible, so that a search can stop early. */
function chunksOf(text: string): { from: number; to: number }[] {
  const chunks: { from: number; to: number }[] = []
  for (let from = 0; from < text.length; ) {
    const end = from + chunkLength
    const lineEnd = end < text.length ? text.slice(from, end).lastIndexOf('\n') + 1 : 0
    const to = lineEnd > 0 ? from + lineEnd : Math.min(end, text.length)
    chunks.push({ from, to })
    from = to
  }
  return chunks
}

export function matchedField(titleMatches: number, textMatches: number): MatchedField {
  if (titleMatches > 0 && textMatches > 0) return 'title+content'
  return titleMatches > 0 ? 'title' : 'content'
}

/** Cached per term list, for all results of a search. It has the flag `g`: reset `lastIndex` after `test`. */
function termPattern(terms: readonly string[]): RegExp | undefined {
  if (terms.length === 0) return undefined
  const cached = patternCache.get(terms)
  if (cached) return cached
  const longestFirst = terms.map(patternOf).sort((a, b) => b.length - a.length)
  const pattern = new RegExp(longestFirst.join('|'), 'giu')
  patternCache.set(terms, pattern)
  return pattern
}

/** As in the index, spaces around symbols and Chinese don't matter, nor do variants of a symbol (❤ and ❤️). */
function patternOf(term: string): string {
  const word = term.replace(leadingQuotes, '').replace(trailingPunctuation, '') || term
  const characters = [...foldAccents(word).plain].filter((character) => character !== '\ufe0f')
  const body = characters.map((character, index) => {
    const next = characters[index + 1]
    const canHaveSpace = next !== undefined && [character, next].some(standsAlone)
    return `${patternOfCharacter(character)}${canHaveSpace ? '\\s{0,100}' : ''}`
  })
  const [quote = '', end = ''] =
    word === term ? [] : [leadingQuotes, trailingPunctuation].map((around) => around.exec(term)?.[0] ?? '')
  return [quote && `(?:${escapeRegExp(quote)})?`, ...body, end && `(?:${escapeRegExp(end)})?`].join('')
}

const standsAlone = (character: string) => ideograph.test(character) || !/[\p{L}\p{N}\p{M}]/u.test(character)

function patternOfCharacter(character: string): string {
  if (/['’‘]/u.test(character)) return "['’‘]"
  return /\p{S}/u.test(character) ? `${escapeRegExp(character)}\ufe0f?` : escapeRegExp(character)
}

const escapeRegExp = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

function escapeHtml(text: string): string {
  if (!/[&<>"]/.test(text)) return text
  return text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;')
}
