import { replacedRange } from '@/lib/replacedRange'
import { narrowToLines, type TextChange, wordChanges } from '@/lib/textChanges'
import { readWords } from '@/lib/textWords'
import { ANCHOR_CONTEXT_LENGTH, type CommentAnchor, trimPassage } from './anchor'

/*
 * Moves commented passages along when their text changes. Text inserted within a passage belongs to it, text inserted
 * beside it doesn't. The server does this for every saved change, and each page for its own unsaved ones.
 */

export interface Passage {
  /** null: the passage was deleted. */
  now: CommentAnchor | null
  /** Earlier states, the latest last, to find the passage again after an undo. */
  past: readonly CommentAnchor[]
}

export interface BlockText {
  text: string
  /** Rich text: where blocks begin, since nothing separates them in `text`. */
  blockStarts?: readonly number[]
}

export interface TextDiff {
  before: string
  after: string
  /** Sorted. Offsets refer to `before`. */
  changes: readonly TextChange[]
  /** Where blocks begin in `after`. */
  blockStarts: readonly number[]
  /** Budget for finding deleted passages again, in characters. Shared by all passages of the text. */
  searchBudget: { remaining: number }
}

interface TextRange {
  start: number
  end: number
}

/** Longer passages are cut, in characters. */
export const maxPassage = 5000
/** Characters stored of a passage's earlier states. The latest one is always stored. */
const maxPastLength = 10_000
const maxSearchedLength = 50_000_000
/** Longer replacements are not compared word by word. */
const maxComparedByWord = 100_000
/** Limits the comparison, since each save waits for it. */
const maxComparisons = 500_000
/** Characters of context that must match before and after a passage that is found again. */
const contextLength = 8

export const diffTexts = (before: BlockText, after: BlockText): TextDiff => ({
  before: before.text,
  after: after.text,
  changes: compareBlocks(before, after),
  blockStarts: after.blockStarts ?? [],
  searchBudget: { remaining: maxSearchedLength },
})

/** Compares the texts with line breaks between the blocks. Without them, two words would be read as one. */
function compareBlocks(before: BlockText, after: BlockText): TextChange[] {
  const [old, now] = [separateBlocks(before), separateBlocks(after)]
  let shift = 0
  return readChanges(old.text, now.text).flatMap(({ from, to, insert }) => {
    const start = from + shift
    shift += insert.length - (to - from)
    const change = {
      from: old.offsetOf(from),
      to: old.offsetOf(to),
      insert: after.text.slice(now.offsetOf(start), now.offsetOf(start + insert.length)),
    }
    return change.insert || change.from < change.to ? [change] : []
  })
}

/** `offsetOf` maps positions in the result to offsets in the original text. Call it in ascending order. */
function separateBlocks({ text, blockStarts = [] }: BlockText) {
  const starts = [...new Set(blockStarts)]
  let passed = 0
  return {
    text: [text.slice(0, starts[0]), ...starts.map((start, index) => text.slice(start, starts[index + 1]))].join('\n'),
    offsetOf(position: number): number {
      while ((starts[passed] ?? position) + passed < position) passed += 1
      return position - passed
    },
  }
}

/** A single insertion or deletion is taken as it is: comparing words could match equal words elsewhere. */
function readChanges(before: string, after: string): TextChange[] {
  const replaced = replacedRange(before, after)
  if (!replaced.insert || replaced.from === replaced.to) return [alignToWordStart(replaced, before)]
  return wordChanges(before, after, { remaining: maxComparisons }, maxComparedByWord).flatMap(({ from, to, insert }) =>
    narrowToLines({ position: from, removed: before.slice(from, to), added: insert }),
  )
}

/** Shifts a change to the start of a word: deleting "Two " from "Two Three" must not count as deleting "wo T". */
function alignToWordStart(change: TextChange, text: string): TextChange {
  const { from, to, insert } = change
  const changedText = insert || text.slice(from, to)
  let shift = 0
  while (shift < changedText.length && hasLetters(text.charAt(from - shift - 1))) {
    if (text.charAt(from - shift - 1) !== changedText.charAt(changedText.length - shift - 1)) return change
    shift += 1
  }
  return {
    from: from - shift,
    to: to - shift,
    insert: insert && changedText.slice(changedText.length - shift) + changedText.slice(0, -shift || undefined),
  }
}

