/*
 * Compares two versions of a document and expresses the difference between their lists as patch
 * operations. Each planner first reads both versions into models keyed by block id, and gives up
 * with null as soon as the change does not fit its strategy. The planners for a single operation
 * derive candidates from ids and neighbours, and keep one that passes isExactPatch. The batch
 * planner instead grows a list of operations against a working copy, so each step sees the
 * document as the previous steps left it.
 */
import type { RichTextDocument, RichTextNode } from '../formats'
import { type BlockPatchPlan, createPlan, patchNodeOf } from './documentPlans'
import { isSameJson } from './isSameJson'
import {
  applyBlockOperation,
  type BlockPatchOperation,
  blockIdOf,
  isList,
  itemTypeOf,
  type ListItemCreate,
  type ListItemMove,
  simpleListItem,
} from './operations'
import { isBlockId } from './sanitizePatchNode'
import { copyForOperations, isExactPatch } from './tryOperations'

/* Strategies for list items that were added, removed, edited, moved or lifted out of their list. */

interface Item {
  id: string
  node: RichTextNode
  list: RichTextNode
  /**
   * Number of lists around the item: 1 in a top-level list, 2 in a list nested in one of its
   * items.
   */
  depth: number
  /** Index among all items of the document. */
  order: number
  /** Id of the item that contains this item's list. */
  parent: string | null
  /**
   * Neighbours in the same list, null at its ends. Moving one item therefore also changes these
   * links in the items around its old and new place.
   */
  previous: string | null
  next: string | null
}

const maxItems = 5000
/**
 * Counts items whose parent or neighbours changed, not just the item the user moved: swapping two
 * items already gives 2.
 */
const maxMovedItems = 16
const itemTypes = new Set(['listItem', 'taskItem'])

/** Finds a single added or removed item. */
export function planListStructure(old: RichTextDocument, next: RichTextDocument): BlockPatchPlan | null {
  const models = readBoth(old, next)
  if (!models) return null
  const [before, after] = models
  const added = missingFrom(after.items.keys(), before.items).map((id) => after.items.get(id) as Item)
  const removed = missingFrom(before.items.keys(), after.items).map((id) => before.items.get(id) as Item)
  if (added.length + removed.length !== 1) return null
  // Holds exactly one entry from here on, which is null if the item is more than a single plain
  // paragraph.
  const changed = [...added, ...removed].map(({ node }) => simpleListItem(node))
  const newIds = missingFrom(after.ids, before.ids)
  const removedIds = missingFrom(before.ids, after.ids)
  // No block other than the item and its paragraph may have appeared or vanished, because one
  // operation could not explain that.
  if (!areIdsOf([...newIds, ...removedIds], changed)) return null
  const [item] = added
  // A new item is placed relative to a neighbour that the old document already has. For [a] to [a,
  // n] that is "after a", for [a] to [n, a] "before a". An item that is alone in a new list has no
  // such neighbour, so there is no candidate and the result is null.
  const candidates: BlockPatchOperation[] = item
    ? [
        ...(item.previous && before.items.has(item.previous)
          ? [toCreateOperation(changed[0] as RichTextNode, item.previous, 'after')]
          : []),
        ...(item.next && before.items.has(item.next)
          ? [toCreateOperation(changed[0] as RichTextNode, item.next, 'before')]
          : []),
      ]
    : removed.map(({ id: blockId }) => ({ type: 'delete', scope: 'listItem', blockId }))
  const found = candidates.find((operation) => isExactPatch(old, [operation], next))
  return found ? createPlan('list-structure', [found]) : null
}

function missingFrom<T>(keys: Iterable<T>, known: { has(key: T): boolean }): T[] {
  return [...keys].filter((key) => !known.has(key))
}

/** Whether `ids` are exactly the ids of these simple items and their paragraphs. */
function areIdsOf(ids: readonly string[], items: readonly (RichTextNode | null)[]): items is RichTextNode[] {
  // Each simple item contributes two ids: item ia with paragraph a gives {ia, a}. A null item puts
  // a useless entry into the set, but the first check below rejects it. Without items, `ids` must
  // be empty as well.
  const expected = new Set(items.flatMap((item) => [item, item?.content?.[0]].map((node) => node && blockIdOf(node))))
  return items.every((item) => item !== null) && ids.length === expected.size && ids.every((id) => expected.has(id))
}

interface ListModel {
  /**
   * Ids of all blocks that have one, inside and outside of lists.
   */
  ids: Set<string>
  items: Map<string, Item>
  /** Nested lists first. */
  lists: RichTextNode[]
}

