import { type Mappable, Mapping, type StepMap } from '@tiptap/pm/transform'

export interface DocumentRange {
  from: number
  to: number
}

interface Written extends DocumentRange {
  /** Which of the history's changes has brought it. */
  index: number
}

/** The history takes back one step after the other, through the same changes and those that it makes meanwhile. */
const written = new WeakMap<readonly StepMap[], { stretches: readonly Written[]; until: number }>()

/** For a step of the history on its way to the text as it is now: what others have written since, and where it stands. */
export function findLaterInsertions(mapping: Mappable): readonly DocumentRange[] {
  if (!(mapping instanceof Mapping)) return []
  const { maps, from } = mapping
  const known = written.get(maps) ?? { stretches: findWritten(mapping), until: maps.length }
  const added = new Mapping(maps, undefined, known.until)
  const stretches = known.stretches.flatMap((each) => (each.index === from - 1 ? [] : follow(each, added)))
  written.set(maps, { stretches, until: maps.length })
  return stretches.filter(({ index }) => index >= from)
}

function findWritten(mapping: Mapping): Written[] {
  return mapping.maps.flatMap((map, index) => {
    const found: Written[] = []
    // What was taken back since, and what took it back, were the writer's own.
    if (mapping.getMirror(index) !== undefined) return found
    map.forEach((_from, _to, from, to) => void found.push(...follow({ from, to, index }, mapping.slice(index + 1))))
    return found
  })
}

function follow(stretch: Written, mapping: Mapping): Written[] {
  const [from, to] = [mapping.map(stretch.from, 1), mapping.map(stretch.to, -1)]
  return stretch.from < stretch.to && from < to ? [{ ...stretch, from, to }] : []
}
