import { ANCHOR_CONTEXT_LENGTH, type CommentAnchor } from './anchor'
import { type Letters, readLetters } from './letters'

/* Finds a passage in a text that nobody has seen change. `passages.ts` goes along with texts that are being written. */

/** A note's text, as the anchors of its format count it. */
export interface AnchoredText {
  kind: CommentAnchor['editor']
  text: string
  /** Read once, for remarks from before the note was converted. */
  readLetters(): Letters
}

export function anchoredText(kind: AnchoredText['kind'], text: string): AnchoredText {
  let letters: Letters | undefined
  return { kind, text, readLetters: () => (letters ??= readLetters(text)) }
}

/** Where a quote stands now. */
export interface AnchorMatch {
  start: number
  end: number
  /** Where it stood when the comment was written. */
  exact: boolean
}

const maxFarthest = 10_000
/** So much of what stood at an end of a passage tells that end from others. */
const minEdge = 6
/** Words that stand everywhere tell nothing, and to look at each of them takes long. */
const maxEdges = 50

/**
 * The quote at its old place, or else where most of what stood around it still does. There it may have other words in its
 * middle by now: the same words elsewhere, amid others, are another passage.
 */
export function relocateAnchorQuote(text: string, anchor: CommentAnchor): AnchorMatch | null {
  const { quote } = anchor
  if (!quote || !text) return null
  const old = Math.min(anchor.start, text.length)
  if (text.startsWith(quote, old)) return { start: old, end: old + quote.length, exact: true }
  let best: { at: number; score: number; distance: number } | undefined
  for (let at = text.indexOf(quote); at !== -1; at = text.indexOf(quote, at + quote.length)) {
    const distance = Math.abs(at - anchor.start)
    const score = 3 * agreementAround(text, at, anchor) - Math.min(distance, maxFarthest) / maxFarthest
    if (!best || score > best.score || (score === best.score && distance < best.distance)) {
      best = { at, score, distance }
    }
  }
  const whole = best && { start: best.at, end: best.at + quote.length, exact: false }
  const isAmidTheSame = best && agreementAround(text, best.at, anchor) >= 2 * minEdge
  return isAmidTheSame ? (whole ?? null) : (findChanged(text, anchor, whole) ?? whole ?? null)
}

/** How many characters before and behind the quote are the old ones. */
const agreementAround = (text: string, at: number, { quote, prefix, suffix }: CommentAnchor) =>
  sameBefore(text, at, prefix) + sameBehind(text, at + quote.length, suffix)

function sameBefore(text: string, at: number, words: string): number {
  const most = Math.min(words.length, at, ANCHOR_CONTEXT_LENGTH)
  let same = 0
  while (same < most && text[at - 1 - same] === words[words.length - 1 - same]) same += 1
  return same
}

function sameBehind(text: string, at: number, words: string): number {
  const most = Math.min(words.length, text.length - at, ANCHOR_CONTEXT_LENGTH)
  let same = 0
  while (same < most && text[at + same] === words[same]) same += 1
  return same
}

/** Both ends of the passage, if more of them is left there than at `whole`, where all of its words stand. */
function findChanged(text: string, anchor: CommentAnchor, whole: AnchorMatch | undefined): AnchorMatch | null {
  const { quote, prefix, suffix } = anchor
  const starts = findEdges(text, prefix, quote).map((at) => ({
    at,
    beside: sameBefore(text, at, prefix),
    within: sameBehind(text, at, quote),
  }))
  const ends = findEdges(text, quote, suffix).map((at) => ({
    at,
    beside: sameBehind(text, at, suffix),
    within: sameBefore(text, at, quote),
  }))
  const farthest = 2 * quote.length + 1000
  const least = Math.min(quote.length, ANCHOR_CONTEXT_LENGTH) / 3
  let best: AnchorMatch | null = null
  let most = whole ? agreementAround(text, whole.start, anchor) + 2 * Math.min(quote.length, ANCHOR_CONTEXT_LENGTH) : 0
  for (const start of starts) {
    for (const end of ends) {
      const within = start.within + end.within
      const score = within + start.beside + end.beside
      if (end.at <= start.at || end.at - start.at > farthest || within < least || score <= most) continue
      best = { start: start.at, end: end.at, exact: false }
      most = score
    }
  }
  return best
}

/** Where `left` ends or `right` begins, as far as one can tell. */
function findEdges(text: string, left: string, right: string): number[] {
  const found = new Set<number>()
  function look(words: string, by: number): void {
    if (words.length < minEdge) return
    let count = 0
    for (let at = text.indexOf(words); at !== -1 && count < maxEdges; at = text.indexOf(words, at + 1)) {
      found.add(at + by)
      count += 1
    }
  }
  look(left.slice(-minEdge), minEdge)
  look(right.slice(0, minEdge), 0)
  return [...found]
}

/** In either format: of a note that was converted since the remark was made, both texts share their letters. */
export const locateAnchor = (note: AnchoredText, anchor: CommentAnchor): AnchorMatch | null =>
  note.kind === anchor.editor ? relocateAnchorQuote(note.text, anchor) : relocateByLetters(note, anchor)

/** The marks of Markdown, the blanks between blocks and the addresses of links stand in one of the texts only. */
function relocateByLetters(note: AnchoredText, anchor: CommentAnchor): AnchorMatch | null {
  const { letters, places } = note.readLetters()
  const inQuote = readLetters(anchor.quote)
  const [prefix, suffix] = [anchor.prefix, anchor.suffix].map((part) => readLetters(part).letters)
  const quote = inQuote.letters
  if (!quote) return null
  // Its old place says nothing here.
  const match = relocateAnchorQuote(letters, {
    ...anchor,
    quote,
    prefix: prefix ?? '',
    suffix: suffix ?? '',
    start: Number.POSITIVE_INFINITY,
  })
  const [first, last] = match ? [places[match.start], places[match.end - 1]] : []
  if (first === undefined || last === undefined) return null
  const before = [...anchor.quote.slice(0, inQuote.places[0])].reverse()
  const behind = anchor.quote.slice((inQuote.places.at(-1) ?? 0) + 1)
  const end = withSigns(behind, note.text, last + 1, 1)
  const start = withSigns(before, note.text, first - 1, -1) + 1
  return { start, end, exact: false }
}

/** So many marks of Markdown may stand between two signs. */
const maxMarks = 4

/** Brackets and full stops have no letters, and belong to the passage where they stand beside it here, too. */
function withSigns(signs: Iterable<string>, text: string, at: number, step: 1 | -1): number {
  let end = at
  for (const sign of signs) {
    if (!/[^\s\p{L}\p{N}]/u.test(sign)) continue
    for (let next = end; Math.abs(next - end) <= maxMarks; next += step) {
      const found = text[next]
      if (found === sign) {
        end = next + step
        break
      }
      if (!found || !/[*_~=`\\]/.test(found)) break
    }
  }
  return end
}
