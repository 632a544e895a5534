import { replacedRange } from './replacedRange'
import { type DiffBudget, findCommonSubsequence, type TextChange, wordChanges } from './textChanges'
import { gapBetween, spacedWords, wordsIn } from './textWords'

/*
 * What two people have made of one text, as one text: a title, a description or Markdown. What only one of them has changed is
 * taken from them. What they have written in the same place stands there one behind the other, and what both have written,
 * once.
 */

/** What is known of who has written what. */
export interface MergeHints {
  /** Texts that this writer has sent on the way to the present one, and which may have arrived. */
  sent?: readonly string[]
  /**
   * Whether a word of the other text, which begins like one of the own or goes on from it, was typed by this writer, too:
   * then one of them is half of the other. Somebody else's is another word.
   */
  isTyped?(word: string, own: string): boolean
}

/** A stretch of the joined text, and where it begins in each of the texts that have it. */
export interface MergedPiece {
  text: string
  base?: number
  own?: number
  other?: number
}

export interface TextMerge {
  pieces: MergedPiece[]
  /** Where both have written something else in the same place: what stood there, most often nothing. */
  clashes: string[]
}

/** Of changed lines and of comparisons: beyond either, looking at each word would hold up everybody else. */
const maxByWordLength = 60_000
const maxComparisons = 600_000
/** Where two have written more than this in the same place, in characters, each has written one long word. */
const maxInPlace = 500_000
const inOnePiece = /[\s\S]+/g

export const mergeTexts = (base: string, own: string, other: string, writing?: MergeHints): string =>
  getMergedText(mergeTextPieces(base, own, other, writing))

export const getMergedText = ({ pieces }: TextMerge) => pieces.map(({ text }) => text).join('')

export function mergeTextPieces(base: string, own: string, other: string, writing: MergeHints = {}): TextMerge {
  // Of several, the one that says most: where a word was taken back, the shorter one seems to be there, too.
  const arrived = writing.sent?.filter((text) => hasArrived(text, base, other, writing)) ?? []
  const start = arrived.reduce((most, text) => (text.length >= most.length ? text : most), arrived[0] ?? base)
  const effort: DiffBudget = { left: maxComparisons }
  const [mine, theirs] = apart(start, changesOf(start, own, effort), changesOf(start, other, effort))
  const joined: TextMerge = { pieces: [], clashes: [] }
  const at = { base: 0, own: 0, other: 0 }
  while (mine.length + theirs.length > 0) {
    const stretch = takeStretch(start, mine, theirs)
    const kept = start.slice(at.base, stretch.from)
    joined.pieces.push({ text: kept, ...at })
    at.own += kept.length
    at.other += kept.length
    const before = start.slice(stretch.from, stretch.to)
    const written = {
      own: own.slice(at.own, at.own + before.length + stretch.grown.own),
      other: other.slice(at.other, at.other + before.length + stretch.grown.other),
    }
    const place = { ...at, base: stretch.from }
    if (stretch.isSpared) joined.pieces.push({ text: before, ...(written.own ? { own: at.own } : { other: at.other }) })
    else joinStretch(joined, before, { ...written, at: place, writing, effort })
    at.base = stretch.to
    at.own += written.own.length
    at.other += written.other.length
  }
  joined.pieces.push({ text: start.slice(at.base), ...at })
  return { ...joined, pieces: inRow(joined.pieces.filter(({ text }) => text)) }
}

/** All words of a text stand in the other one, in their order, and not all of them did before. */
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
  /** A space that one of them has taken out, and the other writes beside: it stays. */
  isSpared?: boolean
}

/** Letters that both have put into one word leave its others alone. */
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

/** Digits are no letters: with those of two people, a number says what neither has written. */
function lettersIn(base: string, { from, to, insert }: TextChange): TextChange | null {
  const word = base.slice(from, to)
  const inWord = replacedRange(word, insert)
  if (!/^\p{L}+$/u.test(word) || inWord.from < inWord.to || !/^\p{L}+$/u.test(inWord.insert)) return null
  return { from: from + inWord.from, to: from + inWord.to, insert: inWord.insert }
}

