import { replacedRange } from './replacedRange'
import { type DiffBudget, findCommonSubsequence, type TextChange, wordChanges } from './textChanges'
import { getSeparator, spacedWords, splitWords } from './textWords'

/*
 * Merges two edits of one plain text: a title, a description or Markdown. Changes in different places are both applied.
 * Text that both inserted at the same place is put one behind the other; text that both wrote is kept once.
 */

/** What the caller knows about the authors of the two texts. */
export interface MergeHints {
  /** Earlier versions of `own` that were sent to the server, and which `other` may contain. */
  sent?: readonly string[]
  /**
   * Whether `word` of the other text is an earlier or later state of `own`, typed by the same user. If so, only the
   * longer one is kept. Otherwise they are two words.
   */
  isTyped?(word: string, own: string): boolean
}

/** A part of the merged text, with its position in each source that contains it. */
export interface MergedPiece {
  text: string
  base?: number
  own?: number
  other?: number
}

export interface TextMerge {
  pieces: MergedPiece[]
  /** The base text, often empty, of each place where both sides wrote something different. */
  clashes: string[]
}

/** Limits for the comparison by word, so that it never blocks the server: length of a changed line, comparisons. */
const maxByWordLength = 60_000
const maxComparisons = 600_000
/** Longer insertions at the same place, in characters of both, aren't compared: each is kept as a whole. */
const maxInPlace = 500_000
const wholeText = /[\s\S]+/g

export const mergeTexts = (base: string, own: string, other: string, hints?: MergeHints): string =>
  getMergedText(mergeTextPieces(base, own, other, hints))

export const getMergedText = ({ pieces }: TextMerge) => pieces.map(({ text }) => text).join('')

export function mergeTextPieces(base: string, own: string, other: string, hints: MergeHints = {}): TextMerge {
  // The longest version that has arrived is the real merge base.
  const arrived = hints.sent?.filter((text) => hasArrived(text, base, other, hints)) ?? []
  const mergeBase = arrived.reduce((most, text) => (text.length >= most.length ? text : most), arrived[0] ?? base)
  const budget: DiffBudget = { remaining: maxComparisons }
  const [mine, theirs] = refine(mergeBase, findChanges(mergeBase, own, budget), findChanges(mergeBase, other, budget))
  const merged: TextMerge = { pieces: [], clashes: [] }
  const positions = { base: 0, own: 0, other: 0 }
  while (mine.length + theirs.length > 0) {
    const range = takeChangedRange(mergeBase, mine, theirs)
    const kept = mergeBase.slice(positions.base, range.from)
    merged.pieces.push({ text: kept, ...positions })
    positions.own += kept.length
    positions.other += kept.length
    const before = mergeBase.slice(range.from, range.to)
    const rangeTexts = {
      own: own.slice(positions.own, positions.own + before.length + range.growth.own),
      other: other.slice(positions.other, positions.other + before.length + range.growth.other),
    }
    const rangeStart = { ...positions, base: range.from }
    if (range.isKeptSpace)
      merged.pieces.push({ text: before, ...(rangeTexts.own ? { own: positions.own } : { other: positions.other }) })
    else mergeRange(merged, before, { ...rangeTexts, positions: rangeStart, hints, budget })
    positions.base = range.to
    positions.own += rangeTexts.own.length
    positions.other += rangeTexts.other.length
  }
  merged.pieces.push({ text: mergeBase.slice(positions.base), ...positions })
  return { ...merged, pieces: addMissingSpaces(merged.pieces.filter(({ text }) => text)) }
}

/** `other` contains all words of `text` in their order, and `base` doesn't. */
function hasArrived(text: string, base: string, other: string, { isTyped }: MergeHints): boolean {
  const words = splitWords(text)
  function isIn(later: string, isMatch: (word: string, own: string) => boolean): boolean {
    const others = splitWords(later)
    let index = 0
    return words.every((own) => {
      while (index < others.length && !isMatch(others[index] as string, own)) index += 1
      index += 1
      return index <= others.length
    })
  }
  const isSameWord = (word: string, own: string) => word === own || (word.startsWith(own) && !!isTyped?.(word, own))
  return isIn(other, isSameWord) && !isIn(base, (word, own) => word.startsWith(own))
}

