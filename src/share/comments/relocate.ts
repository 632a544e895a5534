import { ANCHOR_CONTEXT_LENGTH, type CommentAnchor } from './anchor'
import { type Letters, readLetters } from './letters'

/* Locates a passage in a text whose changes weren't tracked. `passages.ts` tracks passages while a text changes. */

/** The text of a note to which anchors refer: see `surface.ts`. */
export interface AnchoredText {
  kind: CommentAnchor['editor']
  text: string
  /** Cached. For comments that are older than a conversion of the note. */
  readLetters(): Letters
}

export function anchoredText(kind: AnchoredText['kind'], text: string): AnchoredText {
  let letters: Letters | undefined
  return { kind, text, readLetters: () => (letters ??= readLetters(text)) }
}

export interface AnchorMatch {
  start: number
  end: number
  /** The position hasn't changed since the comment was written. */
  exact: boolean
}

const maxDistance = 10_000
/** Characters that are enough to recognize the start or end of a passage. */
const minEdge = 6
/** Candidates for each edge. More of them would take long, and be of no use. */
const maxEdges = 50

/**
 * Returns the quote at its old position, or else where most of its context matches. There, the text in the middle of
 * the quote may have changed; this is preferred to the same quote in another context.
 */
export function relocateAnchorQuote(text: string, anchor: CommentAnchor): AnchorMatch | null {
  const { quote } = anchor
  if (!quote || !text) return null
  const old = Math.min(anchor.start, text.length)
  if (text.startsWith(quote, old)) return { start: old, end: old + quote.length, exact: true }
  let best: { at: number; score: number; distance: number } | undefined
  for (let at = text.indexOf(quote); at !== -1; at = text.indexOf(quote, at + quote.length)) {
    const distance = Math.abs(at - anchor.start)
    const score = 3 * countEqualContext(text, at, anchor) - Math.min(distance, maxDistance) / maxDistance
    if (!best || score > best.score || (score === best.score && distance < best.distance)) {
      best = { at, score, distance }
    }
  }
  const whole = best && { start: best.at, end: best.at + quote.length, exact: false }
  const hasSameContext = best && countEqualContext(text, best.at, anchor) >= 2 * minEdge
  return hasSameContext ? (whole ?? null) : (findChanged(text, anchor, whole) ?? whole ?? null)
}

/** How many characters of context match before and after the quote. */
const countEqualContext = (text: string, at: number, { quote, prefix, suffix }: CommentAnchor) =>
  countEqualBefore(text, at, prefix) + countEqualAfter(text, at + quote.length, suffix)

function countEqualBefore(text: string, at: number, context: string): number {
  const most = Math.min(context.length, at, ANCHOR_CONTEXT_LENGTH)
  let same = 0
  while (same < most && text[at - 1 - same] === context[context.length - 1 - same]) same += 1
  return same
}

function countEqualAfter(text: string, at: number, context: string): number {
  const most = Math.min(context.length, text.length - at, ANCHOR_CONTEXT_LENGTH)
  let same = 0
  while (same < most && text[at + same] === context[same]) same += 1
  return same
}

/**
 * Finds a passage whose middle has changed, by its edges. null if `whole`, an unchanged copy of the quote, fits better.
 */
function findChanged(text: string, anchor: CommentAnchor, whole: AnchorMatch | undefined): AnchorMatch | null {
  const { quote, prefix, suffix } = anchor
  const starts = findEdges(text, prefix, quote).map((at) => ({
    at,
    beside: countEqualBefore(text, at, prefix),
    within: countEqualAfter(text, at, quote),
  }))
  const ends = findEdges(text, quote, suffix).map((at) => ({
    at,
    beside: countEqualAfter(text, at, suffix),
    within: countEqualBefore(text, at, quote),
  }))
  const maxLength = 2 * quote.length + 1000
  const least = Math.min(quote.length, ANCHOR_CONTEXT_LENGTH) / 3
  let best: AnchorMatch | null = null
  let most = whole
    ? countEqualContext(text, whole.start, anchor) + 2 * Math.min(quote.length, ANCHOR_CONTEXT_LENGTH)
    : 0
  for (const start of starts) {
    for (const end of ends) {
      const within = start.within + end.within
      const score = within + start.beside + end.beside
      if (end.at <= start.at || end.at - start.at > maxLength || within < least || score <= most) continue
      best = { start: start.at, end: end.at, exact: false }
      most = score
    }
  }
  return best
}

/** Offsets in `text` where `left` ends or `right` begins. */
function findEdges(text: string, left: string, right: string): number[] {
  const found = new Set<number>()
  function look(edge: string, offset: number): void {
    if (edge.length < minEdge) return
    let count = 0
    for (let at = text.indexOf(edge); at !== -1 && count < maxEdges; at = text.indexOf(edge, at + 1)) {
      found.add(at + offset)
      count += 1
    }
  }
  look(left.slice(-minEdge), minEdge)
  look(right.slice(0, minEdge), 0)
  return [...found]
}

/** Also locates anchors of the other format: if the note was converted, both texts have the same letters. */
export const locateAnchor = (note: AnchoredText, anchor: CommentAnchor): AnchorMatch | null =>
  note.kind === anchor.editor ? relocateAnchorQuote(note.text, anchor) : relocateByLetters(note, anchor)

/** Compares letters only: Markdown markup, white space between blocks and URLs exist in just one of the formats. */
function relocateByLetters(note: AnchoredText, anchor: CommentAnchor): AnchorMatch | null {
  const { letters, offsets } = note.readLetters()
  const inQuote = readLetters(anchor.quote)
  const [prefix, suffix] = [anchor.prefix, anchor.suffix].map((part) => readLetters(part).letters)
  const quote = inQuote.letters
  if (!quote) return null
  // Offsets of the other format mean nothing here.
  const match = relocateAnchorQuote(letters, {
    ...anchor,
    quote,
    prefix: prefix ?? '',
    suffix: suffix ?? '',
    start: Number.POSITIVE_INFINITY,
  })
  const [first, last] = match ? [offsets[match.start], offsets[match.end - 1]] : []
  if (first === undefined || last === undefined) return null
  const before = [...anchor.quote.slice(0, inQuote.offsets[0])].reverse()
  const after = anchor.quote.slice((inQuote.offsets.at(-1) ?? 0) + 1)
  const end = includePunctuation(after, note.text, last + 1, 1)
  const start = includePunctuation(before, note.text, first - 1, -1) + 1
  return { start, end, exact: false }
}

/** Markdown markers that may stand between two punctuation characters. */
const maxMarkers = 4

/** Extends the passage by the brackets and full stops at its edges, which the comparison of letters leaves out. */
function includePunctuation(punctuation: Iterable<string>, text: string, at: number, step: 1 | -1): number {
  let end = at
  for (const character of punctuation) {
    if (!/[^\s\p{L}\p{N}]/u.test(character)) continue
    for (let next = end; Math.abs(next - end) <= maxMarkers; next += step) {
      const found = text[next]
      if (found === character) {
        end = next + step
        break
      }
      if (!found || !/[*_~=`\\]/.test(found)) break
    }
  }
  return end
}
