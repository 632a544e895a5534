import { mergeOrder } from './mergeOrder'
import { mergeTexts } from './threeWayMerge'

type Fields = Readonly<Record<string, unknown>>

/*
 * A form sends all that it shows, also what it has read an hour ago. Beside it stands `base`, what the same form would have
 * sent untouched, so that a save changes only what its writer has changed.
 */

/**
 * What is left of a save: the fields that its writer has changed. `now` names the texts and lists that several write in, as
 * they stand; of all others, the writer's value counts. Without a `base`, all of it was meant.
 */
export function mergeChange({ base, ...sent }: Fields, now: Fields = {}): Record<string, unknown> {
  if (typeof base !== 'object' || base === null) return sent
  const before = base as Fields
  const changed = Object.entries(sent).filter(([name, own]) => !isEqual(own, before[name]))
  return Object.fromEntries(
    changed.map(([name, own]) => [name, name in now ? joinValue(before[name], own, now[name]) : own]),
  )
}

function joinValue(base: unknown, own: unknown, now: unknown): unknown {
  if (typeof own === 'string' && typeof now === 'string') {
    return mergeTexts(typeof base === 'string' ? base : '', own, now)
  }
  if (Array.isArray(own) && Array.isArray(now)) return mergeLists(Array.isArray(base) ? base : [], own, now)
  return own
}

/** What only one of them has added, changed or taken out. New ones stand behind the neighbour that they were put behind. */
export function mergeLists<T>(base: readonly T[], own: readonly T[], now: readonly T[]): T[] {
  const [before, mine, theirs] = [byKey(base), byKey(own), byKey(now)]
  const joined = new Map<string, T>()
  for (const [key, one] of theirs) {
    const written = mine.get(key)
    if (written === undefined && before.has(key)) continue
    joined.set(key, written === undefined || isEqual(written, before.get(key)) ? one : written)
  }
  for (const [key, one] of mine) if (!before.has(key) && !theirs.has(key)) joined.set(key, one)
  const order = mergeOrder([...before.keys()], [...theirs.keys()], [...mine.keys()], (key) => joined.has(key))
  return order.map((key) => joined.get(key) as T)
}

const byKey = <T>(list: readonly T[]) => new Map(list.map((one) => [keyOf(one), one]))

/** Things are known by their ids, rights by the folder or person that they are about, and all else by itself. */
function keyOf(one: unknown): string {
  if (typeof one === 'string') return one
  const { id, notebookId, userId } = (one ?? {}) as Fields
  return String(id ?? notebookId ?? userId ?? JSON.stringify(one))
}

/** A missing value is as good as null. */
export const isEqual = (a: unknown, b: unknown) => a === b || JSON.stringify(a ?? null) === JSON.stringify(b ?? null)