function findChanges(base: string, text: string, budget: DiffBudget): TextChange[] {
  return base === text ? [] : wordChanges(base, text, budget, maxByWordLength)
}

interface Change extends TextChange {
  /** A space that one side removed and the other typed next to. It stays. */
  isKeptSpace?: boolean
}

/** Marks removed spaces that stay. Reduces both sides' changes of one word to the letters that they inserted. */
function refine(base: string, mine: readonly TextChange[], theirs: readonly TextChange[]): [Change[], Change[]] {
  function markKeptSpaces(changes: readonly TextChange[], others: readonly TextChange[]): Change[] {
    return changes.map((change) => {
      const { from, to, insert } = change
      const isSpace = !insert && !base.slice(from, to).trim()
      return isSpace && others.some((other) => other.insert && other.from <= to && from <= other.to)
        ? { ...change, isKeptSpace: true }
        : change
    })
  }
  const [own, other] = [markKeptSpaces(mine, theirs), markKeptSpaces(theirs, mine)]
  for (const [index, change] of own.entries()) {
    const otherIndex = other.findIndex(({ from, to }) => from === change.from && to === change.to)
    const letters = [change, other[otherIndex]].map((one) => one && findInsertedLetters(base, one))
    if (!letters[0] || !letters[1] || letters[0].from === letters[1].from) continue
    own[index] = letters[0]
    other[otherIndex] = letters[1]
  }
  return [own, other]
}

/** null unless the change only inserts letters into a word. Digits aren't merged: they would give a third number. */
function findInsertedLetters(base: string, { from, to, insert }: TextChange): TextChange | null {
  const word = base.slice(from, to)
  const inWord = replacedRange(word, insert)
  if (!/^\p{L}+$/u.test(word) || inWord.from < inWord.to || !/^\p{L}+$/u.test(inWord.insert)) return null
  return { from: from + inWord.from, to: from + inWord.to, insert: inWord.insert }
}

interface ChangedRange {
  from: number
  to: number
  /** Length that each text gained in this range. */
  growth: { own: number; other: number }
  isKeptSpace: boolean
}

/** Removes the next changed range from `mine` and `theirs`, together with all changes that overlap it. */
function takeChangedRange(base: string, mine: Change[], theirs: Change[]): ChangedRange {
  const isBefore = (a: TextChange, b: TextChange) => a.from < b.from || (a.from === b.from && a.to <= b.to)
  const first = [mine[0], theirs[0]].reduce((a, b) => (!b || (a && isBefore(a, b)) ? a : b)) as Change
  const range: ChangedRange = {
    from: first.from,
    to: first.to,
    growth: { own: 0, other: 0 },
    isKeptSpace: !!first.isKeptSpace,
  }
  // Text added to the last line overlaps the removal of that line.
  let overlapEnd = range.to

  function takeOverlapping(changes: Change[], side: 'own' | 'other'): boolean {
    const next = changes[0]
    const isHere = next && (next.from < overlapEnd || (next.from === range.from && next.to === range.from))
    if (!isHere) return false
    changes.shift()
    if (next !== first) range.isKeptSpace = false
    range.to = Math.max(range.to, next.to)
    range.growth[side] += next.insert.length - (next.to - next.from)
    const isLastLine = !next.insert && next.to === base.length && base[next.from] === '\n'
    overlapEnd = Math.max(overlapEnd, next.to + (isLastLine ? 1 : 0))
    return true
  }

  while (takeOverlapping(mine, 'own') || takeOverlapping(theirs, 'other'));
  return range
}

interface RangeTexts {
  own: string
  other: string
  /** Where the range begins in each text. */
  positions: { base: number; own: number; other: number }
  hints: MergeHints
  budget: DiffBudget
}

