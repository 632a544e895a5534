import { isEqual, mergeChange, mergeLists } from '@/lib/mergeChange'
import { mergeOrder } from '@/lib/mergeOrder'
import { mergeTexts } from '@/lib/threeWayMerge'
import type { MindMapDocument, MindMapNode } from './document'

/* Three-way merge of a map that was changed in two places. Nodes are matched by their ids. */

interface TreeEntry {
  node: MindMapNode
  parent: string | null
}

type Fields = Record<string, unknown>

/** Fields of the view, for which either change may win. */
const viewFields = new Set(['collapsed', 'width'])

/** Returns `null` if both changed the same field of a node, or one deleted a node that the other changed. */
export function mergeMindMaps(
  base: MindMapDocument,
  mine: MindMapDocument,
  theirs: MindMapDocument,
): MindMapDocument | null {
  const [baseEntries, ownEntries, otherEntries] = [entriesOf(base.root), entriesOf(mine.root), entriesOf(theirs.root)]
  const merged = new Map<string, { fields: Fields; parent: string | null }>()
  for (const id of new Set([...otherEntries.keys(), ...ownEntries.keys()])) {
    const [old, own, other] = [baseEntries.get(id), ownEntries.get(id), otherEntries.get(id)]
    if (old && (!own || !other)) {
      const remaining = own ?? other
      if (remaining && !isSame(remaining, old)) return null
      continue
    }
    const [a, b] = [own ?? other, other ?? own] as [TreeEntry, TreeEntry]
    const parent = mergeValue(old?.parent, a.parent, b.parent)
    // The text of the root is the title of the map and is merged like titles.
    const isTitle = old !== undefined && id === base.root.id
    const ownNode = isTitle ? { ...a.node, text: mergeTexts(old.node.text, a.node.text, b.node.text) } : a.node
    const mayConflict = (name: string) => viewFields.has(name) || (isTitle && name === 'text')
    const fields = mergeFields(fieldsOf(old?.node), fieldsOf(ownNode), fieldsOf(b.node), mayConflict)
    if (parent === undefined || !fields) return null
    merged.set(id, { fields, parent })
  }

  const children = new Map<string, Set<string>>()
  for (const [id, { parent }] of merged) {
    if (parent !== null) children.set(parent, (children.get(parent) ?? new Set()).add(id))
  }
  let builtCount = 0

  function buildNode(id: string): MindMapNode {
    builtCount += 1
    const [old, own, other] = [baseEntries, ownEntries, otherEntries].map((entries) =>
      entries.get(id)?.node.children.map(({ id }) => id),
    )
    const order = mergeOrder(old ?? [], other ?? [], own ?? [], (child) => !!children.get(id)?.has(child))
    return { ...(merged.get(id)?.fields as unknown as MindMapNode), children: order.map(buildNode) }
  }

  if (!merged.has(mine.root.id) || mine.root.id !== theirs.root.id) return null
  const root = buildNode(mine.root.id)
  // Some nodes have lost their parent, or two branches were moved into each other.
  if (builtCount !== merged.size) return null
  const { root: _b, relations: oldRelations, boundaries: oldBoundaries, ...old } = base
  const { root: _m, relations: ownRelations, boundaries: ownBoundaries, ...own } = mine
  const { root: _t, relations: otherRelations, boundaries: otherBoundaries, ...other } = theirs
  const relations = mergeOptionalLists(oldRelations, ownRelations, otherRelations)
  const boundaries = mergeOptionalLists(oldBoundaries, ownBoundaries, otherBoundaries)
  return {
    ...mergeFields({ ...old }, { ...own }, { ...other }, () => true),
    root,
    ...(relations && { relations }),
    ...(boundaries && { boundaries }),
  }
}

function entriesOf(root: MindMapNode): Map<string, TreeEntry> {
  const entries = new Map<string, TreeEntry>()
  function add(node: MindMapNode, parent: string | null): void {
    entries.set(node.id, { node, parent })
    for (const child of node.children) add(child, node.id)
  }
  add(root, null)
  return entries
}

function fieldsOf(node: MindMapNode | undefined): Fields {
  const { children: _, ...fields } = node ?? { children: [] }
  return fields
}

function mergeOptionalLists<T>(old?: readonly T[], own?: readonly T[], other?: readonly T[]): T[] | undefined {
  return own || other ? mergeLists(old ?? [], own ?? [], other ?? []) : undefined
}

const isSame = (a: TreeEntry, b: TreeEntry) => a.parent === b.parent && isEqual(fieldsOf(a.node), fieldsOf(b.node))

/** Returns the changed value, or `undefined` if both changed it differently. */
function mergeValue<T>(old: T | undefined, own: T, other: T): T | undefined {
  if (isEqual(own, other) || isEqual(other, old)) return own
  return isEqual(own, old) ? other : undefined
}

/** Merges the fields of a node. Returns `null` if both changed the same field differently. */
function mergeFields(old: Fields, own: Fields, other: Fields, mayConflict: (name: string) => boolean): Fields | null {
  const removedFields = Object.fromEntries(Object.keys(old).map((name) => [name, undefined]))
  const change = mergeChange({ ...removedFields, ...own, base: old })
  const hasConflict = Object.keys(change).some(
    (name) => !mayConflict(name) && ![old[name], change[name]].some((value) => isEqual(value, other[name])),
  )
  if (hasConflict) return null
  return Object.fromEntries(Object.entries({ ...other, ...change }).filter(([, value]) => value !== undefined))
}
