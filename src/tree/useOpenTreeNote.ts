/*
 * Opens a tree node's document, either in the usual place or beside the current page. The hook
 * fills in a summary from the tree, so that title, folder and format are known before the note is
 * loaded, and leaves the loading to the note commands.
 */
import { useCallback } from 'react'
import type { Note } from '@/api/records'
import type { TextKey } from '@/i18n'
import { useNoteContext } from '@/notes/commands'
import { openBeside, openNote } from '@/notes/commands/openNote'
import { toast } from '@/shell/feedback'
import type { EditorSplitState } from '@/shell/store'
import { getNodeAncestors, type KnowledgeTreeNode } from './model'
import { rememberOpenedNode } from './treePrefs'
import { failureMessage, treeStore } from './treeStore'
import type { TreeVariant } from './useTreeNodes'

interface OpenTreeNoteOptions {
  failureKey?: TextKey
  /** The note was just created here. */
  note?: Note
  /**
   * If set, the document opens beside the current page on that side.
   */
  direction?: EditorSplitState['direction']
}

/** Returns a stable function that opens a document, and shows its notebook in the note list. */
export function useOpenTreeNote(variant: TreeVariant) {
  const context = useNoteContext()

  return useCallback(
    (node: KnowledgeTreeNode, { failureKey = 'tree.openFailed', note, direction }: OpenTreeNoteOptions = {}) => {
      const { resourceId: noteId, title, nodeType } = node
      rememberOpenedNode(node.id)
      if (variant === 'mobile') context.app.setMobileSidebar(false)
      // Documents can contain documents, so ancestors that aren't folders are skipped. At the root
      // there is no folder, and the summary gets an empty notebook id.
      const folder = getNodeAncestors(node, treeStore.get().nodes).findLast(({ nodeType }) => nodeType === 'folder')
      const contentFormat = nodeType === 'markdown' ? 'markdown' : 'tiptap-json'
      const options = {
        summary: { title, notebookId: folder?.resourceId ?? '', contentFormat },
        showsFolderInList: true,
        ...(note && { note, isNew: true }),
        onError: (error: unknown) => toast.error(failureMessage(error, failureKey)),
      } as const
      if (direction) openBeside(context, noteId, direction, options)
      else openNote(context, noteId, options)
    },
    [context, variant],
  )
}