function mergeRange({ pieces, clashes }: TextMerge, before: string, rangeTexts: RangeTexts): void {
  const { own, other, positions } = rangeTexts
  const [mine, theirs] = [
    { text: own, own: positions.own },
    { text: other, other: positions.other },
  ]
  if (own === other) pieces.push(...createPieces(before, own, positions, ['own', 'other']))
  else if (own === before) pieces.push(...createPieces(before, other, positions, ['other']))
  else if (other === before) pieces.push(...createPieces(before, own, positions, ['own']))
  // One side removed what the other edited: the edit wins.
  else if (!own.trim() || !other.trim()) pieces.push(other.trim() ? theirs : mine)
  else {
    const insertions = mergeInsertions(rangeTexts)
    if (insertions.isClash) clashes.push(before)
    for (const piece of insertions.pieces) pieces.push(piece)
  }
}

/** For a range that one side changed, or both alike. Unchanged characters at its ends keep their base position. */
function createPieces(
  before: string,
  after: string,
  positions: RangeTexts['positions'],
  sides: readonly ('own' | 'other')[],
): MergedPiece[] {
  const { from, to, insert } = replacedRange(before, after)
  const changed: MergedPiece = { text: insert }
  const endPositions = { base: positions.base + to, own: positions.own + to, other: positions.other + to }
  for (const side of sides) {
    changed[side] = positions[side] + from
    endPositions[side] += after.length - before.length
  }
  return [{ text: before.slice(0, from), ...positions }, changed, { text: before.slice(to), ...endPositions }]
}

/** A word with the space before it, or a whole line if the insertion has several. */
interface Part extends MergedPiece {
  content: string
  /** `content` without punctuation at its end. */
  word: string
  index: number
  /** The last part of its text, which may be an incomplete word. */
  isLast: boolean
}

/**
 * Merges two insertions at the same place. If they share most of their words, they are two states of one text, often
 * sent by the same user from another window, and are merged word by word. Otherwise one follows the other as a whole.
 */
function mergeInsertions({ own, other, positions, hints, budget }: RangeTexts): {
  pieces: MergedPiece[]
  isClash: boolean
} {
  const isEnded = own.endsWith('\n') && other.endsWith('\n')
  const defaultPattern = /\n/.test(own + other) ? (isEnded ? /[^\n]*\n+/g : /\n*[^\n]+|\n+$/g) : spacedWords
  const partPattern = own.length + other.length > maxInPlace ? wholeText : defaultPattern
  function readParts(insertion: string, side: 'own' | 'other'): Part[] {
    const end = insertion.trimEnd().length
    return Array.from(insertion.matchAll(partPattern), ({ 0: text, index: from }, index) => {
      const isLast = from + text.trimEnd().length >= end
      const content = text.trim()
      return {
        text,
        content,
        word: content.replace(trailingPunctuation, ''),
        isLast,
        index,
        [side]: positions[side] + from,
      }
    })
  }
  const [mine, theirs] = [readParts(own, 'own'), readParts(other, 'other')]
  const pairs = findCommonSubsequence(mine, theirs, budget, (one, next) => isSamePart(one, next, hints)) ?? []
  const isOneText = isSameText({ own, other }, mine, theirs, pairs)
  const common: [own?: Part, other?: Part][] = isOneText ? pairs : []
  const paired = new Set(common.flat())
  const unpairedWords = new Map<string, number>()
  for (const part of theirs) {
    if (!paired.has(part)) unpairedWords.set(part.word, (unpairedWords.get(part.word) ?? 0) + 1)
  }
  const hasUnpairedWords = [...unpairedWords.keys()].some(Boolean)
  /** Words that both texts have are kept once, in whatever order. */
  function isNew({ word }: Part): boolean {
    const count = isOneText ? unpairedWords.get(word) : 0
    if (count) unpairedWords.set(word, count - 1)
    return !count
  }
  const added = new Set(mine.filter((part) => !paired.has(part) && isNew(part)))
  const merged: Part[][] = []
  let [index, otherIndex] = [0, 0]
  for (const [one, next] of [...common, []]) {
    const [end, otherEnd] = [one?.index ?? mine.length, next?.index ?? theirs.length]
    merged.push(
      orderParts(
        mine.slice(index, end).filter((part) => added.has(part)),
        theirs.slice(otherIndex, otherEnd),
      ),
    )
    if (one && next)
      merged.push([
        one.text === next.text ? { ...one, ...next } : one.content.length > next.content.length ? one : next,
      ])
    ;[index, otherIndex] = [end + 1, otherEnd + 1]
  }
  return {
    pieces: merged.flat().map(({ text, own, other }) => ({ text, own, other })),
    isClash: hasUnpairedWords && [...added].some(({ content }) => content),
  }
}

