import { replacedRange } from '@/lib/replacedRange'
import { type TextChange, wordChanges } from '@/lib/textChanges'
import { readWords } from '@/lib/textWords'
import { ANCHOR_CONTEXT_LENGTH, type CommentAnchor } from './anchor'

/*
 * A passage with a remark goes along with its text: what is written within it belongs to it, what is written beside it
 * doesn't. The server follows every change of a note, and each page those that it sees before the server does.
 */

export interface Passage {
  /** null: nothing of it is left. */
  now: CommentAnchor | null
  /** What it said before, the latest last: an undo brings that back. */
  past: readonly CommentAnchor[]
}

/** What became of a text. */
export interface TextDiff {
  before: string
  after: string
  /** In order, counted in the text before. */
  changes: readonly TextChange[]
  /** How many characters may still be searched for passages that are gone. */
  effort: { left: number }
}

interface Place {
  start: number
  end: number
}

/** A passage that grows beyond this is shown up to here. */
export const maxPassage = 5000
/** Of all that is remembered of one passage: its latest words, and as many before them as fit. */
const maxPast = 10_000
const maxSearched = 50_000_000
/** Where more than that was written anew in one piece, nobody compares it word by word. */
const maxByWord = 100_000
/** A save waits for it. */
const maxCompared = 500_000
/** Of what stood around it, where it comes back. */
const nearby = 8

export const diffTexts = (before: string, after: string): TextDiff => ({
  before,
  after,
  changes: readChanges(before, after),
  effort: { left: maxSearched },
})

/** Most often somebody has written or deleted in one place. Word by word, like words elsewhere would seem to have moved. */
function readChanges(before: string, after: string): TextChange[] {
  const stretch = replacedRange(before, after)
  if (!stretch.insert || stretch.from === stretch.to) return [atWordStart(stretch, before)]
  return wordChanges(before, after, { left: maxCompared }, maxByWord).map(({ from, to, insert }) => {
    const letters = replacedRange(before.slice(from, to), insert)
    return { from: from + letters.from, to: from + letters.to, insert: letters.insert }
  })
}

/** "Two" that has gone before "Three" is not "wo" and the next "T". */
function atWordStart(change: TextChange, text: string): TextChange {
  const { from, to, insert } = change
  const moved = insert || text.slice(from, to)
  let by = 0
  while (by < moved.length && hasLetters(text.charAt(from - by - 1))) {
    if (text.charAt(from - by - 1) !== moved.charAt(moved.length - by - 1)) return change
    by += 1
  }
  return {
    from: from - by,
    to: to - by,
    insert: insert && moved.slice(moved.length - by) + moved.slice(0, -by || undefined),
  }
}

export function followPassage({ now, past }: Passage, turn: TextDiff): Passage {
  const moved = now && carry(now, turn)
  const known = now ? [...past, now] : past
  const anchor = findReturned(known, turn, moved) ?? moved
  if (anchor?.quote === now?.quote) return { now: anchor, past }
  return { now: anchor, past: latest(known.filter(({ quote }) => quote !== anchor?.quote)) }
}

function latest(past: readonly CommentAnchor[]): CommentAnchor[] {
  let left = maxPast
  const first = past.findLastIndex(({ quote }, index) => {
    left -= quote.length + 2 * ANCHOR_CONTEXT_LENGTH
    return left < 0 && index < past.length - 1
  })
  return past.slice(first + 1)
}

/** null: nobody could read anything there. */
export function anchorAt(anchor: CommentAnchor, text: string, { start, end }: Place): CommentAnchor | null {
  const words = text.slice(start, Math.min(end, start + maxPassage))
  const quote = words.trim()
  if (!quote || (hasLetters(anchor.quote) && !hasLetters(quote))) return null
  const first = start + words.length - words.trimStart().length
  const last = first + quote.length
  return {
    ...anchor,
    quote,
    prefix: text.slice(Math.max(0, first - ANCHOR_CONTEXT_LENGTH), first),
    suffix: text.slice(last, last + ANCHOR_CONTEXT_LENGTH),
    start: first,
    end: last,
  }
}

const hasLetters = (text: string) => /[\p{L}\p{N}]/u.test(text)

