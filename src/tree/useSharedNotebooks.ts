import { useEffect } from 'react'
import { type SharedNotebook, useAppActions, useAppSnapshot } from '@/shell/store'
import type { KnowledgeTreeNode } from './model'

/** Tells the rest of the page which folders others shared: only the tree knows their names. */
export function useSharedNotebooks(nodes: readonly KnowledgeTreeNode[]): void {
  const { setSharedNotebooks } = useAppActions()
  const getState = useAppSnapshot()
  useEffect(() => {
    const shared = listSharedNotebooks(nodes)
    if (shared.length > 0 || getState().sharedNotebooks.length > 0) setSharedNotebooks(shared)
  }, [nodes, setSharedNotebooks, getState])
}

function listSharedNotebooks(nodes: readonly KnowledgeTreeNode[]): SharedNotebook[] {
  const byId = new Map(nodes.map((node) => [node.id, node]))
  /** A folder may hang on a document. */
  const folderAbove = ({ parentId }: KnowledgeTreeNode): string | null => {
    const above = parentId === null ? undefined : byId.get(parentId)
    return above ? (above.resourceType === 'notebook' ? above.resourceId : folderAbove(above)) : null
  }
  return nodes
    .filter(({ sharedRootId, resourceType }) => sharedRootId && resourceType === 'notebook')
    .map((node) => ({
      id: node.resourceId,
      name: node.title,
      icon: node.icon,
      parentId: folderAbove(node),
      sortOrder: node.sortOrder,
      workspaceId: null,
      noteCount: 0,
      isPasswordProtected: node.isPasswordProtected,
      canCreate: node.access.capabilities.canCreate,
    }))
}