const trailingPunctuation = /(?<=[\p{L}\p{N}])[^\p{L}\p{N}]+$/u

/** At least half of the shorter one is in both. Lines that begin alike and then differ on both sides are two texts. */
function isSameText(
  { own, other }: Pick<RangeTexts, 'own' | 'other'>,
  mine: readonly Part[],
  theirs: readonly Part[],
  pairs: readonly (readonly [own: Part, other: Part])[],
): boolean {
  const paired = new Set(pairs.flat())
  const [ownWords, otherWords] = [new Set(mine.map(({ word }) => word)), new Set(theirs.map(({ word }) => word))]
  const isInBoth = (part: Part) => paired.has(part) || (ownWords.has(part.word) && otherWords.has(part.word))
  const countWords = (list: readonly Part[]) => list.filter((part) => /[\p{L}\p{N}]/u.test(part.content)).length
  const shared = countWords(mine.filter(isInBoth))
  const isHalfShared = shared > 0 && 2 * shared >= Math.min(countWords(mine), countWords(theirs))
  const isUnshared = (part: Part | undefined) => !!part && !isInBoth(part)
  const getPartAfter = (parts: readonly Part[], part: Part | undefined) => parts[part ? part.index + 1 : 0]
  const isForked = [[], ...pairs].some(
    ([one, next]) => isUnshared(getPartAfter(mine, one)) && isUnshared(getPartAfter(theirs, next)),
  )
  return isHalfShared && (/\n/.test(own + other) || own.startsWith(other) || other.startsWith(own) || !isForked)
}

/** Continued words come first, then new words, then new lines. */
function orderParts(own: readonly Part[], other: readonly Part[]): Part[] {
  const rankOf = ([first]: readonly Part[]) =>
    /^\n/.exec(first?.text ?? '') ? 2 : /^\s/.test(first?.text ?? '') ? 1 : 0
  return rankOf(own) < rankOf(other) ? [...own, ...other] : [...other, ...own]
}

/** Equal, or one continues the other: with punctuation, or as the same user's incomplete word. */
function isSamePart(own: Part, other: Part, { isTyped }: MergeHints): boolean {
  if (own.word === other.word) return true
  const [shorter, longer] = own.content.length < other.content.length ? [own, other] : [other, own]
  if (!shorter.content || !longer.content.startsWith(shorter.content)) return false
  if (!getSeparator(shorter.content, longer.content.slice(shorter.content.length))) return true
  if (!shorter.isLast || !isTyped) return false
  const wordStart = shorter.content.length - (shorter.content.split(/\s/).at(-1)?.length ?? 0)
  const wordIn = ({ content }: Part) => /^\S*/.exec(content.slice(wordStart))?.[0] ?? ''
  return isTyped(wordIn(other), wordIn(own))
}

/** Adds spaces between words that didn't stand next to each other in either text. */
function addMissingSpaces(pieces: readonly MergedPiece[]): MergedPiece[] {
  let last: MergedPiece | undefined
  return pieces.flatMap((piece) => {
    const isNext = (side: 'own' | 'other') =>
      last?.[side] !== undefined && last[side] + last.text.length === piece[side]
    const gap = last && !isNext('own') && !isNext('other') ? getSeparator(last.text, piece.text) : ''
    last = piece
    return gap ? [{ text: gap }, piece] : [piece]
  })
}