interface Stretch {
  from: number
  to: number
  /** By how much each of the texts is longer there. */
  grown: { own: number; other: number }
  isSpared: boolean
}

/** The next stretch that one of them has changed, with all that the other has changed in it. */
function takeStretch(base: string, mine: Change[], theirs: Change[]): Stretch {
  const isBefore = (a: TextChange, b: TextChange) => a.from < b.from || (a.from === b.from && a.to <= b.to)
  const first = [mine[0], theirs[0]].reduce((a, b) => (!b || (a && isBefore(a, b)) ? a : b)) as Change
  const stretch: Stretch = { from: first.from, to: first.to, grown: { own: 0, other: 0 }, isSpared: !!first.isSpared }
  // Whoever writes on in the last line writes in it, though it is gone.
  let reach = stretch.to

  function take(changes: Change[], whose: 'own' | 'other'): boolean {
    const next = changes[0]
    const isHere = next && (next.from < reach || (next.from === stretch.from && next.to === stretch.from))
    if (!isHere) return false
    changes.shift()
    if (next !== first) stretch.isSpared = false
    stretch.to = Math.max(stretch.to, next.to)
    stretch.grown[whose] += next.insert.length - (next.to - next.from)
    const isLastLine = !next.insert && next.to === base.length && base[next.from] === '\n'
    reach = Math.max(reach, next.to + (isLastLine ? 1 : 0))
    return true
  }

  while (take(mine, 'own') || take(theirs, 'other'));
  return stretch
}

interface Written {
  own: string
  other: string
  /** Where they begin. */
  at: { base: number; own: number; other: number }
  writing: MergeHints
  effort: DiffBudget
}

function joinStretch({ pieces, clashes }: TextMerge, before: string, written: Written): void {
  const { own, other, at } = written
  const [mine, theirs] = [
    { text: own, own: at.own },
    { text: other, other: at.other },
  ]
  if (own === other) pieces.push(...changedIn(before, own, at, ['own', 'other']))
  else if (own === before) pieces.push(...changedIn(before, other, at, ['other']))
  else if (other === before) pieces.push(...changedIn(before, own, at, ['own']))
  // One removed what the other went on with.
  else if (!own.trim() || !other.trim()) pieces.push(other.trim() ? theirs : mine)
  else {
    const together = joinWritten(written)
    if (together.isClash) clashes.push(before)
    for (const piece of together.pieces) pieces.push(piece)
  }
}

/** There is one text, and it may have left some letters alone. */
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

/** A word or sign with the space before it; where somebody has written several lines, one of them. */
interface Part extends MergedPiece {
  said: string
  /** The same without the signs at its end, if there is anything else. */
  words: string
  /** Its place among the parts of its text. */
  index: number
  /** Nothing follows: it may be half a word. */
  isLast: boolean
}

/**
 * Where most of what one has written is in both, it is the same text, which has gone on: most often this writer's own, sent
 * before the page was loaded anew, or by another window. Else one's comes behind the other's, each in one piece, though both
 * may have begun with the same words. Of several lines, those that both have stand there once.
 */
