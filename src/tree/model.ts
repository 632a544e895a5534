/*
 * Treats the tree as a flat list of nodes linked by parentId and derives orders, groups, paths,
 * filters, counts, move checks and visible rows from it. applyTreeSortOrder has to run before
 * groupTreeChildren for a sort mode to show, because the groups are sorted by sortOrder alone
 * within each kind. The resulting children map feeds collectDescendantIds, findMoveRefusal and
 * listTreeRows. withSharedRoots marks shared branches, on which the ownership counts and move
 * rules rest. The id index is cached per list object, so a list must not be changed in place once
 * it has been indexed.
 */
import type { NodeCapabilities } from '@/api/listingRecords'
import type { Flag } from '@/api/records'
import { groupBy } from '@/lib/groupBy'

export type { NodeCapabilities }

/** The content tree: folders (notebooks) and documents (notes) of a space, and shared branches. */

export type NodeKind = 'folder' | 'note' | 'markdown'
export type TreeImportKind = 'markdown' | 'word' | 'article'

export interface KnowledgeTreeNode {
  /** `notebook:<notebook id>` or `note:<note id>`. */
  id: string
  /** null for roots, also for shared ones. */
  parentId: string | null
  title: string
  nodeType: NodeKind
  resourceType: 'notebook' | 'note'
  resourceId: string
  /**
   * Only comparable between siblings. applyTreeSortOrder replaces it with the position under the
   * parent, starting at 0.
   */
  sortOrder: number
  isExpanded: Flag
  isPinned: Flag
  isFavorite: Flag
  isLocked: Flag
  isDeleted: Flag
  isPasswordProtected: Flag
  /** A folder's emoji, possibly empty. */
  icon: string
  /** Number of children on the server, including those that the client hides. */
  childCount: number
  /** Id of the root of a shared branch, on all nodes of the branch including the root. */
  sharedRootId?: string
  createdAt: string
  updatedAt: string
  access: { source: string; capabilities: NodeCapabilities }
}

/** Children by parent id, in their order. null: the roots. */
export type TreeChildren = ReadonlyMap<string | null, readonly KnowledgeTreeNode[]>
export type TreeIndex = ReadonlyMap<string, KnowledgeTreeNode>

export type TreeRowEntry =
  | { node: KnowledgeTreeNode; level: number; hasChildren: boolean; isExpanded: boolean }
  | { node: null; level: number; newId: string }

/** New nodes that are being named, by parent id. */
export type NewIdsByParent = ReadonlyMap<string | null, readonly string[]>

export const treeSortModes = ['manual', 'title-asc', 'title-desc', 'updated-desc', 'created-desc'] as const
export type TreeSortMode = (typeof treeSortModes)[number]

/**
 * Numeric puts "Note 2" before "Note 10". With base sensitivity "Resume" and "résumé" are equal,
 * so the next criterion decides between them.
 */
const compareTitles = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }).compare
const compareIds = new Intl.Collator().compare
const parsedTimes = new Map<string, number>()
/**
 * Weak keys let an index go together with its list once nothing else holds that list.
 */
const cachedIndexes = new WeakMap<readonly KnowledgeTreeNode[], TreeIndex>()

/**
 * The first difference that isn't zero wins. Kind comes before the mode, so folders stay on top
 * even with 'title-desc', and the ids at the end keep the order stable when the titles are equal
 * too.
 */
export function compareTreeNodes(a: KnowledgeTreeNode, b: KnowledgeTreeNode, mode: TreeSortMode): number {
  return (
    kindRank(a) - kindRank(b) ||
    compareByMode(a, b, mode) ||
    a.sortOrder - b.sortOrder ||
    compareTitles(a.title, b.title) ||
    compareIds(a.id, b.id)
  )
}

/**
 * Folders 0, pinned notes 1, the rest 2. A pin on a folder has no effect here.
 */
function kindRank(node: KnowledgeTreeNode): number {
  if (node.nodeType === 'folder') return 0
  return node.resourceType === 'note' && node.isPinned ? 1 : 2
}

function compareByMode(a: KnowledgeTreeNode, b: KnowledgeTreeNode, mode: TreeSortMode): number {
  switch (mode) {
    case 'title-asc':
      return compareTitles(a.title, b.title)
    case 'title-desc':
      return compareTitles(b.title, a.title)
    case 'updated-desc':
      return timeOf(b.updatedAt) - timeOf(a.updatedAt)
    case 'created-desc':
      return timeOf(b.createdAt) - timeOf(a.createdAt)
    default:
      return a.sortOrder - b.sortOrder
  }
}

/** Cached, since sorting needs the times many times. */
function timeOf(text: string): number {
  let time = parsedTimes.get(text)
  if (time === undefined) {
    // Keeps the cache from growing without bound. Dropping it costs only parsing the texts again.
    if (parsedTimes.size > 50_000) parsedTimes.clear()
    // Date.parse gives NaN for an unreadable text, which would make comparisons inconsistent. As 0
    // such a node counts as the oldest and comes last in the descending modes.
    time = Date.parse(text) || 0
    parsedTimes.set(text, time)
  }
  return time
}

