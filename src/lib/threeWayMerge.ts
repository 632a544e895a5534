import { replacedRange } from './replacedRange'
import { type DiffBudget, findCommonSubsequence, type TextChange, wordChanges } from './textChanges'
import { gapBetween, spacedWords, wordsIn } from './textWords'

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
const inOnePiece = /[\s\S]+/g

export const mergeTexts = (base: string, own: string, other: string, writing?: MergeHints): string =>
  getMergedText(mergeTextPieces(base, own, other, writing))

export const getMergedText = ({ pieces }: TextMerge) => pieces.map(({ text }) => text).join('')

export function mergeTextPieces(base: string, own: string, other: string, writing: MergeHints = {}): TextMerge {
  // The longest version that has arrived is the real merge base.
  const arrived = writing.sent?.filter((text) => hasArrived(text, base, other, writing)) ?? []
  const start = arrived.reduce((most, text) => (text.length >= most.length ? text : most), arrived[0] ?? base)
  const effort: DiffBudget = { left: maxComparisons }
  const [mine, theirs] = apart(start, changesOf(start, own, effort), changesOf(start, other, effort))
  const merged: TextMerge = { pieces: [], clashes: [] }
  const at = { base: 0, own: 0, other: 0 }
  while (mine.length + theirs.length > 0) {
    const range = takeChangedRange(start, mine, theirs)
    const kept = start.slice(at.base, range.from)
    merged.pieces.push({ text: kept, ...at })
    at.own += kept.length
    at.other += kept.length
    const before = start.slice(range.from, range.to)
    const written = {
      own: own.slice(at.own, at.own + before.length + range.grown.own),
      other: other.slice(at.other, at.other + before.length + range.grown.other),
    }
    const place = { ...at, base: range.from }
    if (range.isSpared) merged.pieces.push({ text: before, ...(written.own ? { own: at.own } : { other: at.other }) })
    else mergeRange(merged, before, { ...written, at: place, writing, effort })
    at.base = range.to
    at.own += written.own.length
    at.other += written.other.length
  }
  merged.pieces.push({ text: start.slice(at.base), ...at })
  return { ...merged, pieces: inRow(merged.pieces.filter(({ text }) => text)) }
}

/** `other` contains all words of `text` in their order, and `base` doesn't. */
function hasArrived(text: string, base: string, other: string, { isTyped }: MergeHints): boolean {
  const words = wordsIn(text)
  function isIn(later: string, isBegun: (word: string, own: string) => boolean): boolean {
    const others = wordsIn(later)
    let at = 0
    return words.every((own) => {
      while (at < others.length && !isBegun(others[at] as string, own)) at += 1
      at += 1
      return at <= others.length
    })
  }
  const isSameWord = (word: string, own: string) => word === own || (word.startsWith(own) && !!isTyped?.(word, own))
  return isIn(other, isSameWord) && !isIn(base, (word, own) => word.startsWith(own))
}

function changesOf(base: string, text: string, effort: DiffBudget): TextChange[] {
  return base === text ? [] : wordChanges(base, text, effort, maxByWordLength)
}

interface Change extends TextChange {
  /** A space that one side removed and the other typed next to. It stays. */
  isSpared?: boolean
}

/** Marks removed spaces that stay. Reduces both sides' changes of one word to the letters that they inserted. */
function apart(base: string, mine: readonly TextChange[], theirs: readonly TextChange[]): [Change[], Change[]] {
  function spare(changes: readonly TextChange[], others: readonly TextChange[]): Change[] {
    return changes.map((change) => {
      const { from, to, insert } = change
      const isSpace = !insert && !base.slice(from, to).trim()
      return isSpace && others.some((other) => other.insert && other.from <= to && from <= other.to)
        ? { ...change, isSpared: true }
        : change
    })
  }
  const [own, other] = [spare(mine, theirs), spare(theirs, mine)]
  for (const [index, change] of own.entries()) {
    const at = other.findIndex(({ from, to }) => from === change.from && to === change.to)
    const letters = [change, other[at]].map((one) => one && lettersIn(base, one))
    if (!letters[0] || !letters[1] || letters[0].from === letters[1].from) continue
    own[index] = letters[0]
    other[at] = letters[1]
  }
  return [own, other]
}

/** null unless the change only inserts letters into a word. Digits aren't merged: they would give a third number. */
function lettersIn(base: string, { from, to, insert }: TextChange): TextChange | null {
  const word = base.slice(from, to)
  const inWord = replacedRange(word, insert)
  if (!/^\p{L}+$/u.test(word) || inWord.from < inWord.to || !/^\p{L}+$/u.test(inWord.insert)) return null
  return { from: from + inWord.from, to: from + inWord.to, insert: inWord.insert }
}

