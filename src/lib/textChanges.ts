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

/** Counts comparisons, not time, so that every device gets the same result. All parts of a merge share one budget. */
export interface DiffBudget {
  remaining: number
}

const budgetSpent = Symbol('spent')
/** Longer texts, counted in characters of both, are reduced to their changed lines first. */
const maxFullyCompared = 400_000
/** Beyond this length of the changed lines, lines aren't compared at all. */
const maxComparedByLine = 2_000_000
const createDefaultBudget = (): DiffBudget => ({ remaining: 4_000_000 })

/** undefined: the budget is spent. */
function compareWithinBudget<T, R>(
  budget: DiffBudget,
  isSame: (one: T, next: T) => boolean,
  compare: (comparator: (one: T, next: T) => boolean) => R,
): R | undefined {
  try {
    return compare((one, next) => {
      budget.remaining -= 1
      if (budget.remaining < 0) throw budgetSpent
      return isSame(one, next)
    })
  } catch (error) {
    if (error !== budgetSpent) throw error
    return undefined
  }
}

function diffLines(before: string, after: string, budget: DiffBudget): ChangeObject<string>[] | undefined {
  const { start, end } =
    before.length + after.length > maxFullyCompared ? measureCommonLines(before, after) : { start: 0, end: 0 }
  const old = before.slice(start, before.length - end)
  const now = after.slice(start, after.length - end)
  if (old.length + now.length > maxComparedByLine) return undefined
  const parts = compareLines(old, now, budget)
  return parts && [createPart(before.slice(0, start)), ...parts, createPart(before.slice(before.length - end))]
}

function compareLines(old: string, now: string, budget: DiffBudget): ChangeObject<string>[] | undefined {
  // One of them is empty: no need to compare.
  if (!old !== !now) return [createPart(old + now, { added: !old, removed: !now })]
  const parts = compareWithinBudget(
    budget,
    (one: string, next: string) => one === next,
    (comparator) => diffArrays(splitLines(old), splitLines(now), { comparator }),
  )
  return parts?.map((part) => ({ ...part, value: part.value.join('') }))
}

const createPart = (value: string, { added = false, removed = false } = {}) => ({ value, added, removed, count: 1 })

function measureCommonLines(before: string, after: string): { start: number; end: number } {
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
  const parts = diffLines(before, after, createDefaultBudget())
  if (!parts) return [replacedRange(before, after)]
  return findReplacements(parts).flatMap(narrowToLines).reverse()
}

/** The changes by word, in order. Changed lines longer than `maxLength` (of both texts) give one change each. */
export function wordChanges(
  before: string,
  after: string,
  budget = createDefaultBudget(),
  maxLength = Number.POSITIVE_INFINITY,
): TextChange[] {
  const lines = diffLines(before, after, budget)
  if (!lines) return [replacedRange(before, after)]
  return findReplacements(lines).flatMap(({ position, removed, added }) => {
    const isShort = removed && added && removed.length + added.length <= maxLength
    const changes = isShort ? diffWords(removed, added, budget) : [replacedRange(removed, added)]
    return changes.map(({ from, to, insert }) => ({ from: position + from, to: position + to, insert }))
  })
}

interface Replacement {
  position: number
  removed: string
  added: string
}

function findReplacements(parts: readonly ChangeObject<string>[]): Replacement[] {
  const found: Replacement[] = []
  let position = 0
  let current: Replacement | undefined
  for (const { value, added, removed } of parts) {
    if (!added && !removed) current = undefined
    else {
      if (!current) {
        current = { position, removed: '', added: '' }
        found.push(current)
      }
      current[added ? 'added' : 'removed'] += value
    }
    if (!added) position += value.length
  }
  return found
}

/** One change for each line if both texts have the same number of lines. */
export function narrowToLines({ position, removed, added }: Replacement): TextChange[] {
  const [old, now] = [splitLines(removed), splitLines(added)]
  const pairs: [string, string][] =
    old.length === now.length ? old.map((line, index) => [line, now[index] ?? '']) : [[removed, added]]
  let start = position
  return pairs.map(([line, next]) => {
    const { from, to, insert } = replacedRange(line, next)
    const change = { from: start + from, to: start + to, insert }
    start += line.length
    return change
  })
}

/** Compares words without the spaces between them: equal spaces would match in texts that have nothing in common. */
function diffWords(before: string, after: string, budget: DiffBudget): TextChange[] {
  const [old, now] = [readWords(before), readWords(after)]
  const commonWords = findCommonSubsequence(old, now, budget, (one, next) => one.text === next.text)
  if (!commonWords) return [replacedRange(before, after)]
  const changes: TextChange[] = []
  let [oldPosition, newPosition] = [0, 0]
  const end: Word = { text: '', from: before.length, to: before.length }
  for (const [word, counterpart] of [...commonWords, [end, { ...end, from: after.length }] as const]) {
    const change = trimCommonSpaces(before.slice(oldPosition, word.from), after.slice(newPosition, counterpart.from))
    if (change) {
      const { from, to, insert } = change
      const bounds = { from: changes.at(-1)?.to ?? 0, to: word.to }
      changes.push(alignToWords(before, { from: oldPosition + from, to: oldPosition + to, insert }, bounds))
    }
    oldPosition = word.to
    newPosition = counterpart.to
  }
  return changes
}

/** The longest common subsequence, as pairs of items. null: the budget is spent. */
export function findCommonSubsequence<T>(
  old: readonly T[],
  now: readonly T[],
  budget: DiffBudget,
  isSame: (one: T, next: T) => boolean,
): [T, T][] | null {
  const parts = compareWithinBudget(budget, isSame, (comparator) => diffArrays([...old], [...now], { comparator }))
  if (!parts) return null
  let [i, j] = [0, 0]
  return parts.flatMap(({ value, added, removed }) => {
    const pairs = added || removed ? [] : value.map((_, index) => [old[i + index], now[j + index]] as [T, T])
    if (!added) i += value.length
    if (!removed) j += value.length
    return pairs
  })
}

/** The change between two texts, without the spaces that both have at the start and at the end. */
function trimCommonSpaces(before: string, after: string): TextChange | null {
  if (before === after) return null
  const shorter = Math.min(before.length, after.length)
  let end = 0
  while (end < shorter && /\s/.test(after.at(-1 - end) ?? '') && before.at(-1 - end) === after.at(-1 - end)) end += 1
  let from = 0
  while (from < shorter - end && /\s/.test(after.charAt(from)) && before[from] === after[from]) from += 1
  return { from, to: before.length - end, insert: after.slice(from, after.length - end) }
}

/** Moves an insertion or deletion with two possible positions to the start of a word: "b c " instead of " b c". */
function alignToWords(before: string, change: TextChange, bounds: Pick<TextChange, 'from' | 'to'>): TextChange {
  const { from, to, insert } = change
  const movedText = insert || before.slice(from, to)
  if ((from < to && insert) || /^\s/.test(movedText)) return change
  const forward = movedText.search(/\s/)
  if (forward === -1) return change
  if (to + forward <= bounds.to && before.startsWith(movedText.slice(0, forward), to)) {
    return {
      from: from + forward,
      to: to + forward,
      insert: insert.slice(forward) + insert.slice(0, forward),
    }
  }
  const back = movedText.length - movedText.search(/\s\S*$/)
  if (from - back < bounds.from || !before.startsWith(movedText.slice(-back), from - back)) return change
  return {
    from: from - back,
    to: to - back,
    insert: insert && insert.slice(-back) + insert.slice(0, -back),
  }
}