export function followPassage({ now, past }: Passage, diff: TextDiff): Passage {
  if (diff.before === diff.after) return { now, past }
  const moved = now && moveAnchor(now, diff)
  const states = now ? [...past, now] : past
  const anchor = findRestoredText(states, diff, moved) ?? (moved && includeTypedText(now, moved, diff))
  if (anchor?.quote === now?.quote) return { now: anchor, past }
  return { now: anchor, past: trimPast(states.filter(({ quote }) => quote !== anchor?.quote)) }
}

function trimPast(past: readonly CommentAnchor[]): CommentAnchor[] {
  let remaining = maxPastLength
  const first = past.findLastIndex(({ quote }, index) => {
    remaining -= quote.length + 2 * ANCHOR_CONTEXT_LENGTH
    return remaining < 0 && index < past.length - 1
  })
  return past.slice(first + 1)
}

/** The anchor for a new range. null if the range is blank, or has lost all its letters. */
export function anchorAt(anchor: CommentAnchor, text: string, { start, end }: TextRange): CommentAnchor | null {
  const passage = trimPassage(text, start, Math.min(end, start + maxPassage))
  if (!passage.quote || (hasLetters(anchor.quote) && !hasLetters(passage.quote))) return null
  return { ...anchor, ...passage }
}

const hasLetters = (text: string) => /[\p{L}\p{N}]/u.test(text)

function moveAnchor(anchor: CommentAnchor, { before, after, changes }: TextDiff): CommentAnchor | null {
  const { start } = anchor
  const end = start + anchor.quote.length
  const range = { start, end }
  let shift = 0
  for (const [index, change] of changes.entries()) {
    if (change.from >= end) break
    const growth = change.insert.length - (change.to - change.from)
    if (change.to > start) {
      const bounds = { start: changes[index - 1]?.to ?? 0, end: changes[index + 1]?.from ?? before.length }
      const { from, to, insert } = moveOutOfPassage({ start, end }, change, before, bounds)
      if (from >= end) break
      if (to <= start) range.start += growth
      else if (from <= start && to >= end && (!insert || from < start || to > end)) return null
      else if (from < start) range.start = from + shift + insert.length
      if (to > end) range.end = from + shift
      else range.end += growth
    } else {
      range.start += growth
      range.end += growth
    }
    shift += growth
  }
  return anchorAt(anchor, after, range)
}

/**
 * Texts are saved while an author types a passage anew. What is typed at its end belongs to it until the sentence or the
 * block ends, or a change reaches beyond the passage. Others may write elsewhere in the text.
 */
function includeTypedText(
  now: CommentAnchor,
  moved: CommentAnchor,
  { before, after, changes, blockStarts }: TextDiff,
): CommentAnchor {
  const end = now.start + now.quote.length
  const next = end + before.slice(end).search(/[^ ]|$/)
  const changesUpToNext = changes.filter(({ from }) => from <= next)
  const isWithin = changesUpToNext.every(({ from, to }) => to <= now.start || (from >= now.start && to <= next))
  const isEndReplaced = changes.some(({ from, to }) => from < end && to >= end)
  if (!isWithin || !(isEndReplaced || now.isBeingTyped)) return { ...moved, isBeingTyped: undefined }
  const typedFrom = moved.start + moved.quote.length
  const typedTo = changesUpToNext.reduce((offset, { from, to, insert }) => offset + insert.length - (to - from), next)
  const blockEnd = blockStarts.find((start) => start >= typedFrom) ?? after.length
  const [sentence = ''] =
    /^.*?(?:[.!?](?=\s|$)|[。！？]|$)/m.exec(after.slice(typedFrom, Math.min(typedTo, blockEnd))) ?? []
  const passage = anchorAt(moved, after, { start: moved.start, end: typedFrom + sentence.length }) ?? moved
  return { ...passage, isBeingTyped: /[.!?。！？]$/.test(passage.quote) ? undefined : true }
}

