import type { ChangeObject } from 'diff'
// Imported by its path: the package's index would add all of it to the first load.
import { diffArrays } from 'diff/lib/diff/array.js'
import { replacedRange } from './replacedRange'
import { readWords, type Word } from './textWords'

export interface TextChange {
  from: number
  to: number
  insert: string
}

/**
 * Upper bound for the work of a comparison. It counts comparisons, not time, so that every device gets the same result.
 * Pass one budget to all parts of a merge.
 */
export interface DiffBudget {
  left: number
}

const isSpent = Symbol('spent')
/** Longer texts, counted in characters of both, are reduced to their changed lines first. */
const maxWhole = 400_000
/** Beyond this length of the changed lines, lines aren't compared at all. */
const maxByLine = 2_000_000
const usualEffort = (): DiffBudget => ({ left: 4_000_000 })

/** undefined: the budget is spent. */
function within<T, R>(
  effort: DiffBudget,
  isSame: (one: T, next: T) => boolean,
  compare: (comparator: (one: T, next: T) => boolean) => R,
): R | undefined {
  try {
    return compare((one, next) => {
      effort.left -= 1
      if (effort.left < 0) throw isSpent
      return isSame(one, next)
    })
  } catch (error) {
    if (error !== isSpent) throw error
    return undefined
  }
}

/** The line diff of two texts. Long texts are compared only between their first and last change. */
function linesOf(before: string, after: string, effort: DiffBudget): ChangeObject<string>[] | undefined {
  const { start, end } = before.length + after.length > maxWhole ? changedLines(before, after) : { start: 0, end: 0 }
  const old = before.slice(start, before.length - end)
  const now = after.slice(start, after.length - end)
  if (old.length + now.length > maxByLine) return undefined
  const parts = compareLines(old, now, effort)
  return parts && [partOf(before.slice(0, start)), ...parts, partOf(before.slice(before.length - end))]
}

function compareLines(old: string, now: string, effort: DiffBudget): ChangeObject<string>[] | undefined {
  // One of them is empty: no need to compare.
  if (!old !== !now) return [partOf(old + now, { added: !old, removed: !now })]
  const parts = within(
    effort,
    (one: string, next: string) => one === next,
    (comparator) => diffArrays(splitLines(old), splitLines(now), { comparator }),
  )
  return parts?.map((part) => ({ ...part, value: part.value.join('') }))
}

const partOf = (value: string, { added = false, removed = false } = {}) => ({ value, added, removed, count: 1 })

/** The lengths of the equal lines at the start and at the end. */
function changedLines(before: string, after: string): { start: number; end: number } {
  const { from, to } = replacedRange(before, after)
  const nextLine = before.indexOf('\n', to)
  return {
    start: from && before.lastIndexOf('\n', from - 1) + 1,
    end: nextLine === -1 ? 0 : before.length - nextLine - 1,
  }
}

const splitLines = (text: string) => text.split(/(?<=\n)/)

/**
 * The changes between two texts, by line and in reverse order, so that they can be applied one by one. Unchanged lines
 * are left alone: what others type there stays.
 */
export function textChanges(before: string, after: string): TextChange[] {
  const parts = linesOf(before, after, usualEffort())
  if (!parts) return [replacedRange(before, after)]
  return replacements(parts).flatMap(withinLines).reverse()
}

/**
 * The changes between two texts by word, in order, for merges. Changed lines longer than `maxLength` (before and after,
 * in characters) give one change each.
 */
export function wordChanges(
  before: string,
  after: string,
  effort = usualEffort(),
  maxLength = Number.POSITIVE_INFINITY,
): TextChange[] {
  const lines = linesOf(before, after, effort)
  if (!lines) return [replacedRange(before, after)]
  return replacements(lines).flatMap(({ at, removed, added }) => {
    const isShort = removed && added && removed.length + added.length <= maxLength
    const changes = isShort ? changesWithin(removed, added, effort) : [replacedRange(removed, added)]
    return changes.map(({ from, to, insert }) => ({ from: at + from, to: at + to, insert }))
  })
}

interface Replacement {
  at: number
  removed: string
  added: string
}

