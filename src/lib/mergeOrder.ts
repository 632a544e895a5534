interface Writer {
  names: readonly string[]
  at: Map<string, number>
  moved: ReadonlySet<string>
}

/** Stands for "before the first name". */
const start = '\0'

/**
 * Merges two new orders of the list `base`. `belongs`: whether a name is in the result. `weightOf`: names with a low
 * weight count as moved rather than others. `keepsTo`: added and moved names stay behind the name before them, even if
 * the other side has moved it ("neighbours"), or at their position among the names that didn't move ("places").
 */
export function mergeOrder(
  base: readonly string[],
  own: readonly string[],
  other: readonly string[],
  belongs: (name: string) => boolean,
  weightOf = (_name: string) => 1,
  keepsTo: 'neighbours' | 'places' = 'neighbours',
): string[] {
  if (isSameList(base, own) && isSameList(base, other)) return base.filter(belongs)
  const places = new Map(base.map((name, index) => [name, index]))
  const writers = [own, other].map((names): Writer => {
    const moved = findMoved(places, names, weightOf)
    return { names, moved, at: new Map(names.map((name, index) => [name, index])) }
  }) as [Writer, Writer]
  /** Names that the two sides put behind each other (a cycle). They keep their place in `base`. */
  const pinned = new Set<string>()
  for (;;) {
    const order = arrange(base, places, writers, pinned, belongs, keepsTo)
    const placed = new Set(order)
    const lost = [...new Set([...base, ...own, ...other])].filter((name) => !placed.has(name) && belongs(name)).sort()
    const known = lost.filter((name) => places.has(name))
    if (known.length === 0) return [...order, ...lost]
    for (const name of known) pinned.add(name)
  }
}

function isSameList(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((name, index) => name === other[index])
}

/** The lightest set of names that has to be moved to get from `places` to the order of `names`. */
function findMoved(
  places: ReadonlyMap<string, number>,
  names: readonly string[],
  weightOf: (name: string) => number,
): Set<string> {
  const known = names.filter((name) => places.has(name))
  const place = (name: string | undefined) => places.get(name as string) as number
  const moved = new Set<string>()
  if (known.every((name, index) => index === 0 || place(known[index - 1]) < place(name))) return moved
  // The heaviest increasing subsequence stays, all others were moved. `rows` is a Fenwick tree with the
  // heaviest subsequence for each position of its last name.
  interface Row {
    weight: number
    last?: string
    before?: Row
  }
  const none: Row = { weight: 0 }
  const rows: Row[] = Array(places.size + 1).fill(none)
  let heaviest = none
  for (const name of known) {
    let before = none
    for (let at = place(name); at > 0; at -= at & -at) {
      if ((rows[at] as Row).weight > before.weight) before = rows[at] as Row
    }
    const row = { weight: before.weight + weightOf(name), last: name, before }
    for (let at = place(name) + 1; at < rows.length; at += at & -at) {
      if (row.weight > (rows[at] as Row).weight) rows[at] = row
    }
    if (row.weight > heaviest.weight) heaviest = row
    moved.add(name)
  }
  for (let row: Row | undefined = heaviest; row?.last; row = row.before) moved.delete(row.last)
  return moved
}

function arrange(
  base: readonly string[],
  places: ReadonlyMap<string, number>,
  writers: readonly [Writer, Writer],
  pinned: ReadonlySet<string>,
  belongs: (name: string) => boolean,
  keepsTo: 'neighbours' | 'places',
): string[] {
  const [own, other] = writers

  function isPlacedBy(writer: Writer, name: string): boolean {
    return writer.at.has(name) && (places.has(name) ? writer.moved.has(name) && !pinned.has(name) : true)
  }

  const behind = ({ names, at }: Writer, name: string) => names[(at.get(name) as number) - 1] ?? start

  function placerOf(name: string): Writer | null {
    const [byOwn, byOther] = [isPlacedBy(own, name), isPlacedBy(other, name)]
    if (byOwn && byOther) return behind(own, name) <= behind(other, name) ? own : other
    return byOwn ? own : byOther ? other : null
  }

  const followers = new Map<string, string[]>()
  /** For each name, the next one if both were moved together. Names that the other side put in between come first. */
  const along = new Map<string, string>()
  for (const writer of writers) {
    const opposite = writer === own ? other : own
    const inBase = writer.moved.size > 0 ? base.filter((name) => writer.at.has(name)) : []
    const nextInBase = new Map(inBase.map((name, index) => [name, inBase[index + 1]]))
    let previous = start
    let previousInBase = start
    for (const name of writer.names) {
      const isKnown = places.has(name)
      if (!isKnown && !belongs(name)) continue
      if (placerOf(name) === writer) {
        const after = followers.get(previous)
        if (isKnown && nextInBase.get(previousInBase) === name) along.set(previousInBase, name)
        else if (after) after.push(name)
        else followers.set(previous, [name])
      }
      const isElsewhere = keepsTo === 'places' && isPlacedBy(opposite, name) && placerOf(name) !== writer
      if (!isElsewhere) previous = name
      if (isKnown) previousInBase = name
    }
  }

  const order: string[] = []

  function place(first: string): void {
    const waiting = [first]
    for (let name = waiting.pop(); name !== undefined; name = waiting.pop()) {
      if (name !== start && belongs(name)) order.push(name)
      const after = [...(followers.get(name) ?? []), ...(along.has(name) ? [along.get(name) as string] : [])]
      while (after.length > 0) waiting.push(after.pop() as string)
    }
  }

  place(start)
  for (const name of base) if (!placerOf(name)) place(name)
  return order
}
