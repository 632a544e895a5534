import type { NodeCapabilities } from '@/api/listingRecords'
import type { Flag } from '@/api/records'
import { groupBy } from '@/lib/groupBy'

export type { NodeCapabilities }

/**
 * The content tree: folders (notebooks) and documents (notes) of a space, and shared branches. These pure functions are
 * used by all views.
 */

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
  /** The id of the notebook or note behind the node. */
  resourceId: string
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
  /** The root of the shared branch, on all of its nodes. The root has its own id here. */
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
export type NewPlaces = ReadonlyMap<string | null, readonly string[]>

export const treeSortModes = ['manual', 'title-asc', 'title-desc', 'updated-desc', 'created-desc'] as const
export type TreeSortMode = (typeof treeSortModes)[number]

const byTitle = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }).compare
const plainly = new Intl.Collator().compare
const times = new Map<string, number>()
const indexes = new WeakMap<readonly KnowledgeTreeNode[], TreeIndex>()

export function compareTreeNodes(a: KnowledgeTreeNode, b: KnowledgeTreeNode, mode: TreeSortMode): number {
  return (
    kindRank(a) - kindRank(b) ||
    compareByMode(a, b, mode) ||
    a.sortOrder - b.sortOrder ||
    byTitle(a.title, b.title) ||
    plainly(a.id, b.id)
  )
}

/** Folders, then pinned documents, then the rest. */
function kindRank(node: KnowledgeTreeNode): number {
  if (node.nodeType === 'folder') return 0
  return node.resourceType === 'note' && node.isPinned ? 1 : 2
}

