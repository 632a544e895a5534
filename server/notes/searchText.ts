import type { MatchedField } from '@/api/records'
import { sliceText } from '@/lib/sliceText'

/**
 * The full-text index knows words by the spaces between them, and Chinese, Japanese and Korean have none.
 * Their characters are therefore indexed one by one, and a query asks for them as a phrase.
 */
const ideograph = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u
const everyIdeograph = new RegExp(ideograph.source, 'gu')
/** Whoever pastes a whole page finds the notes that hold its beginning. */
const maxQueryLength = 200
const maxTerms = 12
/** Of all terms together. Each is compared with every place where the one before it stands. */
const maxWords = 24
const snippetLength = 160
const patterns = new WeakMap<readonly string[], RegExp>()

export const indexText = (text: string) => text.replace(everyIdeograph, ' $& ')

/** The words of a query, as the user typed them. */
export function queryTerms(query: string): string[] {
  const words = sliceText(query.trim(), 0, maxQueryLength).normalize('NFC').split(/\s+/u).filter(Boolean)
  return [...new Set(words)].slice(0, maxTerms)
}

/** Every term must occur; the last word of each may go on ("meet" finds "meeting"). undefined: nothing to look for. */
export function matchExpression(terms: readonly string[]): string | undefined {
  let room = maxWords
  const phrases = terms.flatMap((term) => {
    const words = indexText(term.replace(/[^\p{L}\p{N}\p{M}]+/gu, ' '))
      .split(' ')
      .filter(Boolean)
      .slice(0, room)
    room -= words.length
    return words.length > 0 ? `"${words.join(' ')}"${ideograph.test(words.at(-1) ?? '') ? '' : '*'}` : []
  })
  return phrases.length > 0 ? phrases.join(' ') : undefined
}

interface Highlight {
  html: string
  count: number
}

/** Escapes the text, then marks the terms: what comes out is safe HTML whatever the note says. */
export function highlight(text: string, terms: readonly string[]): Highlight {
  const pattern = termPattern(terms)
  if (!pattern) return { html: escapeHtml(text), count: 0 }
  let html = ''
  let end = 0
  let count = 0
  for (const match of text.matchAll(pattern)) {
    html += `${escapeHtml(text.slice(end, match.index))}<mark>${escapeHtml(match[0])}</mark>`
    end = match.index + match[0].length
    count += 1
  }
  return { html: html + escapeHtml(text.slice(end)), count }
}

/** The stretch of text around the first match, on one line. */
export function excerpt(text: string, terms: readonly string[]): string {
  const pattern = termPattern(terms)
  const first = pattern ? text.search(pattern) : 0
  const start = Math.max(0, first - 40)
  const piece = sliceText(text, start, start + snippetLength)
    .replace(/\s{2,}|[^\S ]/gu, ' ')
    .trim()
  return `${start > 0 ? '…' : ''}${piece}${start + snippetLength < text.length ? '…' : ''}`
}

export function countMatches(text: string, terms: readonly string[]): number {
  const pattern = termPattern(terms)
  return pattern ? (text.match(pattern)?.length ?? 0) : 0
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
  const longestFirst = [...terms].sort((a, b) => b.length - a.length)
  const pattern = new RegExp(longestFirst.map((term) => term.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')).join('|'), 'giu')
  patterns.set(terms, pattern)
  return pattern
}

function escapeHtml(text: string): string {
  if (!/[&<>"]/.test(text)) return text
  return text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;')
}
