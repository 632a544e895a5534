import { type Mappable, Mapping, type StepMap } from '@tiptap/pm/transform'

export interface DocumentRange {
  from: number
  to: number
}

interface InsertedRange extends DocumentRange {
  index: number // of the step map that inserted it
}

/** Cached by the list of step maps: undo maps many steps through the same list, and only appends to it. */
const insertionCache = new WeakMap<readonly StepMap[], { insertions: readonly InsertedRange[]; mapCount: number }>()

/** Returns where in the current document others have inserted text since the undo step that `mapping` maps. */
export function findLaterInsertions(mapping: Mappable): readonly DocumentRange[] {
  if (!(mapping instanceof Mapping)) return []
  const { maps, from } = mapping
  const cached = insertionCache.get(maps) ?? { insertions: findInsertions(mapping), mapCount: maps.length }
  const newMaps = new Mapping(maps, undefined, cached.mapCount)
  // The map before `from` belongs to the undone step itself: its insertion is the user's own.
  const ranges = cached.insertions.flatMap((each) => (each.index === from - 1 ? [] : mapRange(each, newMaps)))
  insertionCache.set(maps, { insertions: ranges, mapCount: maps.length })
  return ranges.filter(({ index }) => index >= from)
}

function findInsertions(mapping: Mapping): InsertedRange[] {
  return mapping.maps.flatMap((map, index) => {
    const found: InsertedRange[] = []
    // Undone steps and their inversions are the user's own changes.
    if (mapping.getMirror(index) !== undefined) return found
    map.forEach((_from, _to, from, to) => void found.push(...mapRange({ from, to, index }, mapping.slice(index + 1))))
    return found
  })
}

function mapRange(range: InsertedRange, mapping: Mapping): InsertedRange[] {
  const [from, to] = [mapping.map(range.from, 1), mapping.map(range.to, -1)]
  return range.from < range.to && from < to ? [{ ...range, from, to }] : []
}
