import { isEqual, mergeChange, mergeLists } from '@/lib/mergeChange'
import { mergeOrder } from '@/lib/mergeOrder'
import { mergeTexts } from '@/lib/threeWayMerge'
import type { MindMapDocument, MindMapNode } from './document'

/*
 * One map that two windows or two people have changed, over the map that both began with. Nodes are known by their ids.
 */

interface Place {
  node: MindMapNode
  parent: string | null
}

type Fields = Record<string, unknown>

/** How a node is looked at is nobody's work: nothing is lost when one of them wins. */
const ofTheView = new Set(['collapsed', 'width'])

/** null: both changed the same node, or one deleted what the other was at. */
export function mergeMindMaps(
  base: MindMapDocument,
  mine: MindMapDocument,
  theirs: MindMapDocument,
): MindMapDocument | null {
  const [before, here, there] = [placesOf(base.root), placesOf(mine.root), placesOf(theirs.root)]
  const joined = new Map<string, { fields: Fields; parent: string | null }>()
  for (const id of new Set([...there.keys(), ...here.keys()])) {
    const [old, own, other] = [before.get(id), here.get(id), there.get(id)]
    if (old && (!own || !other)) {
      const left = own ?? other
      if (left && !isSame(left, old)) return null
      continue
    }
    const [a, b] = [own ?? other, other ?? own] as [Place, Place]
    const parent = pick(old?.parent, a.parent, b.parent)
    // The root is the map's name, which joins as names do.
    const isName = old !== undefined && id === base.root.id
    const written = isName ? { ...a.node, text: mergeTexts(old.node.text, a.node.text, b.node.text) } : a.node
    const mayWin = (name: string) => ofTheView.has(name) || (isName && name === 'text')
    const fields = joinFields(fieldsOf(old?.node), fieldsOf(written), fieldsOf(b.node), mayWin)
    if (parent === undefined || !fields) return null
    joined.set(id, { fields, parent })
  }

  const children = new Map<string, Set<string>>()
  for (const [id, { parent }] of joined) {
    if (parent !== null) children.set(parent, (children.get(parent) ?? new Set()).add(id))
  }
  let built = 0

  function build(id: string): MindMapNode {
    built += 1
    const [old, own, other] = [before, here, there].map((places) => places.get(id)?.node.children.map(({ id }) => id))
    const order = mergeOrder(old ?? [], other ?? [], own ?? [], (child) => !!children.get(id)?.has(child))
    return { ...(joined.get(id)?.fields as unknown as MindMapNode), children: order.map(build) }
  }

  if (!joined.has(mine.root.id) || mine.root.id !== theirs.root.id) return null
  const root = build(mine.root.id)
  // The rest hangs on something deleted, or two branches were moved below one another.
  if (built !== joined.size) return null
  const { root: _b, relations: oldRelations, boundaries: oldBoundaries, ...old } = base
  const { root: _m, relations: ownRelations, boundaries: ownBoundaries, ...own } = mine
  const { root: _t, relations: otherRelations, boundaries: otherBoundaries, ...other } = theirs
  const relations = joinExtras(oldRelations, ownRelations, otherRelations)
  const boundaries = joinExtras(oldBoundaries, ownBoundaries, otherBoundaries)
  return {
    ...joinFields({ ...old }, { ...own }, { ...other }, () => true),
    root,
    ...(relations && { relations }),
    ...(boundaries && { boundaries }),
  }
}

function placesOf(root: MindMapNode): Map<string, Place> {
  const places = new Map<string, Place>()
  function add(node: MindMapNode, parent: string | null): void {
    places.set(node.id, { node, parent })
    for (const child of node.children) add(child, node.id)
  }
  add(root, null)
  return places
}

function fieldsOf(node: MindMapNode | undefined): Fields {
  const { children: _, ...fields } = node ?? { children: [] }
  return fields
}

/** Maps without any have no such list. */
function joinExtras<T>(old?: readonly T[], own?: readonly T[], other?: readonly T[]): T[] | undefined {
  return own || other ? mergeLists(old ?? [], own ?? [], other ?? []) : undefined
}

const isSame = (a: Place, b: Place) => a.parent === b.parent && isEqual(fieldsOf(a.node), fieldsOf(b.node))

/** undefined: changed by both, and not to the same. */
function pick<T>(old: T | undefined, own: T, other: T): T | undefined {
  if (isEqual(own, other) || isEqual(other, old)) return own
  return isEqual(own, old) ? other : undefined
}

/** null: both have changed the same one, and not to the same. */
function joinFields(old: Fields, own: Fields, other: Fields, mayWin: (name: string) => boolean): Fields | null {
  const without = Object.fromEntries(Object.keys(old).map((name) => [name, undefined]))
  const change = mergeChange({ ...without, ...own, base: old })
  const isClash = Object.keys(change).some(
    (name) => !mayWin(name) && ![old[name], change[name]].some((value) => isEqual(value, other[name])),
  )
  if (isClash) return null
  return Object.fromEntries(Object.entries({ ...other, ...change }).filter(([, value]) => value !== undefined))
}
