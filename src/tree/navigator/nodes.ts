import { groupBy } from '@/lib/groupBy'
import {
  compareTreeNodes,
  getNodeAncestors,
  indexTreeNodes,
  type KnowledgeTreeNode,
  type TreeChildren,
  type TreeSortMode,
} from '../model'
import { nodePath } from '../nodeTitle'
import type { RecentNodeEntry } from '../treePrefs'

/* The tree as the navigator shows it: by level, by search, by recent use. */

export interface NavigatorNodes {
  children: TreeChildren
  find(id: string): KnowledgeTreeNode | undefined
  search(query: string): readonly KnowledgeTreeNode[]
  getNodeAncestors(node: KnowledgeTreeNode): KnowledgeTreeNode[]
  /** The folders above a node. For roots, the name of their section. */
  getNodePathLabel(node: KnowledgeTreeNode): string
}

/** Sorts and groups the tree once, so that navigation and search are fast. */
export function readNavigatorNodes(nodes: readonly KnowledgeTreeNode[], mode: TreeSortMode): NavigatorNodes {
  const sorted = sortNavigatorNodes(
    nodes.filter(({ isDeleted }) => !isDeleted),
    mode,
  )
  const children = groupBy(sorted, ({ parentId }) => parentId ?? null)
  const byId = indexTreeNodes(nodes)
  let titles: string[] | undefined
  return {
    children,
    find: (id) => byId.get(id),
    search(query) {
      const searchText = query.trim().toLocaleLowerCase()
      if (!searchText) return []
      titles ??= sorted.map(({ title }) => title.toLocaleLowerCase())
      return sorted.filter((_, index) => titles?.[index]?.includes(searchText))
    },
    getNodeAncestors: (node) => getNodeAncestors(node, byId),
    getNodePathLabel: (node) => nodePath(node, byId),
  }
}

function sortNavigatorNodes(
  nodes: readonly KnowledgeTreeNode[],
  mode: TreeSortMode = 'updated-desc',
): KnowledgeTreeNode[] {
  return [...nodes].sort((a, b) => compareTreeNodes(a, b, mode))
}

/** Pinned documents, then opened ones, then all others, each newest first. */
export function pickRecentNotes(
  nodes: readonly KnowledgeTreeNode[],
  entries: readonly RecentNodeEntry[],
  limit = 40,
): KnowledgeTreeNode[] {
  const openedAt = new Map(entries.map((entry) => [entry.nodeId, entry.openedAt]))
  return nodes
    .filter((node) => node.resourceType === 'note' && !node.isDeleted)
    .map((node) => ({ node, lastOpenedAt: openedAt.get(node.id) ?? 0, unsorted: { ...node, sortOrder: 0 } }))
    .sort(
      (a, b) =>
        b.node.isPinned - a.node.isPinned ||
        b.lastOpenedAt - a.lastOpenedAt ||
        compareTreeNodes(a.unsorted, b.unsorted, a.lastOpenedAt && !a.node.isPinned ? 'title-asc' : 'updated-desc'),
    )
    .slice(0, limit)
    .map(({ node }) => node)
}