/** Returns null if one document has too many items. */
function readBoth(old: RichTextDocument, next: RichTextDocument): [ListModel, ListModel] | null {
  const before = readLists(old)
  const after = readLists(next)
  return before && after && Math.max(before.items.size, after.items.size) <= maxItems ? [before, after] : null
}

/** Returns null if ids are missing or duplicated, or a list contains other nodes than its items. */
function readLists(document: RichTextDocument): ListModel | null {
  const model: ListModel = { ids: new Set(), items: new Map(), lists: [] }
  function walk(node: RichTextNode, depth: number, parent: string | null): boolean {
    const id = blockIdOf(node) ?? null
    // Blocks outside of lists may lack an id, but an invalid or repeated one makes lookups by id
    // ambiguous and ends the whole walk.
    if (id !== null && (!isBlockId(id) || model.ids.has(id))) return false
    if (id !== null) model.ids.add(id)
    const children = node.content ?? []
    if (!isList(node)) {
      // Passing through an item makes it the parent of the lists below. Other nodes hand on the
      // parent they were given, and the depth grows only at lists.
      const isOk = children.every((child) => walk(child, depth, itemTypes.has(node.type) ? id : parent))
      return isOk
    }
    const ids = children.map(blockIdOf)
    const areItems = children.every(({ type }, index) => type === itemTypeOf(node) && isBlockId(ids[index]))
    if (!areItems) return false
    const areValid = children.every((child, index) => {
      // Indexes before the first and after the last item yield undefined, which the defaults turn
      // into null.
      const [itemId, previous = null, next = null] = [ids[index], ids[index - 1], ids[index + 1]] as string[]
      // The map's size before insertion is the item's position in document order. An item is added
      // before its own nested items: for a containing b, followed by c, the orders are 0, 1 and 2.
      const location = { list: node, depth: depth + 1, order: model.items.size, parent, previous, next }
      model.items.set(itemId as string, { id: itemId as string, node: child, ...location })
      return walk(child, depth + 1, parent)
    })
    // Pushed after the walk through the children, which is what puts nested lists before the outer
    // ones.
    model.lists.push(node)
    return areValid
  }
  return walk(document, 0, null) ? model : null
}

function toCreateOperation(node: RichTextNode, targetBlockId: string, position: 'before' | 'after'): ListItemCreate {
  // The item keeps the id it has in the new document, so later operations of a batch can refer to
  // it.
  const blockId = String(blockIdOf(node))
  return { type: 'create', scope: 'listItem', clientId: blockId, blockId, targetBlockId, position, node }
}

/** Finds several added, removed or edited items. */
export function planListBatch(old: RichTextDocument, next: RichTextDocument): BlockPatchPlan | null {
  // Shrinks each outermost list to its type. Everything outside of lists must then be equal, and
  // the lists must have the same types in the same places.
  const withoutListContent = (node: RichTextNode) => mapLists(node, ({ type }) => [{ type }])
  const models = isSameJson(withoutListContent(old), withoutListContent(next)) ? readBoth(old, next) : null
  if (!models) return null
  const [before, after] = models
  const added = missingFrom(after.items.keys(), before.items).map((id) => after.items.get(id) as Item)
  const removed = missingFrom(before.items.keys(), after.items).map((id) => before.items.get(id) as Item)
  const newNodes = added.map(({ node }) => simpleListItem(node))
  const removedNodes = removed.map(({ node }) => simpleListItem(node))
  if (!areIdsOf(missingFrom(after.ids, before.ids), newNodes)) return null
  if (!areIdsOf(missingFrom(before.ids, after.ids), removedNodes)) return null
  const batch = createBatch(old)
  // The order counts, and the first failing step ends the chain. Deleting the last item of a list
  // also removes the list, so new items need a surviving neighbour. Ordering comes last because it
  // expects each item of the new list to exist already.
  const isDone =
    [...before.items.values()].every((item) => editItem(batch, item, after.items.get(item.id))) &&
    removed.every(({ id: blockId }) => batch.add({ type: 'delete', scope: 'listItem', blockId })) &&
    addItems(batch, added, newNodes) &&
    after.lists.every((list) => orderItems(batch, list))
  // A change that needs fewer than two operations is not a batch.
  return isDone && batch.operations.length >= 2 ? createPlan('list-batch', batch.operations) : null
}

