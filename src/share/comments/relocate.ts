import { ANCHOR_CONTEXT_LENGTH, type CommentAnchor } from './anchor'
import { type Letters, readLetters } from './letters'

/* Locates a passage in a text whose changes weren't tracked. `passages.ts` tracks passages while a text changes. */

/** The text of a note to which anchors refer: see `surface.ts`. */
export interface AnchoredText {
  kind: CommentAnchor['editor']
  text: string
  /** Rich text: offsets where blocks begin, since nothing separates them in `text`. */
  blockStarts: readonly number[]
  /** Cached. For comments that are older than a conversion of the note. */
  readLetters(): Letters
}

export function anchoredText(
  kind: AnchoredText['kind'],
  text: string,
  blockStarts: readonly number[] = [],
): AnchoredText {
  let letters: Letters | undefined
  return { kind, text, blockStarts, readLetters: () => (letters ??= readLetters(text)) }
}

export interface AnchorMatch {
  start: number
  end: number
  /** The position hasn't changed since the comment was written. */
  exact: boolean
}

const maxDistance = 10_000
/** Characters that are enough to recognize the start or end of a passage. */
const minEdgeLength = 6
/** Candidates for each edge. More of them would take long, and be of no use. */
const maxEdges = 50

/**
 * Returns the quote at its old position, or else where most of its context matches. In the same context, a quote whose
 * middle has changed is preferred to an unchanged copy elsewhere.
 */
export function relocateAnchorQuote(text: string, anchor: CommentAnchor): AnchorMatch | null {
  const { quote } = anchor
  if (!quote || !text) return null
  const oldStart = Math.min(anchor.start, text.length)
  if (text.startsWith(quote, oldStart)) return { start: oldStart, end: oldStart + quote.length, exact: true }
  let best: { pos: number; score: number; distance: number } | undefined
  for (let pos = text.indexOf(quote); pos !== -1; pos = text.indexOf(quote, pos + quote.length)) {
    const distance = Math.abs(pos - anchor.start)
    const score = 3 * countEqualContext(text, pos, anchor) - Math.min(distance, maxDistance) / maxDistance
    if (!best || score > best.score || (score === best.score && distance < best.distance)) {
      best = { pos, score, distance }
    }
  }
  const copy = best && { start: best.pos, end: best.pos + quote.length, exact: false }
  const hasSameContext = best && countEqualContext(text, best.pos, anchor) >= 2 * minEdgeLength
  return hasSameContext ? (copy ?? null) : (findByEdges(text, anchor, copy) ?? copy ?? null)
}

const countEqualContext = (text: string, pos: number, { quote, prefix, suffix }: CommentAnchor) =>
  countEqualBefore(text, pos, prefix) + countEqualAfter(text, pos + quote.length, suffix)

function countEqualBefore(text: string, pos: number, context: string): number {
  const maxCount = Math.min(context.length, pos, ANCHOR_CONTEXT_LENGTH)
  let same = 0
  while (same < maxCount && text[pos - 1 - same] === context[context.length - 1 - same]) same += 1
  return same
}

function countEqualAfter(text: string, pos: number, context: string): number {
  const maxCount = Math.min(context.length, text.length - pos, ANCHOR_CONTEXT_LENGTH)
  let same = 0
  while (same < maxCount && text[pos + same] === context[same]) same += 1
  return same
}

/** Finds a passage whose middle has changed, by its edges. null if an unchanged copy of the quote fits better. */
function findByEdges(text: string, anchor: CommentAnchor, copy: AnchorMatch | undefined): AnchorMatch | null {
  const { quote, prefix, suffix } = anchor
  const starts = findEdges(text, prefix, quote).map((pos) => ({
    pos,
    equalInContext: countEqualBefore(text, pos, prefix),
    within: countEqualAfter(text, pos, quote),
  }))
  const ends = findEdges(text, quote, suffix).map((pos) => ({
    pos,
    equalInContext: countEqualAfter(text, pos, suffix),
    within: countEqualBefore(text, pos, quote),
  }))
  const maxLength = 2 * quote.length + 1000
  const minWithin = Math.min(quote.length, ANCHOR_CONTEXT_LENGTH) / 3
  let best: AnchorMatch | null = null
  let bestScore = copy
    ? countEqualContext(text, copy.start, anchor) + 2 * Math.min(quote.length, ANCHOR_CONTEXT_LENGTH)
    : 0
  for (const start of starts) {
    for (const end of ends) {
      const within = start.within + end.within
      const score = within + start.equalInContext + end.equalInContext
      if (end.pos <= start.pos || end.pos - start.pos > maxLength || within < minWithin || score <= bestScore) continue
      best = { start: start.pos, end: end.pos, exact: false }
      bestScore = score
    }
  }
  return best
}

/** Offsets in `text` where `left` ends or `right` begins. */
function findEdges(text: string, left: string, right: string): number[] {
  const found = new Set<number>()
  function addMatches(edge: string, offset: number): void {
    if (edge.length < minEdgeLength) return
    let count = 0
    for (let pos = text.indexOf(edge); pos !== -1 && count < maxEdges; pos = text.indexOf(edge, pos + 1)) {
      found.add(pos + offset)
      count += 1
    }
  }
  addMatches(left.slice(-minEdgeLength), minEdgeLength)
  addMatches(right.slice(0, minEdgeLength), 0)
  return [...found]
}

/** Also locates anchors of the other format: if the note was converted, both texts have the same letters. */
export const locateAnchor = (note: AnchoredText, anchor: CommentAnchor): AnchorMatch | null =>
  note.kind === anchor.editor ? relocateAnchorQuote(note.text, anchor) : relocateByLetters(note, anchor)

/** Compares letters only: Markdown markup, white space between blocks and URLs exist in just one of the formats. */
function relocateByLetters(note: AnchoredText, anchor: CommentAnchor): AnchorMatch | null {
  const { letters, offsets } = note.readLetters()
  const quoteLetters = readLetters(anchor.quote)
  const [prefix, suffix] = [anchor.prefix, anchor.suffix].map((part) => readLetters(part).letters)
  const quote = quoteLetters.letters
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
  const before = [...anchor.quote.slice(0, quoteLetters.offsets[0])].reverse()
  const after = anchor.quote.slice((quoteLetters.offsets.at(-1) ?? 0) + 1)
  const end = includePunctuation(after, note.text, last + 1, 1)
  const start = includePunctuation(before, note.text, first - 1, -1) + 1
  return { start, end, exact: false }
}

/** Markdown markers that may stand between two punctuation characters. */
const maxMarkers = 4

/** Extends the passage by the brackets and full stops at its edges, which the comparison of letters leaves out. */
function includePunctuation(punctuation: Iterable<string>, text: string, pos: number, step: 1 | -1): number {
  let end = pos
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