function carry(anchor: CommentAnchor, { before, after, changes }: TextDiff): CommentAnchor | null {
  const { start } = anchor
  const end = start + anchor.quote.length
  const place = { start, end }
  let shift = 0
  for (const [index, change] of changes.entries()) {
    if (change.from >= end) break
    const growth = change.insert.length - (change.to - change.from)
    if (change.to > start) {
      const room = { start: changes[index - 1]?.to ?? 0, end: changes[index + 1]?.from ?? before.length }
      const { from, to, insert } = besides({ start, end }, change, before, room)
      if (from >= end) break
      if (to <= start) place.start += growth
      else if (from <= start && to >= end && (!insert || from < start || to > end)) return null
      else if (from < start) place.start = from + shift + insert.length
      if (to > end) place.end = from + shift
      else place.end += growth
    } else {
      place.start += growth
      place.end += growth
    }
    shift += growth
  }
  return anchorAt(anchor, after, place)
}

/**
 * Where the same letters stand on both sides, nobody can tell which of them have come or gone: it is those beside the
 * passage, as long as no other change is in the way.
 */
function besides({ start, end }: Place, change: TextChange, text: string, room: Place): TextChange {
  const { from, to, insert } = change
  if (from === to && start < from && from < end) {
    const [head, tail] = [text.slice(start, from), text.slice(from, end)]
    if (start >= room.start && (head + insert).endsWith(head)) {
      return { from: start, to: start, insert: (head + insert).slice(0, insert.length) }
    }
    if (end <= room.end && (insert + tail).startsWith(tail)) {
      return { from: end, to: end, insert: (insert + tail).slice(tail.length) }
    }
  }
  if (!insert && from <= start && to >= end) {
    const [back, on] = [to - start, end - from]
    // People delete words, sentences and lines: each of them begins behind the same sign.
    const isAsLikely = (at: number) => ['', '\n', text.charAt(from - 1)].includes(text.charAt(at - 1))
    if (
      isAsLikely(from - back) &&
      from - back >= room.start &&
      text.slice(from - back, from) === text.slice(start, to)
    ) {
      return { from: from - back, to: start, insert }
    }
    if (isAsLikely(end) && to + on <= room.end && text.slice(from, end) === text.slice(to, to + on)) {
      return { from: end, to: to + on, insert }
    }
  }
  return change
}

/** Words that were taken out of the passage are there again. `moved`: what is left of it, which they must hold. */
function findReturned(
  known: readonly CommentAnchor[],
  { after, changes, effort }: TextDiff,
  moved: CommentAnchor | null,
): CommentAnchor | null {
  const longer = known.filter(({ quote }) => quote.length > (moved?.quote.length ?? 0))
  longer.sort((one, next) => next.quote.length - one.quote.length)
  const last = known.at(-1)
  let shift = 0
  for (const { from, to, insert } of changes) {
    const at = from + shift
    shift += insert.length - (to - from)
    if (!insert) continue
    for (const anchor of longer) {
      const before = anchor.prefix.slice(-nearby)
      const words = before + anchor.quote + anchor.suffix.slice(0, nearby)
      const [first, last] = [Math.max(0, at - words.length), at + insert.length + words.length]
      const found = findIn(after, words, { start: first, end: last }, anchor.start - before.length, effort)
      const start = found + before.length
      const end = start + anchor.quote.length
      if (found === -1 || start >= at + insert.length || end <= at) continue
      if (!moved || (start <= moved.start && end >= moved.end)) return anchorAt(anchor, after, { start, end })
    }
    // Or it was cut out, and put in elsewhere.
    const place = last && !moved ? insert.indexOf(last.quote) : -1
    if (!last || place === -1) continue
    const isAlone = insert.trim() === last.quote && last.quote.length > 2
    if (!isAlone && readWords(last.quote).length < 3) continue
    return anchorAt(last, after, { start: at + place, end: at + place + last.quote.length })
  }
  return null
}

/** Most often they stand where they did. */
function findIn(text: string, words: string, { start, end }: Place, old: number, effort: TextDiff['effort']): number {
  if (old >= start && old + words.length <= end && text.startsWith(words, old)) return old
  effort.left -= end - start
  if (effort.left < 0) return -1
  const found = text.slice(start, end).indexOf(words)
  return found === -1 ? -1 : start + found
}
