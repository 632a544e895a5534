import { isEqual, mergeChange, mergeLists } from '@/lib/mergeChange'
import { mergeOrder } from '@/lib/mergeOrder'
import { mergeTexts } from '@/lib/threeWayMerge'
import type { MindMapDocument, MindMapNode } from './document'

/* Three-way merge of a map that was changed in two places. Nodes are matched by their ids. */

interface Place {
  node: MindMapNode
  parent: string | null
}

type Fields = Record<string, unknown>

/** Fields of the view, for which either change may win. */
const ofTheView = new Set(['collapsed', 'width'])

/** Returns `null` if both changed the same field of a node, or one deleted a node that the other changed. */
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
    // The text of the root is the title of the map and is merged like titles.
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
  // Some nodes have lost their parent, or two branches were moved into each other.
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

/** Merges lists of relations or frames, which maps may not have. */
function joinExtras<T>(old?: readonly T[], own?: readonly T[], other?: readonly T[]): T[] | undefined {
  return own || other ? mergeLists(old ?? [], own ?? [], other ?? []) : undefined
}

const isSame = (a: Place, b: Place) => a.parent === b.parent && isEqual(fieldsOf(a.node), fieldsOf(b.node))

/** Returns the changed value, or `undefined` if both changed it differently. */
function pick<T>(old: T | undefined, own: T, other: T): T | undefined {
  if (isEqual(own, other) || isEqual(other, old)) return own
  return isEqual(own, old) ? other : undefined
}

/** Merges the fields of a node. Returns `null` if both changed the same field differently. */
function joinFields(old: Fields, own: Fields, other: Fields, mayWin: (name: string) => boolean): Fields | null {
  const without = Object.fromEntries(Object.keys(old).map((name) => [name, undefined]))
  const change = mergeChange({ ...without, ...own, base: old })
  const isClash = Object.keys(change).some(
    (name) => !mayWin(name) && ![old[name], change[name]].some((value) => isEqual(value, other[name])),
  )
  if (isClash) return null
  return Object.fromEntries(Object.entries({ ...other, ...change }).filter(([, value]) => value !== undefined))
}
