import { type ChangeObject, diffArrays, diffLines } from 'diff'
import { replacedStretch } from './replacedStretch'
import { readWords, type Word } from './textWords'

export interface TextChange {
  from: number
  to: number
  insert: string
}

/**
 * Texts that have little in common are not worth more work: about a quarter of a second. It is counted in differences and not in
 * time, so that every device comes to the same result, however busy it is.
 */
const usualDifferences = 2000

/**
 * What leads from one text to another, line by line and the last change first: what others write into the lines between
 * stays where they wrote it.
 */
export function textChanges(before: string, after: string): TextChange[] {
  const parts = diffLines(before, after, { maxEditLength: usualDifferences })
  if (!parts) return [replacedStretch(before, after)]
  return replacements(parts).flatMap(withinLines).reverse()
}

/** The same word by word and from the start, to compare what two writers have made of one text. */
export function wordChanges(before: string, after: string, maxDifferences = usualDifferences): TextChange[] {
  const lines = diffLines(before, after, { maxEditLength: maxDifferences })
  if (!lines) return [replacedStretch(before, after)]
  return replacements(lines).flatMap(({ at, removed, added }) => {
    const changes =
      removed && added
        ? changesWithin(removed, added, maxDifferences)
        : [{ from: 0, to: removed.length, insert: added }]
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
  const old = removed.split(/(?<=\n)/)
  const now = added.split(/(?<=\n)/)
  const pairs: [string, string][] =
    old.length === now.length ? old.map((line, index) => [line, now[index] ?? '']) : [[removed, added]]
  let start = at
  return pairs.map(([line, next]) => {
    const { from, to, insert } = replacedStretch(line, next)
    const change = { from: start + from, to: start + to, insert }
    start += line.length
    return change
  })
}

/** Spaces belong to what stands between two words that have stayed: alone, they would hold together what has nothing in common. */
function changesWithin(before: string, after: string, maxDifferences: number): TextChange[] {
  const [old, now] = [readWords(before), readWords(after)]
  const kept = findPairs(old, now, maxDifferences, (one, next) => one.text === next.text)
  if (!kept) return [replacedStretch(before, after)]
  const changes: TextChange[] = []
  let [at, place] = [0, 0]
  const end: Word = { text: '', from: before.length, to: before.length }
  for (const [word, twin] of [...kept, [end, { ...end, from: after.length }] as const]) {
    const change = withoutSpaces(before.slice(at, word.from), after.slice(place, twin.from))
    if (change) {
      const { from, to, insert } = change
      const room = { from: changes.at(-1)?.to ?? 0, to: word.to }
      changes.push(atWords(before, { from: at + from, to: at + to, insert }, room))
    }
    at = word.to
    place = twin.to
  }
  return changes
}

/** What two lists have in common, in the order of both. null: they have too little in common. */
export function findPairs<T>(
  old: readonly T[],
  now: readonly T[],
  maxDifferences: number,
  comparator: (one: T, next: T) => boolean,
): [T, T][] | null {
  const parts = diffArrays([...old], [...now], { maxEditLength: maxDifferences, comparator })
  if (!parts) return null
  let [at, place] = [0, 0]
  return parts.flatMap(({ value, added, removed }) => {
    const pairs = added || removed ? [] : value.map((_, index) => [old[at + index], now[place + index]] as [T, T])
    if (!added) at += value.length
    if (!removed) place += value.length
    return pairs
  })
}

/** Of two texts between the same words, what differs. Their space comes before what was written, and so does a line's break. */
function withoutSpaces(before: string, after: string): TextChange | null {
  if (before === after) return null
  const shorter = Math.min(before.length, after.length)
  let end = 0
  while (end < shorter && /\s/.test(after.at(-1 - end) ?? '') && before.at(-1 - end) === after.at(-1 - end)) end += 1
  let from = 0
  while (from < shorter - end && /\s/.test(after.charAt(from)) && before[from] === after[from]) from += 1
  return { from, to: before.length - end, insert: after.slice(from, after.length - end) }
}

/**
 * Where the same signs stand on both sides, a word may seem to have come or gone with those before it or behind it: it is
 * those behind it.
 */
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
