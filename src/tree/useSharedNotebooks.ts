import { useEffect } from 'react'
import { type SharedNotebook, useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import type { KnowledgeTreeNode } from './model'
import type { TreeState } from './treeStore'
import { useTreeNodes } from './useTreeNodes'

/** Loads the tree while a shared folder is open, even if no tree is mounted: the user may lose access to the folder. */
export function SharedNotebookWatch(): null {
  const isSharedFolderOpen = useAppValue(({ sharedNotebooks, selectedNotebookId }) =>
    sharedNotebooks.some(({ id }) => id === selectedNotebookId),
  )
  useSharedNotebooks(useTreeNodes(isSharedFolderOpen))
  return null
}

/** Puts the shared folders into the store. Only the tree has their names. */
export function useSharedNotebooks({ nodes, hasLoaded }: TreeState): void {
  const { setSharedNotebooks } = useAppActions()
  const getState = useAppSnapshot()
  useEffect(() => {
    if (nodes.length === 0 && !hasLoaded) return
    const listed = listSharedNotebooks(nodes)
    const isUnlisted = ({ id }: SharedNotebook) => !listed.some((folder) => folder.id === id)
    // A local tree may be older than a folder that was just joined.
    const shared = hasLoaded ? listed : [...getState().sharedNotebooks.filter(isUnlisted), ...listed]
    if (shared.length > 0 || getState().sharedNotebooks.length > 0) setSharedNotebooks(shared)
  }, [nodes, hasLoaded, setSharedNotebooks, getState])
}

function listSharedNotebooks(nodes: readonly KnowledgeTreeNode[]): SharedNotebook[] {
  const byId = new Map(nodes.map((node) => [node.id, node]))
  /** Skips documents, which can contain folders. */
  function findParentFolderId({ parentId }: KnowledgeTreeNode): string | null {
    let parent = byId.get(parentId ?? '')
    while (parent?.resourceType === 'note') parent = byId.get(parent.parentId ?? '')
    return parent?.resourceId ?? null
  }
  return nodes
    .filter(({ sharedRootId, resourceType }) => sharedRootId && resourceType === 'notebook')
    .map((node) => ({
      id: node.resourceId,
      name: node.title,
      icon: node.icon,
      parentId: findParentFolderId(node),
      sortOrder: node.sortOrder,
      workspaceId: null,
      noteCount: 0,
      isPasswordProtected: node.isPasswordProtected,
      canCreate: node.access.capabilities.canCreate,
    }))
}
