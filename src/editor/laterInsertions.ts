import { type Mappable, Mapping, type StepMap } from '@tiptap/pm/transform'

export interface DocumentRange {
  from: number
  to: number
}

interface Written extends DocumentRange {
  /** Index of the step map that inserted it. */
  index: number
}

/** Cached by the list of step maps: undo maps many steps through the same list, and only appends to it. */
const written = new WeakMap<readonly StepMap[], { stretches: readonly Written[]; until: number }>()

/** Returns where in the current document others have inserted text since the undo step that `mapping` maps. */
export function findLaterInsertions(mapping: Mappable): readonly DocumentRange[] {
  if (!(mapping instanceof Mapping)) return []
  const { maps, from } = mapping
  const known = written.get(maps) ?? { stretches: findWritten(mapping), until: maps.length }
  const added = new Mapping(maps, undefined, known.until)
  const ranges = known.stretches.flatMap((each) => (each.index === from - 1 ? [] : follow(each, added)))
  written.set(maps, { stretches: ranges, until: maps.length })
  return ranges.filter(({ index }) => index >= from)
}

function findWritten(mapping: Mapping): Written[] {
  return mapping.maps.flatMap((map, index) => {
    const found: Written[] = []
    // Undone steps and their inversions are the user's own changes.
    if (mapping.getMirror(index) !== undefined) return found
    map.forEach((_from, _to, from, to) => void found.push(...follow({ from, to, index }, mapping.slice(index + 1))))
    return found
  })
}

function follow(range: Written, mapping: Mapping): Written[] {
  const [from, to] = [mapping.map(range.from, 1), mapping.map(range.to, -1)]
  return range.from < range.to && from < to ? [{ ...range, from, to }] : []
}
