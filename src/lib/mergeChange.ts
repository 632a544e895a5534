import { mergeOrder } from './mergeOrder'
import { mergeTexts } from './threeWayMerge'

type Fields = Readonly<Record<string, unknown>>

/*
 * Forms send all their fields, and some of these may have been loaded an hour ago. `base` holds the fields as they were
 * loaded, so that a save only changes what the user has changed.
 */

/**
 * The fields that the user has changed since `base`; all fields if there is none. Texts and lists are merged with those
 * of `now`, the current record. In other fields the user's value wins.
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

/** Merges two edited lists. If both changed an item, the user's wins. New items stay behind the item before them. */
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

/** Identifies records by id, permissions by folder or user, and plain values by themselves. */
function keyOf(one: unknown): string {
  if (typeof one === 'string') return one
  const { id, notebookId, userId } = (one ?? {}) as Fields
  return String(id ?? notebookId ?? userId ?? JSON.stringify(one))
}

/** By value. undefined equals null. */
export const isEqual = (a: unknown, b: unknown) => a === b || JSON.stringify(a ?? null) === JSON.stringify(b ?? null)