/**
 * If the same text stands beside the passage, a change is ambiguous: either of the two may be the new or the deleted
 * one. Then this moves the change out of the passage, unless another change is in the way (`bounds`).
 */
function moveOutOfPassage({ start, end }: TextRange, change: TextChange, text: string, bounds: TextRange): TextChange {
  const { from, to, insert } = change
  if (from === to && start < from && from < end) {
    const [head, tail] = [text.slice(start, from), text.slice(from, end)]
    if (start >= bounds.start && (head + insert).endsWith(head)) {
      return { from: start, to: start, insert: (head + insert).slice(0, insert.length) }
    }
    if (end <= bounds.end && (insert + tail).startsWith(tail)) {
      return { from: end, to: end, insert: (insert + tail).slice(tail.length) }
    }
  }
  if (!insert && from <= start && to >= end) {
    const [beforeEnd, afterStart] = [to - start, end - from]
    // Users delete whole words, sentences or lines, so both candidates must follow the same character.
    const isEquallyLikely = (offset: number) => ['', '\n', text.charAt(from - 1)].includes(text.charAt(offset - 1))
    if (
      isEquallyLikely(from - beforeEnd) &&
      from - beforeEnd >= bounds.start &&
      text.slice(from - beforeEnd, from) === text.slice(start, to)
    ) {
      return { from: from - beforeEnd, to: start, insert }
    }
    if (
      isEquallyLikely(end) &&
      to + afterStart <= bounds.end &&
      text.slice(from, end) === text.slice(to, to + afterStart)
    ) {
      return { from: end, to: to + afterStart, insert }
    }
  }
  return change
}

/** Finds deleted text of the passage that was inserted again. The result must contain `moved`, what is left of it. */
function findRestoredText(
  earlierStates: readonly CommentAnchor[],
  { after, changes, searchBudget }: TextDiff,
  moved: CommentAnchor | null,
): CommentAnchor | null {
  const longerStates = earlierStates.filter(({ quote }) => quote.length > (moved?.quote.length ?? 0))
  longerStates.sort((one, next) => next.quote.length - one.quote.length)
  const last = earlierStates.at(-1)
  let shift = 0
  for (const { from, to, insert } of changes) {
    const pos = from + shift
    shift += insert.length - (to - from)
    if (!insert) continue
    for (const anchor of longerStates) {
      const before = anchor.prefix.slice(-contextLength)
      const quoteInContext = before + anchor.quote + anchor.suffix.slice(0, contextLength)
      const { length } = quoteInContext
      const range = { start: Math.max(0, pos - length), end: pos + insert.length + length }
      const found = findIn(after, quoteInContext, range, anchor.start - before.length, searchBudget)
      const start = found + before.length
      const end = start + anchor.quote.length
      if (found === -1 || start >= pos + insert.length || end <= pos) continue
      if (!moved || (start <= moved.start && end >= moved.end)) return anchorAt(anchor, after, { start, end })
    }
    // The passage may have been cut and pasted elsewhere.
    const pastedAt = last && !moved ? insert.indexOf(last.quote) : -1
    if (!last || pastedAt === -1) continue
    const isWholeInsertion = insert.trim() === last.quote && last.quote.length > 2
    if (!isWholeInsertion && readWords(last.quote).length < 3) continue
    return anchorAt(last, after, { start: pos + pastedAt, end: pos + pastedAt + last.quote.length })
  }
  return null
}

/** Tries the old offset first. -1: not found, or out of budget. */
function findIn(
  text: string,
  passage: string,
  { start, end }: TextRange,
  oldStart: number,
  searchBudget: TextDiff['searchBudget'],
): number {
  if (oldStart >= start && oldStart + passage.length <= end && text.startsWith(passage, oldStart)) return oldStart
  searchBudget.remaining -= end - start
  if (searchBudget.remaining < 0) return -1
  const found = text.slice(start, end).indexOf(passage)
  return found === -1 ? -1 : start + found
}