/** Writes the order of the mode into `sortOrder`, which all views use. */
export function applyTreeSortOrder(nodes: KnowledgeTreeNode[], mode: TreeSortMode): KnowledgeTreeNode[] {
  if (mode === 'manual') return nodes
  const positions = new Map<string, number>()
  for (const siblings of byParent(nodes).values()) {
    // Sorts the group in place and compares the old sortOrder values, which stay untouched until
    // the nodes are copied below.
    siblings.sort((a, b) => compareTreeNodes(a, b, mode))
    for (const [position, node] of siblings.entries()) positions.set(node.id, position)
  }
  return nodes.map((node) => ({ ...node, sortOrder: positions.get(node.id) ?? node.sortOrder }))
}

/**
 * A missing parentId counts as null, so that roots end up in one group.
 */
const byParent = (nodes: readonly KnowledgeTreeNode[]) => groupBy(nodes, ({ parentId }) => parentId ?? null)

export function groupTreeChildren(nodes: readonly KnowledgeTreeNode[]): TreeChildren {
  const groups = byParent(nodes)
  for (const siblings of groups.values()) siblings.sort((a, b) => compareTreeNodes(a, b, 'manual'))
  return groups
}

/** All ids below a node, without its own. */
export function collectDescendantIds(id: string, children: TreeChildren): Set<string> {
  // Doubles as the guard against cycles: an id found before isn't queued again, so the walk ends
  // even if parents form a loop.
  const found = new Set<string>()
  const pendingIds = [id]
  for (let currentId = pendingIds.pop(); currentId !== undefined; currentId = pendingIds.pop()) {
    for (const child of children.get(currentId) ?? []) {
      if (child.id === id || found.has(child.id)) continue
      found.add(child.id)
      pendingIds.push(child.id)
    }
  }
  return found
}

/** Cached by list, since every save needs it. */
export function indexTreeNodes(nodes: readonly KnowledgeTreeNode[]): TreeIndex {
  // The key is the list object, not its content. A new list with the same nodes gets a new index.
  const cached = cachedIndexes.get(nodes)
  if (cached) return cached
  const index = new Map(nodes.map((node) => [node.id, node]))
  cachedIndexes.set(nodes, index)
  return index
}

/** Root first, without the node itself. */
export function getNodeAncestors(
  node: KnowledgeTreeNode | undefined,
  nodes: readonly KnowledgeTreeNode[] | TreeIndex,
): KnowledgeTreeNode[] {
  if (!node) return []
  const byId = nodes instanceof Map ? (nodes as TreeIndex) : indexTreeNodes(nodes as readonly KnowledgeTreeNode[])
  const path = new Set<KnowledgeTreeNode>()
  // Climbs until a parent isn't in the index. Meeting the start node or a collected one again
  // means a loop and ends the climb as well. For c in a > b > c it collects b, then a, and the
  // reversal gives a, b.
  for (let current = byId.get(node.parentId ?? ''); current && current.id !== node.id && !path.has(current); ) {
    path.add(current)
    current = byId.get(current.parentId ?? '')
  }
  return [...path].reverse()
}

/** The matching nodes with their ancestors. */
export function filterTreeByTitle(nodes: readonly KnowledgeTreeNode[], query: string): readonly KnowledgeTreeNode[] {
  // Older imports from macOS have titles with "é" as two characters.
  const normalize = (text: string) => text.normalize('NFC').toLocaleLowerCase()
  const searchText = normalize(query.trim())
  // Returns the same list object, so its cached index and memos that depend on the list stay
  // valid.
  if (!searchText) return nodes
  const byId = indexTreeNodes(nodes)
  const matchingIds = new Set<string>()
  for (const node of nodes) {
    if (!normalize(node.title).includes(searchText)) continue
    for (
      let current: KnowledgeTreeNode | undefined = node;
      current && !matchingIds.has(current.id);
      current = byId.get(current.parentId ?? '')
    ) {
      // The climb can stop at an id that is already in the set, since the walk that added it went
      // on to its ancestors.
      matchingIds.add(current.id)
    }
  }
  return nodes.filter(({ id }) => matchingIds.has(id))
}

/**
 * Counts over the flat list, so notes at the root and at any depth are included.
 */
export function countOwnedNotes(nodes: readonly KnowledgeTreeNode[]): number {
  return nodes.filter((node) => isOwned(node) && node.resourceType === 'note').length
}

const isOwned = (node: KnowledgeTreeNode) => !node.sharedRootId && !node.isDeleted

/**
 * Counts notes at any depth below each owned root folder. Folders without notes get 0; root notes
 * and shared branches get no entry. The children map holds owned nodes only, so a deleted folder
 * also cuts off what is below it.
 */
