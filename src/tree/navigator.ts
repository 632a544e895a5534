import { t } from '@/i18n'
import { compareTreeNodes, getNodeAncestors, type KnowledgeTreeNode, type TreeSortMode } from './model'
import type { RecentNodeEntry } from './treePrefs'

/** The tree read level by level, by words and by what was opened last. */

export function sortNavigatorNodes(
  nodes: readonly KnowledgeTreeNode[],
  mode: TreeSortMode = 'updated-desc',
): KnowledgeTreeNode[] {
  return [...nodes].sort((a, b) => compareTreeNodes(a, b, mode))
}

/** `parentId` is null for the roots. */
export function listNavigatorChildren(
  nodes: readonly KnowledgeTreeNode[],
  parentId: string | null,
  mode?: TreeSortMode,
): KnowledgeTreeNode[] {
  const children = nodes.filter((node) => (node.parentId ?? null) === parentId && node.isDeleted !== 1)
  return sortNavigatorNodes(children, mode)
}

/** The folders above a node, or the section in which a root stands. */
export function getNodePathLabel(node: KnowledgeTreeNode, nodes: readonly KnowledgeTreeNode[]): string {
  const above = getNodeAncestors(node, nodes)
  if (above.length > 0) return above.map(({ title }) => title).join(' / ')
  return t(node.sharedRootId ? 'fixed.tree.sharedWithMe' : 'fixed.tree.currentSpace')
}

export function searchNavigatorNodes(
  nodes: readonly KnowledgeTreeNode[],
  query: string,
  mode?: TreeSortMode,
): KnowledgeTreeNode[] {
  const wanted = query.trim().toLocaleLowerCase()
  if (!wanted) return []
  const hits = nodes.filter((node) => node.isDeleted !== 1 && node.title.toLocaleLowerCase().includes(wanted))
  return sortNavigatorNodes(hits, mode)
}

/** Pinned documents, then opened ones, then the rest; in each run the latest first. */
export function pickRecentNotes(
  nodes: readonly KnowledgeTreeNode[],
  entries: readonly RecentNodeEntry[],
  limit = 40,
): KnowledgeTreeNode[] {
  const openedAt = new Map(entries.map((entry) => [entry.nodeId, entry.openedAt]))
  const opened = (node: KnowledgeTreeNode) => openedAt.get(node.id) ?? 0
  const byUpdate = (a: KnowledgeTreeNode, b: KnowledgeTreeNode) =>
    compareTreeNodes(
      { ...a, sortOrder: 0 },
      { ...b, sortOrder: 0 },
      opened(a) && !a.isPinned ? 'title-asc' : 'updated-desc',
    )
  return nodes
    .filter((node) => node.resourceType === 'note' && node.isDeleted !== 1)
    .sort((a, b) => b.isPinned - a.isPinned || opened(b) - opened(a) || byUpdate(a, b))
    .slice(0, limit)
}