/** Replaces every list with the result of `change`. */
function mapLists(node: RichTextNode, change: (list: RichTextNode) => RichTextNode[]): RichTextNode {
  // The given node stays unchanged: nodes with content are copied. Since the results are
  // flattened, `change` can drop a list by returning an empty array. A replaced list is not
  // searched for further lists.
  if (!node.content) return node
  const content = node.content.flatMap((child) => (isList(child) ? change(child) : [mapLists(child, change)]))
  return { ...node, content }
}

type Batch = ReturnType<typeof createBatch>

/** Applies each operation immediately, so that later ones build on its result. */
function createBatch(old: RichTextDocument) {
  const operations: BlockPatchOperation[] = []
  const document = copyForOperations(old)
  // Cache for listOf. Any operation can move items to other lists, so `add` discards it and the
  // next lookup rebuilds it.
  let lists: Map<unknown, RichTextNode> | null = null
  return {
    operations,
    add(operation: BlockPatchOperation): boolean {
      operations.push(operation)
      lists = null
      // The 101st operation is recorded but no longer applied, and the result is false.
      return operations.length <= 100 && applyBlockOperation(document, operation)
    },
    listOf(itemId: string): RichTextNode | undefined {
      lists ??= listsByItem(document)
      return lists.get(itemId)
    },
  }
}

function listsByItem(node: RichTextNode, lists = new Map<unknown, RichTextNode>()): Map<unknown, RichTextNode> {
  for (const child of node.content ?? []) {
    // The key is the id of a list's direct child, so an item of a nested list maps to that inner
    // list.
    if (isList(node)) lists.set(blockIdOf(child), node)
    listsByItem(child, lists)
  }
  return lists
}

function editItem(batch: Batch, old: Item, next: Item | undefined): boolean {
  // The item was removed, which the delete step of the batch handles.
  if (!next) return true
  if (old.node.type !== next.node.type || old.list.type !== next.list.type) return false
  // Nested lists are left out because their items are compared on their own. Otherwise an edit
  // deep inside would count as an edit of each item around it.
  if (isSameJson(withoutLists(old.node), withoutLists(next.node))) return true
  const before = onlyParagraph(old.node)
  const after = onlyParagraph(next.node)
  const node = after && patchNodeOf(after)
  // The replacement is addressed by the paragraph's id, not the item's, so this id must be the
  // same in both versions.
  if (!before || !node || blockIdOf(before) !== blockIdOf(node)) return false
  return batch.add({ type: 'replace', blockId: String(blockIdOf(node)), node })
}

const withoutLists = (node: RichTextNode) => mapLists(node, () => [])

function onlyParagraph({ content = [] }: RichTextNode): RichTextNode | null {
  // Other blocks beside the paragraph are ignored, but a second paragraph makes the result null.
  const [paragraph, ...more] = content.filter(({ type }) => type === 'paragraph')
  return paragraph && more.length === 0 ? paragraph : null
}

/** An item can be added once one of its neighbours exists. */
function addItems(batch: Batch, added: readonly Item[], nodes: readonly RichTextNode[]): boolean {
  let pending = added.map((item, index) => ({ item, node: nodes[index] as RichTextNode }))
  while (pending.length > 0) {
    // The filter has a side effect: it adds what it can and keeps the rest. For [a] to [n, m, a],
    // the first pass skips n, as m does not exist yet, and creates m before a. The second pass
    // creates n before m.
    const remaining = pending.filter(({ item: { previous, next }, node }) => {
      if (previous && batch.listOf(previous)) return !batch.add(toCreateOperation(node, previous, 'after'))
      if (next && batch.listOf(next)) return !batch.add(toCreateOperation(node, next, 'before'))
      return true
    })
    // A pass without progress means that no neighbour of the remaining items will ever exist, as
    // in an entirely new list.
    if (remaining.length === pending.length || batch.operations.length > 100) return false
    pending = remaining
  }
  return true
}

function orderItems(batch: Batch, list: RichTextNode): boolean {
  const expected = (list.content ?? []).map(blockIdOf) as string[]
  if (expected.length < 2) return true
  // Lists of the working copy are found through their items, so one known item is enough to read
  // the current order.
  const existingId = expected.find((id) => batch.listOf(id))
  if (!existingId) return false
  const order = () => (batch.listOf(existingId)?.content ?? []).map(blockIdOf) as string[]
  let current = order()
  // Fixes the positions from left to right. For [a, b, c] to [c, a, b], position 0 holds a, so c
  // moves before a. The order read again afterwards already matches, and no other move follows.
  return expected.every((blockId, index) => {
    // The current list can be too short if an item still has to come from another list. That item
    // then goes after the last one.
    const targetBlockId = current[index] ?? current.at(-1)
    if (!targetBlockId || targetBlockId === blockId) return true
    const position = current[index] ? 'before' : 'after'
    const isMoved = batch.add({ type: 'move', scope: 'listItem', blockId, targetBlockId, position })
    current = order()
    return isMoved
  })
}