export function countRootFolderNotes(nodes: readonly KnowledgeTreeNode[]): Map<string, number> {
  const children = byParent(nodes.filter(isOwned))
  const noteIds = new Set(nodes.filter(({ resourceType }) => resourceType === 'note').map(({ id }) => id))
  const roots = (children.get(null) ?? []).filter(({ nodeType }) => nodeType === 'folder')
  return new Map(
    roots.map(({ id }) => [id, [...collectDescendantIds(id, children)].filter((below) => noteIds.has(below)).length]),
  )
}

/**
 * Expects whole branches up to a root with a null parentId, where the climb ends. Returns copies
 * and leaves the given nodes as they are.
 */
export function withSharedRoots(nodes: readonly KnowledgeTreeNode[]): KnowledgeTreeNode[] {
  const parents = new Map(nodes.map(({ id, parentId }) => [id, parentId]))
  const roots = new Map<string, string>()

  function rootOf(id: string): string {
    const path: string[] = []
    let currentId: string | null | undefined = id
    while (currentId && !roots.has(currentId)) {
      // A provisional entry that marks the id as visited, so a loop of parents ends the climb. The
      // final root overwrites it below.
      roots.set(currentId, currentId)
      path.push(currentId)
      currentId = parents.get(currentId)
    }
    // Either the climb met an id with a known root, or it ran out of parents and the last id on
    // the path is the root. For n in r > f > n the path is n, f, r, so r is stored for the three,
    // and a later call for f finds it at once.
    const root = (currentId && roots.get(currentId)) || (path.at(-1) ?? id)
    for (const below of path) roots.set(below, root)
    return root
  }

  return nodes.map((node) => {
    const sharedRootId = rootOf(node.id)
    const source = sharedRootId === node.id ? 'direct' : 'inherited'
    return { ...node, sharedRootId, access: { ...node.access, source } }
  })
}

export const isSharedRoot = (node: KnowledgeTreeNode): boolean => !!node.sharedRootId && node.sharedRootId === node.id

/**
 * The root of a shared branch stays where it is, whatever its capabilities say.
 */
export function isMovable(node: KnowledgeTreeNode): boolean {
  return node.access.capabilities.canMove && !node.isLocked && !isSharedRoot(node)
}

type MoveRefusal = 'ownAndShared' | 'sharedRoot' | 'intoItself'

/** The reason why a node can't be moved below another one. undefined if it can. */
export function findMoveRefusal(
  source: KnowledgeTreeNode,
  target: KnowledgeTreeNode,
  children: TreeChildren,
): MoveRefusal | undefined {
  // Compares only whether each side is shared: nodes can't cross between the own tree and shared
  // branches in either direction.
  if (!!source.sharedRootId !== !!target.sharedRootId) return 'ownAndShared'
  // Passed over for two own nodes. Shared ones must have the same root, and the source must not be
  // that root.
  if (source.sharedRootId && !canMoveWithinSharedRoot(source, target)) return 'sharedRoot'
  if (collectDescendantIds(source.id, children).has(target.id)) return 'intoItself'
  return undefined
}

function canMoveWithinSharedRoot(source: KnowledgeTreeNode, target: KnowledgeTreeNode): boolean {
  return !!source.sharedRootId && !isSharedRoot(source) && source.sharedRootId === target.sharedRootId
}

export const listNewRows = (parentId: string | null, newIdsByParent: NewIdsByParent): TreeRowEntry[] =>
  (newIdsByParent.get(parentId) ?? []).map((newId) => ({ node: null, level: 0, newId }))

export function listTreeRows(
  roots: readonly KnowledgeTreeNode[],
  children: TreeChildren,
  isOpen: (node: KnowledgeTreeNode) => boolean,
  newIdsByParent: NewIdsByParent = new Map(),
): TreeRowEntry[] {
  const rows: TreeRowEntry[] = []
  const seen = new Set<string>()
  const stack: { node: KnowledgeTreeNode | string; level: number }[] = []
  function pushRows(nodes: readonly (KnowledgeTreeNode | string)[], level: number): void {
    // The stack gives back the last entry first, so pushing in reverse makes rows come out in the
    // given order.
    for (const node of [...nodes].reverse()) stack.push({ node, level })
  }
  pushRows(roots, 0)
  for (let next = stack.pop(); next; next = stack.pop()) {
    const { node, level } = next
    if (typeof node === 'string') {
      rows.push({ node: null, level, newId: node })
      continue
    }
    // A node gets one row at most, which also ends the walk if children lead back to a parent.
    if (seen.has(node.id)) continue
    seen.add(node.id)
    const childNodes = children.get(node.id) ?? []
    const newIds = newIdsByParent.get(node.id) ?? []
    // childCount includes children that the client hides, so a node can count as having children
    // though none are listed below it.
    const hasChildren = childNodes.length > 0 || node.childCount > 0 || newIds.length > 0
    const isExpanded = hasChildren && isOpen(node)
    rows.push({ node, level, hasChildren, isExpanded })
    // Pushed on top of the waiting siblings, so a branch is finished before the next sibling. With
    // roots A and B, and A open with child c and new id x, the rows are A 0, c 1, x 1, B 0.
    if (isExpanded) pushRows([...childNodes, ...newIds], level + 1)
  }
  return rows
}
