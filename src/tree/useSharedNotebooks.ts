import { useEffect } from 'react'
import { type SharedNotebook, useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import type { KnowledgeTreeNode } from './model'
import type { TreeState } from './treeStore'
import { useTreeNodes } from './useTreeNodes'

/**
 * The tree may be folded, or put away with the phone's drawer. Whoever stands in somebody else's folder hears all the
 * same when they have lost it.
 */
export function SharedNotebookWatch(): null {
  const isInside = useAppValue(({ sharedNotebooks, selectedNotebookId }) =>
    sharedNotebooks.some(({ id }) => id === selectedNotebookId),
  )
  useSharedNotebooks(useTreeNodes(isInside))
  return null
}

/** Tells the rest of the page which folders others shared: only the tree knows their names. */
export function useSharedNotebooks({ nodes, isKnown }: TreeState): void {
  const { setSharedNotebooks } = useAppActions()
  const getState = useAppSnapshot()
  useEffect(() => {
    // A tree that has yet to load takes no folder away.
    if (nodes.length === 0 && !isKnown) return
    const listed = listSharedNotebooks(nodes)
    const isNew = ({ id }: SharedNotebook) => !listed.some((folder) => folder.id === id)
    // Nor does the one that this device has kept, which may be older than a folder that was joined just now.
    const shared = isKnown ? listed : [...getState().sharedNotebooks.filter(isNew), ...listed]
    if (shared.length > 0 || getState().sharedNotebooks.length > 0) setSharedNotebooks(shared)
  }, [nodes, isKnown, setSharedNotebooks, getState])
}

function listSharedNotebooks(nodes: readonly KnowledgeTreeNode[]): SharedNotebook[] {
  const byId = new Map(nodes.map((node) => [node.id, node]))
  /** A folder may hang on a document. */
  function folderAbove({ parentId }: KnowledgeTreeNode): string | null {
    let above = byId.get(parentId ?? '')
    while (above?.resourceType === 'note') above = byId.get(above.parentId ?? '')
    return above?.resourceId ?? null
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