interface ChangedRange {
  from: number
  to: number
  /** Length that each text gained in this range. */
  grown: { own: number; other: number }
  isSpared: boolean
}

/** Removes the next changed range from `mine` and `theirs`, together with all changes that overlap it. */
function takeChangedRange(base: string, mine: Change[], theirs: Change[]): ChangedRange {
  const isBefore = (a: TextChange, b: TextChange) => a.from < b.from || (a.from === b.from && a.to <= b.to)
  const first = [mine[0], theirs[0]].reduce((a, b) => (!b || (a && isBefore(a, b)) ? a : b)) as Change
  const range: ChangedRange = {
    from: first.from,
    to: first.to,
    grown: { own: 0, other: 0 },
    isSpared: !!first.isSpared,
  }
  // Text added to the last line overlaps the removal of that line.
  let reach = range.to

  function take(changes: Change[], whose: 'own' | 'other'): boolean {
    const next = changes[0]
    const isHere = next && (next.from < reach || (next.from === range.from && next.to === range.from))
    if (!isHere) return false
    changes.shift()
    if (next !== first) range.isSpared = false
    range.to = Math.max(range.to, next.to)
    range.grown[whose] += next.insert.length - (next.to - next.from)
    const isLastLine = !next.insert && next.to === base.length && base[next.from] === '\n'
    reach = Math.max(reach, next.to + (isLastLine ? 1 : 0))
    return true
  }

  while (take(mine, 'own') || take(theirs, 'other'));
  return range
}

interface Written {
  own: string
  other: string
  /** Where the range begins in each text. */
  at: { base: number; own: number; other: number }
  writing: MergeHints
  effort: DiffBudget
}

function mergeRange({ pieces, clashes }: TextMerge, before: string, written: Written): void {
  const { own, other, at } = written
  const [mine, theirs] = [
    { text: own, own: at.own },
    { text: other, other: at.other },
  ]
  if (own === other) pieces.push(...changedIn(before, own, at, ['own', 'other']))
  else if (own === before) pieces.push(...changedIn(before, other, at, ['other']))
  else if (other === before) pieces.push(...changedIn(before, own, at, ['own']))
  // One side removed what the other edited: the edit wins.
  else if (!own.trim() || !other.trim()) pieces.push(other.trim() ? theirs : mine)
  else {
    const together = mergeInsertions(written)
    if (together.isClash) clashes.push(before)
    for (const piece of together.pieces) pieces.push(piece)
  }
}

