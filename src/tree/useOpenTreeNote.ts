import { useCallback } from 'react'
import type { TextKey } from '@/i18n'
import { useOpenNote } from '@/notes/commands/openNote'
import { toast } from '@/shell/feedback'
import { useAppActions } from '@/shell/store'
import { getNodeAncestors, type KnowledgeTreeNode } from './model'
import { readRecentNodes, recordRecentNode, writeRecentNodes } from './treePrefs'
import { messageOf, treeStore } from './treeStore'
import type { TreeVariant } from './useTreeNodes'

/** Opens a document of the tree in the editor, with its notebook in the list beside it. Always the same function. */
export function useOpenTreeNote(variant: TreeVariant) {
  const actions = useAppActions()
  const openNote = useOpenNote()

  return useCallback(
    (node: KnowledgeTreeNode, failureKey: TextKey = 'fixed.tree.openFailed') => {
      const { resourceId: noteId, title, nodeType } = node
      writeRecentNodes(recordRecentNode(readRecentNodes(), node.id, Date.now()))
      if (variant === 'mobile') actions.setMobileSidebar(false)

      const folder = getNodeAncestors(node, treeStore.getState().nodes).findLast((above) => above.nodeType === 'folder')
      const contentFormat = nodeType === 'markdown' ? 'markdown' : 'tiptap-json'
      openNote(noteId, {
        summary: { title, notebookId: folder?.resourceId ?? '', contentFormat },
        showsFolder: true,
        onError: (error) => toast.error(messageOf(error, failureKey)),
      })
    },
    [actions, openNote, variant],
  )
}