/** Finds an item at the end of a list that became a paragraph. */
export function planListLift(old: RichTextDocument, next: RichTextDocument): BlockPatchPlan | null {
  const before = readLists(old)
  const after = readLists(next)
  if (!before || !after || missingFrom(after.ids, before.ids).length > 0) return null
  // The item's id must be the only one to vanish: its paragraph lives on outside the list with its
  // own id.
  const [blockId, ...others] = missingFrom(before.ids, after.ids)
  if (!blockId || others.length > 0 || before.items.size !== after.items.size + 1 || !before.items.has(blockId)) {
    return null
  }
  const positions = ['before', 'after'] as const
  // Both sides of the list are tried. If the item was alone in its list, both give the same
  // document and "before" wins.
  const lifts = positions.map((position) => ({ type: 'lift', scope: 'listItem', blockId, position }) as const)
  const found = lifts.find((operation) => isExactPatch(old, [operation], next))
  return found ? createPlan('list-lift', [found]) : null
}

/** Finds a single item that was indented, outdented or moved. */
export function planListHierarchy(old: RichTextDocument, next: RichTextDocument): BlockPatchPlan | null {
  const models = isSameJson(withoutLists(old), withoutLists(next)) ? readBoth(old, next) : null
  if (!models) return null
  const [before, after] = models
  if (before.items.size !== after.items.size) return null
  // With equal counts and a counterpart for each old item, both documents contain the same set of
  // items.
  const pairs = [...before.items.values()].map((item) => ({ item, now: after.items.get(item.id) }))
  if (!pairs.every(hasSamePayload)) return null
  const moved = pairs.filter(
    ({ item, now }) => item.parent !== now.parent || item.previous !== now.previous || item.next !== now.next,
  )
  if (moved.length < 1 || moved.length > maxMovedItems) return null
  // Each affected item proposes moves, since the links alone don't tell which one was moved. Of
  // those that lead to the new document, the lowest rank wins.
  const found = moved
    .flatMap((pair) => movesOf(pair).map((operation) => ({ operation, rank: rankOf(pair, operation) })))
    .filter(({ operation }) => isExactPatch(old, [operation], next))
    .sort((a, b) => (a.rank < b.rank ? -1 : 1))[0]
  return found ? createPlan('list-hierarchy', [found.operation]) : null
}

interface MovedItem {
  item: Item
  now: Item
}

function hasSamePayload(pair: { item: Item; now?: Item }): pair is MovedItem {
  return (
    pair.now !== undefined &&
    pair.item.node.type === pair.now.node.type &&
    isSameJson(withoutLists(pair.item.node), withoutLists(pair.now.node))
  )
}

function movesOf({ item, now }: MovedItem): ListItemMove[] {
  const candidates: [position: ListItemMove['position'], target: string | null][] = [
    ['inside', now.depth === item.depth + 1 ? now.parent : null],
    ['after', now.previous],
    ['before', now.next],
    ['after', now.depth === item.depth - 1 ? item.parent : null],
  ]
  // Two candidates can be the same move. If b leaves its parent a and follows it, a is both the
  // new previous item and the old parent, so "after a" would appear twice.
  const names = new Set<string>()
  return candidates.flatMap(([position, targetBlockId]) => {
    const name = `${position} ${targetBlockId}`
    if (!targetBlockId || targetBlockId === item.id || names.has(name)) return []
    names.add(name)
    return [{ type: 'move', scope: 'listItem', blockId: item.id, targetBlockId, position } as const]
  })
}

/** Sort key for moves with the same result: the one closest to the user's action comes first. */
function rankOf({ item, now }: MovedItem, { blockId, targetBlockId, position }: ListItemMove): string {
  const isElsewhere = item.depth !== now.depth || item.parent !== now.parent
  // Indenting comes first, then other changes of depth or parent, then reordering under the same
  // parent.
  const kind = position === 'inside' ? 0 : isElsewhere ? 1 : 2
  const direction = now.order < item.order ? 0 : 1
  // The first three parts are single digits, so comparing strings orders them like numbers, and
  // the ids break ties. For [a, b] to [b, a], "b before a" starts with 2:0:0 and "a after b" with
  // 2:1:1, so b counts as the moved item.
  return [kind, direction, ['before', 'after', 'inside'].indexOf(position), blockId, targetBlockId].join(':')
}