/** For a range that one side changed, or both alike. Unchanged characters at its ends keep their base position. */
function changedIn(
  before: string,
  after: string,
  at: Written['at'],
  writers: readonly ('own' | 'other')[],
): MergedPiece[] {
  const { from, to, insert } = replacedRange(before, after)
  const written: MergedPiece = { text: insert }
  const behind = { base: at.base + to, own: at.own + to, other: at.other + to }
  for (const writer of writers) {
    written[writer] = at[writer] + from
    behind[writer] += after.length - before.length
  }
  return [{ text: before.slice(0, from), ...at }, written, { text: before.slice(to), ...behind }]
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
function mergeInsertions({ own, other, at, writing, effort }: Written): { pieces: MergedPiece[]; isClash: boolean } {
  const isEnded = own.endsWith('\n') && other.endsWith('\n')
  const usualParts = /\n/.test(own + other) ? (isEnded ? /[^\n]*\n+/g : /\n*[^\n]+|\n+$/g) : spacedWords
  const parts = own.length + other.length > maxInPlace ? inOnePiece : usualParts
  function readParts(written: string, whose: 'own' | 'other'): Part[] {
    const end = written.trimEnd().length
    return Array.from(written.matchAll(parts), ({ 0: text, index: from }, index) => {
      const isLast = from + text.trimEnd().length >= end
      const content = text.trim()
      return {
        text,
        content,
        word: content.replace(trailingPunctuation, ''),
        isLast,
        index,
        [whose]: at[whose] + from,
      }
    })
  }
  const [mine, theirs] = [readParts(own, 'own'), readParts(other, 'other')]
  const pairs = findCommonSubsequence(mine, theirs, effort, (one, next) => isSame(one, next, writing)) ?? []
  const isOneText = isSameText({ own, other }, mine, theirs, pairs)
  const common: [own?: Part, other?: Part][] = isOneText ? pairs : []
  const paired = new Set(common.flat())
  const elsewhere = new Map<string, number>()
  for (const part of theirs) {
    if (!paired.has(part)) elsewhere.set(part.word, (elsewhere.get(part.word) ?? 0) + 1)
  }
  const isTheirsAlone = [...elsewhere.keys()].some(Boolean)
  /** Words that both texts have are kept once, in whatever order. */
  function isNew({ word }: Part): boolean {
    const count = isOneText ? elsewhere.get(word) : 0
    if (count) elsewhere.set(word, count - 1)
    return !count
  }
  const added = new Set(mine.filter((part) => !paired.has(part) && isNew(part)))
  const merged: Part[][] = []
  let [index, stand] = [0, 0]
  for (const [one, next] of [...common, []]) {
    const [end, stop] = [one?.index ?? mine.length, next?.index ?? theirs.length]
    merged.push(
      inOrder(
        mine.slice(index, end).filter((part) => added.has(part)),
        theirs.slice(stand, stop),
      ),
    )
    if (one && next)
      merged.push([
        one.text === next.text ? { ...one, ...next } : one.content.length > next.content.length ? one : next,
      ])
    ;[index, stand] = [end + 1, stop + 1]
  }
  return {
    pieces: merged.flat().map(({ text, own, other }) => ({ text, own, other })),
    isClash: isTheirsAlone && [...added].some(({ content }) => content),
  }
}

const trailingPunctuation = /(?<=[\p{L}\p{N}])[^\p{L}\p{N}]+$/u

/**
 * Whether two insertions are states of one text: at least half of the shorter one is in both. Single lines that begin
 * alike and then differ on both sides are two texts.
 */
function isSameText(
  { own, other }: Pick<Written, 'own' | 'other'>,
  mine: readonly Part[],
  theirs: readonly Part[],
  pairs: readonly (readonly [own: Part, other: Part])[],
): boolean {
  const paired = new Set(pairs.flat())
  const [ownWords, otherWords] = [new Set(mine.map(({ word }) => word)), new Set(theirs.map(({ word }) => word))]
  const isInBoth = (part: Part) => paired.has(part) || (ownWords.has(part.word) && otherWords.has(part.word))
  const countWords = (list: readonly Part[]) => list.filter((part) => /[\p{L}\p{N}]/u.test(part.content)).length
  const shared = countWords(mine.filter(isInBoth))
  const isHalf = shared > 0 && 2 * shared >= Math.min(countWords(mine), countWords(theirs))
  const isAlone = (part: Part | undefined) => !!part && !isInBoth(part)
  const behind = (parts: readonly Part[], part: Part | undefined) => parts[part ? part.index + 1 : 0]
  const isForked = [[], ...pairs].some(([one, next]) => isAlone(behind(mine, one)) && isAlone(behind(theirs, next)))
  return isHalf && (/\n/.test(own + other) || own.startsWith(other) || other.startsWith(own) || !isForked)
}

/** Continued words come first, then new words, then new lines. */
function inOrder(own: readonly Part[], other: readonly Part[]): Part[] {
  const rankOf = ([first]: readonly Part[]) =>
    /^\n/.exec(first?.text ?? '') ? 2 : /^\s/.test(first?.text ?? '') ? 1 : 0
  return rankOf(own) < rankOf(other) ? [...own, ...other] : [...other, ...own]
}

/** Equal, or one continues the other: with punctuation, or as the same user's incomplete word. */
function isSame(own: Part, other: Part, { isTyped }: MergeHints): boolean {
  if (own.word === other.word) return true
  const [half, whole] = own.content.length < other.content.length ? [own, other] : [other, own]
  if (!half.content || !whole.content.startsWith(half.content)) return false
  if (!gapBetween(half.content, whole.content.slice(half.content.length))) return true
  if (!half.isLast || !isTyped) return false
  const start = half.content.length - (half.content.split(/\s/).at(-1)?.length ?? 0)
  const wordIn = ({ content }: Part) => /^\S*/.exec(content.slice(start))?.[0] ?? ''
  return isTyped(wordIn(other), wordIn(own))
}

/** Adds spaces between words that didn't stand next to each other in either text. */
function inRow(pieces: readonly MergedPiece[]): MergedPiece[] {
  let last: MergedPiece | undefined
  return pieces.flatMap((piece) => {
    const isNext = (whose: 'own' | 'other') =>
      last?.[whose] !== undefined && last[whose] + last.text.length === piece[whose]
    const gap = last && !isNext('own') && !isNext('other') ? gapBetween(last.text, piece.text) : ''
    last = piece
    return gap ? [{ text: gap }, piece] : [piece]
  })
}
