import { useCallback } from 'react'
import { api } from '@/api'
import type { Note } from '@/api/records'
import type { TextKey } from '@/i18n'
import { announce } from '@/lib/events'
import { useNoteLoader } from '@/notes/useNoteLoader'
import { toast } from '@/shell/feedback'
import { useAppActions, useAppSnapshot } from '@/shell/store'
import { getNodeAncestors, type KnowledgeTreeNode } from './model'
import { readRecentNodes, recordRecentNode, writeRecentNodes } from './treePrefs'
import { messageOf, treeStore } from './treeStore'
import type { TreeVariant } from './useTreeNodes'

/** Opens a document of the tree in the editor, with its notebook in the list beside it. Always the same function. */
export function useOpenTreeNote(variant: TreeVariant) {
  const actions = useAppActions()
  const getState = useAppSnapshot()
  const loader = useNoteLoader()

  return useCallback(
    (node: KnowledgeTreeNode, failureKey: TextKey = 'fixed.tree.openFailed') => {
      const { resourceId: noteId, title, nodeType } = node
      writeRecentNodes(recordRecentNode(readRecentNodes(), node.id, Date.now()))
      actions.setMobileView('editor')
      if (variant === 'mobile') actions.setMobileSidebar(false)

      const show = (note: Note) => {
        actions.clearSelectedTags()
        actions.setSelectedNotebook(note.notebookId)
        actions.setViewMode('notebook')
        const { id, title, notebookId, workspaceId, isLocked, isTrashed, updatedAt } = note
        const contentFormat = note.contentFormat
        actions.openNoteTab({ id, title, notebookId, workspaceId, contentFormat, isLocked, isTrashed, updatedAt })
      }

      const { activeNote, noteLoadingState } = getState()
      if (activeNote?.id === noteId) {
        // It is on the screen with whatever was typed into it, so nothing is loaded over it.
        if (noteLoadingState.pendingNoteId) loader.cancelNoteLoad()
        show(activeNote)
        return
      }
      announce('sorna:before-note-switch')
      const folder = getNodeAncestors(node, treeStore.getState().nodes).findLast((above) => above.nodeType === 'folder')
      const contentFormat = nodeType === 'markdown' ? 'markdown' : 'tiptap-json'
      void loader.loadNote({
        noteId,
        summary: { title, notebookId: folder?.resourceId ?? '', contentFormat },
        request: () => api.getNote(noteId),
        onSuccess: (note: Note) => {
          actions.setActiveNote(note)
          show(note)
        },
        onError: (error: unknown) => toast.error(messageOf(error, failureKey)),
      })
    },
    [actions, getState, loader, variant],
  )
}
