interface Side {
  names: readonly string[]
  positions: Map<string, number>
  moved: ReadonlySet<string>
}

/** Stands for "before the first name". */
const listStart = '\0'

/**
 * Merges two orders of `base`. Of swapped names, those with a low `weightOf` count as moved. `anchorBy`: each added or
 * moved name follows the name before it ("neighbours"), or the last one that the other side hasn't moved ("places").
 */
export function mergeOrder(
  base: readonly string[],
  own: readonly string[],
  other: readonly string[],
  isIncluded: (name: string) => boolean,
  weightOf = (_name: string) => 1,
  anchorBy: 'neighbours' | 'places' = 'neighbours',
): string[] {
  if (isSameList(base, own) && isSameList(base, other)) return base.filter(isIncluded)
  const basePositions = new Map(base.map((name, index) => [name, index]))
  const sides = [own, other].map((names): Side => {
    const moved = findMoved(basePositions, names, weightOf)
    return { names, moved, positions: new Map(names.map((name, index) => [name, index])) }
  }) as [Side, Side]
  /** Names that the two sides put behind each other (a cycle). They keep their place in `base`. */
  const pinned = new Set<string>()
  for (;;) {
    const order = arrange(base, basePositions, sides, pinned, isIncluded, anchorBy)
    const placed = new Set(order)
    const unplaced = [...new Set([...base, ...own, ...other])]
      .filter((name) => !placed.has(name) && isIncluded(name))
      .sort()
    const unplacedInBase = unplaced.filter((name) => basePositions.has(name))
    if (unplacedInBase.length === 0) return [...order, ...unplaced]
    for (const name of unplacedInBase) pinned.add(name)
  }
}

function isSameList(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((name, index) => name === other[index])
}

/** The lightest set of names that has to be moved to get from `basePositions` to the order of `names`. */
function findMoved(
  basePositions: ReadonlyMap<string, number>,
  names: readonly string[],
  weightOf: (name: string) => number,
): Set<string> {
  const namesInBase = names.filter((name) => basePositions.has(name))
  const rankOf = (name: string | undefined) => basePositions.get(name as string) as number
  const moved = new Set<string>()
  if (namesInBase.every((name, index) => index === 0 || rankOf(namesInBase[index - 1]) < rankOf(name))) return moved
  // The heaviest increasing subsequence stays, all others were moved. A Fenwick tree holds the heaviest one for each
  // position of its last name.
  interface Chain {
    weight: number
    last?: string
    before?: Chain
  }
  const emptyChain: Chain = { weight: 0 }
  const best: Chain[] = Array(basePositions.size + 1).fill(emptyChain)
  let heaviest = emptyChain
  for (const name of namesInBase) {
    let before = emptyChain
    for (let node = rankOf(name); node > 0; node -= node & -node) {
      if ((best[node] as Chain).weight > before.weight) before = best[node] as Chain
    }
    const chain = { weight: before.weight + weightOf(name), last: name, before }
    for (let node = rankOf(name) + 1; node < best.length; node += node & -node) {
      if (chain.weight > (best[node] as Chain).weight) best[node] = chain
    }
    if (chain.weight > heaviest.weight) heaviest = chain
    moved.add(name)
  }
  for (let chain: Chain | undefined = heaviest; chain?.last; chain = chain.before) moved.delete(chain.last)
  return moved
}

function arrange(
  base: readonly string[],
  basePositions: ReadonlyMap<string, number>,
  sides: readonly [Side, Side],
  pinned: ReadonlySet<string>,
  isIncluded: (name: string) => boolean,
  anchorBy: 'neighbours' | 'places',
): string[] {
  const [own, other] = sides

  function isPlacedBy(side: Side, name: string): boolean {
    return side.positions.has(name) && (basePositions.has(name) ? side.moved.has(name) && !pinned.has(name) : true)
  }

  const getPreviousName = ({ names, positions }: Side, name: string) =>
    names[(positions.get(name) as number) - 1] ?? listStart

  function findPlacingSide(name: string): Side | null {
    const [byOwn, byOther] = [isPlacedBy(own, name), isPlacedBy(other, name)]
    if (byOwn && byOther) return getPreviousName(own, name) <= getPreviousName(other, name) ? own : other
    return byOwn ? own : byOther ? other : null
  }

  const followers = new Map<string, string[]>()
  /** For each name, the next one if both were moved together. Names that the other side put in between come first. */
  const adjacent = new Map<string, string>()
  for (const side of sides) {
    const otherSide = side === own ? other : own
    const inBase = side.moved.size > 0 ? base.filter((name) => side.positions.has(name)) : []
    const nextInBase = new Map(inBase.map((name, index) => [name, inBase[index + 1]]))
    let previous = listStart
    let previousInBase = listStart
    for (const name of side.names) {
      const isKnown = basePositions.has(name)
      if (!isKnown && !isIncluded(name)) continue
      if (findPlacingSide(name) === side) {
        const following = followers.get(previous)
        if (isKnown && nextInBase.get(previousInBase) === name) adjacent.set(previousInBase, name)
        else if (following) following.push(name)
        else followers.set(previous, [name])
      }
      const isPlacedElsewhere = anchorBy === 'places' && isPlacedBy(otherSide, name) && findPlacingSide(name) !== side
      if (!isPlacedElsewhere) previous = name
      if (isKnown) previousInBase = name
    }
  }

  const order: string[] = []

  function placeWithFollowers(first: string): void {
    const stack = [first]
    for (let name = stack.pop(); name !== undefined; name = stack.pop()) {
      if (name !== listStart && isIncluded(name)) order.push(name)
      const following = [...(followers.get(name) ?? []), ...(adjacent.has(name) ? [adjacent.get(name) as string] : [])]
      while (following.length > 0) stack.push(following.pop() as string)
    }
  }

  placeWithFollowers(listStart)
  for (const name of base) if (!findPlacingSide(name)) placeWithFollowers(name)
  return order
}