function compareByMode(a: KnowledgeTreeNode, b: KnowledgeTreeNode, mode: TreeSortMode): number {
  switch (mode) {
    case 'title-asc':
      return byTitle(a.title, b.title)
    case 'title-desc':
      return byTitle(b.title, a.title)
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
  let time = times.get(text)
  if (time === undefined) {
    if (times.size > 50_000) times.clear()
    time = Date.parse(text) || 0
    times.set(text, time)
  }
  return time
}

/** Writes the order of the mode into `sortOrder`, which all views use. */
export function applyTreeSortOrder(nodes: KnowledgeTreeNode[], mode: TreeSortMode): KnowledgeTreeNode[] {
  if (mode === 'manual') return nodes
  const places = new Map<string, number>()
  for (const siblings of byParent(nodes).values()) {
    siblings.sort((a, b) => compareTreeNodes(a, b, mode))
    for (const [place, node] of siblings.entries()) places.set(node.id, place)
  }
  return nodes.map((node) => ({ ...node, sortOrder: places.get(node.id) ?? node.sortOrder }))
}

const byParent = (nodes: readonly KnowledgeTreeNode[]) => groupBy(nodes, ({ parentId }) => parentId ?? null)

export function groupTreeChildren(nodes: readonly KnowledgeTreeNode[]): TreeChildren {
  const groups = byParent(nodes)
  for (const siblings of groups.values()) siblings.sort((a, b) => compareTreeNodes(a, b, 'manual'))
  return groups
}

/** All ids below a node, without its own. */
export function collectDescendantIds(id: string, children: TreeChildren): Set<string> {
  const found = new Set<string>()
  const open = [id]
  for (let at = open.pop(); at !== undefined; at = open.pop()) {
    for (const child of children.get(at) ?? []) {
      if (child.id === id || found.has(child.id)) continue
      found.add(child.id)
      open.push(child.id)
    }
  }
  return found
}

/** Cached by list, since every save needs it. */
export function indexTreeNodes(nodes: readonly KnowledgeTreeNode[]): TreeIndex {
  const known = indexes.get(nodes)
  if (known) return known
  const index = new Map(nodes.map((node) => [node.id, node]))
  indexes.set(nodes, index)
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
  for (let at = byId.get(node.parentId ?? ''); at && at.id !== node.id && !path.has(at); ) {
    path.add(at)
    at = byId.get(at.parentId ?? '')
  }
  return [...path].reverse()
}

/** The matching nodes with their ancestors. */
export function filterTreeByTitle(nodes: readonly KnowledgeTreeNode[], query: string): readonly KnowledgeTreeNode[] {
  const wanted = query.trim().toLocaleLowerCase()
  if (!wanted) return nodes
  const byId = indexTreeNodes(nodes)
  const kept = new Set<string>()
  for (const node of nodes) {
    if (!node.title.toLocaleLowerCase().includes(wanted)) continue
    for (let at: KnowledgeTreeNode | undefined = node; at && !kept.has(at.id); at = byId.get(at.parentId ?? '')) {
      kept.add(at.id)
    }
  }
  return nodes.filter(({ id }) => kept.has(id))
}

export function countOwnedNotes(nodes: readonly KnowledgeTreeNode[]): number {
  return nodes.filter((node) => isOwn(node) && node.resourceType === 'note').length
}

const isOwn = (node: KnowledgeTreeNode) => !node.sharedRootId && !node.isDeleted

export function countRootFolderNotes(nodes: readonly KnowledgeTreeNode[]): Map<string, number> {
  const children = byParent(nodes.filter(isOwn))
  const isNote = new Set(nodes.filter(({ resourceType }) => resourceType === 'note').map(({ id }) => id))
  const roots = (children.get(null) ?? []).filter(({ nodeType }) => nodeType === 'folder')
  return new Map(
    roots.map(({ id }) => [id, [...collectDescendantIds(id, children)].filter((below) => isNote.has(below)).length]),
  )
}

/** Sets `sharedRootId` on the nodes of shared branches. */
export function withSharedRoots(nodes: readonly KnowledgeTreeNode[]): KnowledgeTreeNode[] {
  const parents = new Map(nodes.map(({ id, parentId }) => [id, parentId]))
  const roots = new Map<string, string>()

  function rootOf(id: string): string {
    const path: string[] = []
    let at: string | null | undefined = id
    while (at && !roots.has(at)) {
      roots.set(at, at)
      path.push(at)
      at = parents.get(at)
    }
    const root = (at && roots.get(at)) || (path.at(-1) ?? id)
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

/** Whether the user can move the node. Locked documents and shared roots can't be moved. */
export function isMovable(node: KnowledgeTreeNode): boolean {
  return node.access.capabilities.canMove && !node.isLocked && !isSharedRoot(node)
}

type MoveRefusal = 'ownAndShared' | 'sharedRoot' | 'intoItself'

/** The reason why a node can't be moved below another one. undefined if it can. */
export function refuseMove(
  source: KnowledgeTreeNode,
  target: KnowledgeTreeNode,
  children: TreeChildren,
): MoveRefusal | undefined {
  if (!!source.sharedRootId !== !!target.sharedRootId) return 'ownAndShared'
  if (source.sharedRootId && !canMoveWithinSharedRoot(source, target)) return 'sharedRoot'
  if (collectDescendantIds(source.id, children).has(target.id)) return 'intoItself'
  return undefined
}

function canMoveWithinSharedRoot(source: KnowledgeTreeNode, target: KnowledgeTreeNode): boolean {
  return !!source.sharedRootId && !isSharedRoot(source) && source.sharedRootId === target.sharedRootId
}

/** Rows for the name fields of new nodes below a parent. */
export const newRowsAt = (parentId: string | null, newPlaces: NewPlaces): TreeRowEntry[] =>
  (newPlaces.get(parentId) ?? []).map((newId) => ({ node: null, level: 0, newId }))

export function listTreeRows(
  roots: readonly KnowledgeTreeNode[],
  children: TreeChildren,
  isOpen: (node: KnowledgeTreeNode) => boolean,
  newPlaces: NewPlaces = new Map(),
): TreeRowEntry[] {
  const rows: TreeRowEntry[] = []
  const seen = new Set<string>()
  /** A stack: the last entry is the next row. */
  const left: { node: KnowledgeTreeNode | string; level: number }[] = []
  function putFirst(nodes: readonly (KnowledgeTreeNode | string)[], level: number): void {
    for (const node of [...nodes].reverse()) left.push({ node, level })
  }
  putFirst(roots, 0)
  for (let next = left.pop(); next; next = left.pop()) {
    const { node, level } = next
    if (typeof node === 'string') {
      rows.push({ node: null, level, newId: node })
      continue
    }
    if (seen.has(node.id)) continue
    seen.add(node.id)
    const below = children.get(node.id) ?? []
    const fresh = newPlaces.get(node.id) ?? []
    const hasChildren = below.length > 0 || node.childCount > 0 || fresh.length > 0
    const open = hasChildren && isOpen(node)
    rows.push({ node, level, hasChildren, isExpanded: open })
    if (open) putFirst([...below, ...fresh], level + 1)
  }
  return rows
}
