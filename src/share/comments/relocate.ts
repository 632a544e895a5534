import { ANCHOR_CONTEXT_LENGTH, type CommentAnchor } from './anchor'
import { readLetters } from './letters'
import type { AnchorMatch, CommentEditorSurface } from './surface'

const maxFarthest = 10_000

/** The quote at its old place, or else where most of what stood around it still does. */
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
  return best ? { start: best.at, end: best.at + quote.length, exact: false } : null
}

/** How many characters before and behind the quote are the old ones. */
function agreementAround(text: string, at: number, { quote, prefix, suffix }: CommentAnchor): number {
  const behind = at + quote.length
  let before = 0
  const mostBefore = Math.min(prefix.length, at, ANCHOR_CONTEXT_LENGTH)
  while (before < mostBefore && text[at - 1 - before] === prefix[prefix.length - 1 - before]) before += 1
  let after = 0
  const mostAfter = Math.min(suffix.length, text.length - behind, ANCHOR_CONTEXT_LENGTH)
  while (after < mostAfter && text[behind + after] === suffix[after]) after += 1
  return before + after
}

/** A text is searched once for each anchor, however often it is asked: highlights follow every scroll. */
export function locateCommentAnchor(surface: CommentEditorSurface, anchor: CommentAnchor): AnchorMatch | null {
  const { editor, text, matches } = surface
  const { start, prefix, quote, suffix } = anchor
  const key = [start, prefix, quote, suffix].join('\n')
  const known = matches.get(key)
  if (known !== undefined) return known
  const match = editor.kind === anchor.editor ? relocateAnchorQuote(text, anchor) : relocateByLetters(surface, anchor)
  matches.set(key, match)
  return match
}

/**
 * The note was written in the other format when the remark was made. What both texts share is their letters: the marks of
 * Markdown, the blanks between blocks and the addresses of links stand in one of them only.
 */
function relocateByLetters(surface: CommentEditorSurface, anchor: CommentAnchor): AnchorMatch | null {
  const { letters, places } = surface.readLetters()
  const [quote, prefix, suffix] = [anchor.quote, anchor.prefix, anchor.suffix].map((part) => readLetters(part).letters)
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
  return first === undefined || last === undefined ? null : { start: first, end: last + 1, exact: false }
}
