import { mergeOrder } from './mergeOrder'
import { mergeTexts } from './threeWayMerge'

type Fields = Readonly<Record<string, unknown>>

/* Forms send all fields. `base` holds them as loaded, so that a save only changes what the user has changed. */

/**
 * The fields that the user has changed since `base`; all fields if there is none. Texts and lists are merged with those
 * of `stored`, the current record. In other fields the user's value wins.
 */
export function mergeChange({ base, ...sent }: Fields, stored: Fields = {}): Record<string, unknown> {
  if (typeof base !== 'object' || base === null) return sent
  const before = base as Fields
  const changed = Object.entries(sent).filter(([name, value]) => !isEqual(value, before[name]))
  return Object.fromEntries(
    changed.map(([name, value]) => [name, name in stored ? mergeValue(before[name], value, stored[name]) : value]),
  )
}

function mergeValue(base: unknown, own: unknown, stored: unknown): unknown {
  if (typeof own === 'string' && typeof stored === 'string') {
    return mergeTexts(typeof base === 'string' ? base : '', own, stored)
  }
  if (Array.isArray(own) && Array.isArray(stored)) return mergeLists(Array.isArray(base) ? base : [], own, stored)
  return own
}

/** Merges two edited lists. If both changed an item, the user's wins. New items stay behind the item before them. */
export function mergeLists<T>(base: readonly T[], own: readonly T[], stored: readonly T[]): T[] {
  const [baseItems, ours, theirs] = [mapByKey(base), mapByKey(own), mapByKey(stored)]
  const merged = new Map<string, T>()
  for (const [key, item] of theirs) {
    const ownItem = ours.get(key)
    if (ownItem === undefined && baseItems.has(key)) continue
    merged.set(key, ownItem === undefined || isEqual(ownItem, baseItems.get(key)) ? item : ownItem)
  }
  for (const [key, item] of ours) if (!baseItems.has(key) && !theirs.has(key)) merged.set(key, item)
  const order = mergeOrder([...baseItems.keys()], [...theirs.keys()], [...ours.keys()], (key) => merged.has(key))
  return order.map((key) => merged.get(key) as T)
}

const mapByKey = <T>(list: readonly T[]) => new Map(list.map((item) => [keyOf(item), item]))

/** Identifies records by id, permissions by folder or user, and plain values by themselves. */
function keyOf(item: unknown): string {
  if (typeof item === 'string') return item
  const { id, notebookId, userId } = (item ?? {}) as Fields
  return String(id ?? notebookId ?? userId ?? JSON.stringify(item))
}

/** By value. undefined equals null. */
export const isEqual = (a: unknown, b: unknown) => a === b || JSON.stringify(a ?? null) === JSON.stringify(b ?? null)