function replacements(parts: readonly ChangeObject<string>[]): Replacement[] {
  const found: Replacement[] = []
  let at = 0
  let open: Replacement | undefined
  for (const { value, added, removed } of parts) {
    if (!added && !removed) open = undefined
    else {
      if (!open) {
        open = { at, removed: '', added: '' }
        found.push(open)
      }
      open[added ? 'added' : 'removed'] += value
    }
    if (!added) at += value.length
  }
  return found
}

function withinLines({ at, removed, added }: Replacement): TextChange[] {
  const [old, now] = [splitLines(removed), splitLines(added)]
  const pairs: [string, string][] =
    old.length === now.length ? old.map((line, index) => [line, now[index] ?? '']) : [[removed, added]]
  let start = at
  return pairs.map(([line, next]) => {
    const { from, to, insert } = replacedRange(line, next)
    const change = { from: start + from, to: start + to, insert }
    start += line.length
    return change
  })
}

/** Compares words without the spaces between them: equal spaces would match in texts that have nothing in common. */
function changesWithin(before: string, after: string, effort: DiffBudget): TextChange[] {
  const [old, now] = [readWords(before), readWords(after)]
  const kept = findCommonSubsequence(old, now, effort, (one, next) => one.text === next.text)
  if (!kept) return [replacedRange(before, after)]
  const changes: TextChange[] = []
  let [at, place] = [0, 0]
  const end: Word = { text: '', from: before.length, to: before.length }
  for (const [word, counterpart] of [...kept, [end, { ...end, from: after.length }] as const]) {
    const change = withoutSpaces(before.slice(at, word.from), after.slice(place, counterpart.from))
    if (change) {
      const { from, to, insert } = change
      const room = { from: changes.at(-1)?.to ?? 0, to: word.to }
      changes.push(atWords(before, { from: at + from, to: at + to, insert }, room))
    }
    at = word.to
    place = counterpart.to
  }
  return changes
}

/** The longest common subsequence, as pairs of items. null: the budget is spent. */
export function findCommonSubsequence<T>(
  old: readonly T[],
  now: readonly T[],
  effort: DiffBudget,
  isSame: (one: T, next: T) => boolean,
): [T, T][] | null {
  const parts = within(effort, isSame, (comparator) => diffArrays([...old], [...now], { comparator }))
  if (!parts) return null
  let [at, place] = [0, 0]
  return parts.flatMap(({ value, added, removed }) => {
    const pairs = added || removed ? [] : value.map((_, index) => [old[at + index], now[place + index]] as [T, T])
    if (!added) at += value.length
    if (!removed) place += value.length
    return pairs
  })
}

/** The change between two texts, without the spaces that both have at the start and at the end. */
function withoutSpaces(before: string, after: string): TextChange | null {
  if (before === after) return null
  const shorter = Math.min(before.length, after.length)
  let end = 0
  while (end < shorter && /\s/.test(after.at(-1 - end) ?? '') && before.at(-1 - end) === after.at(-1 - end)) end += 1
  let from = 0
  while (from < shorter - end && /\s/.test(after.charAt(from)) && before[from] === after[from]) from += 1
  return { from, to: before.length - end, insert: after.slice(from, after.length - end) }
}

/** Moves an insertion or deletion with two possible positions to the start of a word: "b c " instead of " b c". */
function atWords(before: string, change: TextChange, room: Pick<TextChange, 'from' | 'to'>): TextChange {
  const { from, to, insert } = change
  const moved = insert || before.slice(from, to)
  if ((from < to && insert) || /^\s/.test(moved)) return change
  const by = moved.search(/\s/)
  if (by === -1) return change
  if (to + by <= room.to && before.startsWith(moved.slice(0, by), to)) {
    return { from: from + by, to: to + by, insert: insert.slice(by) + insert.slice(0, by) }
  }
  const back = moved.length - moved.search(/\s\S*$/)
  if (from - back < room.from || !before.startsWith(moved.slice(-back), from - back)) return change
  return { from: from - back, to: to - back, insert: insert && insert.slice(-back) + insert.slice(0, -back) }
}