function joinWritten({ own, other, at, writing, effort }: Written): { pieces: MergedPiece[]; isClash: boolean } {
  const isEnded = own.endsWith('\n') && other.endsWith('\n')
  const usualParts = /\n/.test(own + other) ? (isEnded ? /[^\n]*\n+/g : /\n*[^\n]+|\n+$/g) : spacedWords
  const parts = own.length + other.length > maxInPlace ? inOnePiece : usualParts
  function readParts(written: string, whose: 'own' | 'other'): Part[] {
    const end = written.trimEnd().length
    return Array.from(written.matchAll(parts), ({ 0: text, index: from }, index) => {
      const isLast = from + text.trimEnd().length >= end
      const said = text.trim()
      return { text, said, words: said.replace(signsAtEnd, ''), isLast, index, [whose]: at[whose] + from }
    })
  }
  const [mine, theirs] = [readParts(own, 'own'), readParts(other, 'other')]
  const pairs = findCommonSubsequence(mine, theirs, effort, (one, next) => isSame(one, next, writing)) ?? []
  const isOneText = isSameText({ own, other }, mine, theirs, pairs)
  const common: [own?: Part, other?: Part][] = isOneText ? pairs : []
  const paired = new Set(common.flat())
  const elsewhere = new Map<string, number>()
  for (const part of theirs) {
    if (!paired.has(part)) elsewhere.set(part.words, (elsewhere.get(part.words) ?? 0) + 1)
  }
  const isTheirsAlone = [...elsewhere.keys()].some(Boolean)
  /** What is in both counts once, in whatever order. */
  function isNew({ words }: Part): boolean {
    const count = isOneText ? elsewhere.get(words) : 0
    if (count) elsewhere.set(words, count - 1)
    return !count
  }
  const added = new Set(mine.filter((part) => !paired.has(part) && isNew(part)))
  const joined: Part[][] = []
  let [index, stand] = [0, 0]
  for (const [one, next] of [...common, []]) {
    const [end, stop] = [one?.index ?? mine.length, next?.index ?? theirs.length]
    joined.push(
      inOrder(
        mine.slice(index, end).filter((part) => added.has(part)),
        theirs.slice(stand, stop),
      ),
    )
    if (one && next)
      joined.push([one.text === next.text ? { ...one, ...next } : one.said.length > next.said.length ? one : next])
    ;[index, stand] = [end + 1, stop + 1]
  }
  return {
    pieces: joined.flat().map(({ text, own, other }) => ({ text, own, other })),
    isClash: isTheirsAlone && [...added].some(({ said }) => said),
  }
}

const signsAtEnd = /(?<=[\p{L}\p{N}])[^\p{L}\p{N}]+$/u

/**
 * Most of what one has written is in both. Where each goes on in another way behind the same words, two people have begun
 * alike, but for whole lines.
 */
function isSameText(
  { own, other }: Pick<Written, 'own' | 'other'>,
  mine: readonly Part[],
  theirs: readonly Part[],
  pairs: readonly (readonly [own: Part, other: Part])[],
): boolean {
  const paired = new Set(pairs.flat())
  const [said, heard] = [new Set(mine.map(({ words }) => words)), new Set(theirs.map(({ words }) => words))]
  const isInBoth = (part: Part) => paired.has(part) || (said.has(part.words) && heard.has(part.words))
  const countWords = (list: readonly Part[]) => list.filter((part) => /[\p{L}\p{N}]/u.test(part.said)).length
  const shared = countWords(mine.filter(isInBoth))
  const isHalf = shared > 0 && 2 * shared >= Math.min(countWords(mine), countWords(theirs))
  const isAlone = (part: Part | undefined) => !!part && !isInBoth(part)
  const behind = (parts: readonly Part[], part: Part | undefined) => parts[part ? part.index + 1 : 0]
  const isForked = [[], ...pairs].some(([one, next]) => isAlone(behind(mine, one)) && isAlone(behind(theirs, next)))
  return isHalf && (/\n/.test(own + other) || own.startsWith(other) || other.startsWith(own) || !isForked)
}

/** Who writes on in a word comes before who writes another one, and both before who begins a new line. */
function inOrder(own: readonly Part[], other: readonly Part[]): Part[] {
  const rankOf = ([first]: readonly Part[]) =>
    /^\n/.exec(first?.text ?? '') ? 2 : /^\s/.test(first?.text ?? '') ? 1 : 0
  return rankOf(own) < rankOf(other) ? [...own, ...other] : [...other, ...own]
}

/** One of them may have gone on from the other: behind a whole word, or in one that the same writer had begun. */
function isSame(own: Part, other: Part, { isTyped }: MergeHints): boolean {
  if (own.words === other.words) return true
  const [half, whole] = own.said.length < other.said.length ? [own, other] : [other, own]
  if (!half.said || !whole.said.startsWith(half.said)) return false
  if (!gapBetween(half.said, whole.said.slice(half.said.length))) return true
  if (!half.isLast || !isTyped) return false
  const start = half.said.length - (half.said.split(/\s/).at(-1)?.length ?? 0)
  const wordIn = ({ said }: Part) => /^\S*/.exec(said.slice(start))?.[0] ?? ''
  return isTyped(wordIn(other), wordIn(own))
}

/** Words that didn't stand beside one another need a space between them. */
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
