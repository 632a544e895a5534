/*
 * Holds the tree's commands for creating, importing, renaming, moving, deleting, leaving and
 * unlocking nodes, together with the state of the dialogs and name fields they need. A command
 * usually asks the user, sends the request, then patches `treeStore` or announces a change so that
 * tree, sidebar and note list follow. Moving and deleting have a fallback for when the server
 * gives no clear answer. New nodes live in their own list until they are created, cancelled or
 * seen in the tree, and their id is chosen here, which lets a repeated request be matched to the
 * same folder.
 */
import { useEffect, useMemo, useState } from 'react'
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { getUnlockedFolderIds, isNodeUnlocked, removeFolderUnlockToken, setFolderUnlockToken } from '@/api/folderUnlock'
import type { Notebook } from '@/api/records'
import { retryUntilConfirmed } from '@/api/retryUntilConfirmed'
import { getCurrentWorkspace } from '@/api/session'
import { pickDocxFile } from '@/files/word/docxFile'
import { type TextKey, t } from '@/i18n'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { useObservableValue } from '@/lib/observableValue'
import { randomUuid } from '@/lib/randomUuid'
import { mergeTexts } from '@/lib/threeWayMerge'
import { trackPresses } from '@/lib/trackPresses'
import { renameNote } from '@/notes/commands/renameNote'
import { registerNewNote } from '@/notes/newNote'
import { createNoteListActions } from '@/notes/noteActions'
import { notifyKnowledgeTreeChanged } from '@/notes/refreshSpace'
import { pickFiles } from '@/platform/pickFile'
import { loadCode, showChoiceDialog, showConfirmDialog, showPromptDialog, toast } from '@/shell/feedback'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { findShownNote, useAppActions, useAppSnapshot } from '@/shell/store'
import { knowledgeTreeApi } from './knowledgeTreeApi'
import { noteNode } from './localTree'
import {
  collectDescendantIds,
  findMoveRefusal,
  groupTreeChildren,
  type KnowledgeTreeNode,
  type NewIdsByParent,
  type NodeKind,
  type TreeImportKind,
} from './model'
import { nodeTitle } from './nodeTitle'
import { failureMessage, treeStore } from './treeStore'
import { useOpenTreeNote } from './useOpenTreeNote'
import type { TreeVariant } from './useTreeNodes'
import { createDocument, moveWithoutServer, type NewNodeEntry, trashWithoutServer } from './withoutServer'

interface PasswordRequest {
  node: KnowledgeTreeNode
  mode: 'unlock' | 'manage'
  /** Runs after the folder was unlocked. */
  onUnlocked?(): void
}

export type TreeActions = ReturnType<typeof useTreeActions>['actions']

/** All commands of the tree, with the state of their dialogs. `actions` is stable. */
export function useTreeActions(variant: TreeVariant) {
  const app = useAppActions()
  const getState = useAppSnapshot()
  const openNote = useOpenTreeNote(variant)
  const [filter, setFilter] = useState('')
  // Name fields of nodes that are being created, for all workspaces. Only those of the current one
  // are returned below.
  const [newNodes, setNewNodes] = useState<readonly NewNodeEntry[]>([])
  const [nodeToMove, setNodeToMove] = useState<KnowledgeTreeNode | null>(null)
  const [permissionsNode, setPermissionsNode] = useState<KnowledgeTreeNode | null>(null)
  const [passwordRequest, setPasswordRequest] = useState<PasswordRequest | null>(null)

  // The set of cancelled ids lives inside this memo, so it lasts only as long as the dependencies
  // stay the same. `openNote` must therefore be stable too.
  const actions = useMemo(() => {
    const notes = createNoteListActions(app, getState, async () => app.refreshNotes())
    const isUnlocked = (node: KnowledgeTreeNode) => isNodeUnlocked(node, getUnlockedFolderIds())

    const patchNewNode = (id: string, fields: Partial<NewNodeEntry>) =>
      setNewNodes((before) => before.map((entry) => (entry.id === id ? { ...entry, ...fields } : entry)))
    /** Ids of new nodes that the user cancelled while they were being created. */
    const cancelledIds = new Set<string>()
    const removeNewNode = (id: string) => setNewNodes((before) => before.filter((entry) => entry.id !== id))

    /** Stores expanded folders for other devices. Not for shared ones, which each user expands for themselves. */
    const storeExpansion = (nodes: readonly KnowledgeTreeNode[]) => {
      const own = nodes.filter(({ sharedRootId }) => !sharedRootId)
      void forEachConcurrent(own, ({ id }) => {
        // Reads the state when the request is made, not when it was queued, so a folder toggled
        // again meanwhile sends its latest state.
        const isExpanded = treeStore.get().expanded.has(id)
        return knowledgeTreeApi.update(id, { isExpanded }).catch(() => {}) // not important
      })
    }

    const setExpanded = (nodes: readonly KnowledgeTreeNode[], isExpanded: boolean) => {
      // Works on a copy, so that the set held by the store isn't changed behind the backs of its
      // readers.
      const expanded = new Set(treeStore.get().expanded)
      for (const { id } of nodes) isExpanded ? expanded.add(id) : expanded.delete(id)
      treeStore.setExpanded(expanded)
      storeExpansion(nodes)
    }

    const toggle = (node: KnowledgeTreeNode) => {
      // A locked folder isn't toggled. It asks for the password and is expanded once that was
      // accepted.
      if (isUnlocked(node)) setExpanded([node], !treeStore.get().expanded.has(node.id))
      else setPasswordRequest({ node, mode: 'unlock', onUnlocked: () => setExpanded([node], true) })
    }

    /** Call after each change. Sidebar and tree follow the event; the note list is reloaded here. */
    const reloadAfterChange = async (reason: string) => {
      // The event comes before the wait, so that the tree can take in the change. Callers such as
      // `importInto` look for the new node right after this resolves.
      notifyKnowledgeTreeChanged(reason)
      await treeStore.settled()
      app.refreshNotes()
    }

    // Never rejects because of `work`: a failure becomes a toast and `false`. `rename` uses the
    // result to ask again, and `drop` to decide whether to expand the target. Work that returns
    // early, as after a fallback without the server, counts as success.
    const attempt = async (work: () => Promise<void>, failureKey: TextKey): Promise<boolean> => {
      try {
        await work()
        return true
      } catch (error) {
        toast.error(failureMessage(error, failureKey))
        return false
      }
    }

    // Patches the tree only after the server has accepted the name, so a refused one never shows.
    const renameFolder = (node: KnowledgeTreeNode, title: string) =>
      attempt(async () => {
        await knowledgeTreeApi.update(node.id, { title })
        treeStore.patchNode(node.id, { title })
        toast.success(t('tree.renamed'))
        notifyKnowledgeTreeChanged('node-renamed')
      }, 'tree.renameFailed')

    return {
      setFilter,
      setNodeToMove,
      setPermissionsNode,
      setPasswordRequest,
      isUnlocked,
      setExpanded,
      toggle,

      open: (node: KnowledgeTreeNode, isBeside = false): void => {
        if (node.nodeType === 'folder') toggle(node)
        else openNote(node, isBeside ? { direction: 'right' } : {})
      },
      openBeside: (node: KnowledgeTreeNode, direction: 'right' | 'down') => openNote(node, { direction }),

      startCreate: (parent: KnowledgeTreeNode | null, kind: NodeKind): void => {
        if (parent && !parent.access.capabilities.canCreate) return
        if (parent && !isUnlocked(parent)) {
          // Passes no `onUnlocked`, so creating doesn't resume by itself after the password was
          // entered.
          setPasswordRequest({ node: parent, mode: 'unlock' })
          return
        }
        setFilter('')
        // The name field belongs below the parent, which has to be expanded for that.
        if (parent && !treeStore.get().expanded.has(parent.id)) setExpanded([parent], true)
        const entry: NewNodeEntry = {
          id: randomUuid(),
          workspaceId: getCurrentWorkspace(),
          parentId: parent?.id ?? null,
          kind,
          title: defaultNodeTitle(kind),
          isSaving: false,
          error: null,
        }
        // Removes other name fields that are still empty.
        setNewNodes((before) => [...before.filter((other) => other.isSaving || isNamed(other)), entry])
      },

      /** Imports documents below a node or at the root. `source`: dropped files, or the format to choose files of. */
      importInto: async (parent: KnowledgeTreeNode | null, source: TreeImportKind | readonly File[]): Promise<void> => {
        if (parent?.access.capabilities.canCreate && !isUnlocked(parent)) {
          setPasswordRequest({ node: parent, mode: 'unlock' })
          return
        }
        // Browsers only open the file dialog directly after a click: nothing may be loaded before.
        const files = typeof source === 'string' ? await pickDocuments(source) : source
        // Starts after the files were chosen, so only presses during the import itself keep the
        // new note from being opened.
        const hasPressed = trackPresses()
        const imports = await loadCode(() => import('./imports/importIntoTree'))
        if (!imports) return
        // Takes the nodes after the waits above, because the tree may have changed while files
        // were being chosen.
        const context = { parent, nodes: treeStore.get().nodes }
        const noteId =
          source === 'markdown'
            ? await imports.importMarkdownFilesIntoKnowledgeTree(context, files)
            : source === 'word'
              ? await imports.importDocxIntoKnowledgeTree(context, files)
              : source === 'article'
                ? await imports.importWechatArticleIntoKnowledgeTree(context)
                : await imports.importDroppedTreeFiles(context, files)
        // Without a note id there is nothing to show, so neither the parent is expanded nor the
        // tree reloaded.
        if (!noteId) return
        if (parent) setExpanded([parent], true)
        await reloadAfterChange(typeof source === 'string' ? 'node-imported' : 'knowledge-tree-files-dropped')
        // The node may still be missing after the reload; then nothing is opened. Dropped files
        // are never opened, only chosen imports.
        const node = treeStore.get().nodes.find(({ resourceId }) => resourceId === noteId)
        if (node && typeof source === 'string' && !hasPressed()) openNote(node)
      },

      changeNewNode: (id: string, title: string): void => patchNewNode(id, { title, error: null }),

      // Removes the field at once, but a request under way can't be taken back. The remembered id
      // tells `submitCreate` to delete the folder when it turns out to exist.
      cancelCreate: (id: string): void => {
        cancelledIds.add(id)
        removeNewNode(id)
      },

      /** Creates the node. Resolves with a new folder once it is in the tree; new documents are opened. */
      submitCreate: async (entry: NewNodeEntry): Promise<KnowledgeTreeNode | null> => {
        // A second submit, for example by pressing Enter twice, must not send another request
        // while the first is running.
        if (entry.isSaving) return null
        const title = entry.title.trim()
        if (!title) {
          patchNewNode(entry.id, { error: t('tree.create.nameRequired') })
          return null
        }
        // `requestedTitle` is the name sent by an earlier attempt whose outcome is unknown.
        // Example: 'Plans' got no answer and the user changes it to 'Plans 2'. The retry sends
        // 'Plans' again with the same id, and the folder is renamed to 'Plans 2' afterwards. On a
        // first attempt both names are equal.
        const { id, workspaceId, parentId, kind, requestedTitle = title } = entry
        patchNewNode(id, { title, isSaving: true, error: null })
        let node: KnowledgeTreeNode
        try {
          if (kind !== 'folder') {
            // Documents don't wait for the tree: the node to open is built from the returned note,
            // and the field goes away first.
            const note = await createDocument({ ...entry, title })
            removeNewNode(id)
            registerNewNote(id, 'text')
            openNote(noteNode(note, parentId), { note })
            app.refreshNotes()
            return null
          }
          const create = () =>
            knowledgeTreeApi.createForWorkspace(workspaceId, { parentId, nodeType: kind, title: requestedTitle, id })
          // A cancelled folder is retried until confirmed, so that it can be deleted.
          const shouldGiveUp = (error: unknown) => !cancelledIds.has(id) && classifyFailure(error) === 'offline'
          // Being offline ends the retries unless the user has cancelled, in which case the
          // outcome must be known before anything can be deleted.
          node = await createFolder(id, create, shouldGiveUp)
        } catch (error) {
          if (cancelledIds.has(id)) return null
          const message = failureMessage(error, 'tree.create.failed')
          // Only a rejected request is sure to have created no folder. After other failures the
          // sent name is kept for the next attempt, and for recognising the folder if it shows up
          // in the tree.
          const mayExist = kind === 'folder' && classifyFailure(error) !== 'rejected'
          patchNewNode(id, { isSaving: false, error: message, requestedTitle: mayExist ? requestedTitle : undefined })
          // The name field is in another space, so the error isn't visible there.
          if (getCurrentWorkspace() !== workspaceId) toast.error(message)
          return null
        }
        // The folder was confirmed although its field is already gone, so it is deleted again.
        if (cancelledIds.has(id)) {
          await attempt(async () => {
            // Keeps content that others have added meanwhile.
            await knowledgeTreeApi.remove(node.id, 'promote')
            await reloadAfterChange('node-deleted')
          }, 'tree.delete.failed')
          return null
        }
        // Differs only on a retry with a changed name. If this rename fails, the folder still
        // counts as created under the earlier name.
        if (requestedTitle !== title) {
          await attempt(() => knowledgeTreeApi.update(node.id, { title }).then(() => {}), 'tree.renameFailed')
        }
        // The user has moved to another workspace meanwhile. The tree shown now doesn't contain
        // the folder, so there is no message and no reload.
        if (getCurrentWorkspace() !== workspaceId) {
          removeNewNode(id)
          return null
        }
        toast.success(t('tree.create.folderCreated'))
        await reloadAfterChange('node-created-inline')
        // The name field stays until the new node is in the tree.
        removeNewNode(id)
        return node
      },

      rename: async (node: KnowledgeTreeNode): Promise<void> => {
        // If the note can't be loaded this is null, and the rename takes the path for folders
        // further below.
        const note = node.resourceType === 'note' ? await api.getNote(node.resourceId).catch(() => null) : null
        if (note?.isLocked) {
          toast.warning(t('notes.rename.locked'))
          return
        }
        // Cancelling or keeping the name gives undefined, and clearing it gives an empty string.
        // Both are falsy and end the rename, here and in the loop below.
        let title = await askForName(node, node.title)
        if (title && note) {
          // The note may have been renamed or edited while the dialog was open.
          const latest = await api.getNote(note.id).catch(() => note)
          // Merges the typed name with the latest one, using the title from the tree as their
          // common base, so that a rename made elsewhere isn't simply overwritten.
          const mergedTitle = mergeTexts(node.title, title, latest.title)
          if ((await renameNote({ app, getState }, latest, mergedTitle, t('tree.renamed'))) === null) {
            treeStore.patchNode(node.id, { title: mergedTitle })
          }
          return
        }
        // If the server refuses the name, asks again with it.
        while (title && !(await renameFolder(node, title))) title = await askForName(node, title)
      },

      changeIcon: async (node: KnowledgeTreeNode, icon: string): Promise<void> => {
        await attempt(async () => {
          // The server comes first: if it fails, tree and store keep the old icon, and `attempt`
          // reports it.
          await api.updateNotebook(node.resourceId, { icon }, 'one value')
          treeStore.patchNode(node.id, { icon })
          app.updateNotebook({ id: node.resourceId, icon })
          toast.success(t('tree.icon.updated'))
        }, 'tree.icon.failed')
      },

      remove: async (node: KnowledgeTreeNode): Promise<void> => {
        if (node.isLocked) {
          toast.warning(t('editor.lockedBanner'))
          return
        }
        const mode = await askHowToRemove(node)
        if (!mode) return
        await attempt(async () => {
          try {
            await knowledgeTreeApi.remove(node.id, mode)
          } catch (error) {
            // A rejection is final and is shown to the user. Any other failure tries the fallback,
            // and when that succeeds the message and reload below are skipped.
            if (classifyFailure(error) !== 'rejected' && (await trashWithoutServer(node, notes))) return
            throw error
          }
          toast.success(t('tree.delete.done'))
          await reloadAfterChange('node-deleted')
        }, 'tree.delete.failed')
      },

      /** Leaves a shared folder or document. */
      leave: async (node: KnowledgeTreeNode): Promise<void> => {
        const isConfirmed = await showConfirmDialog({
          title: t('tree.leave.title', { title: nodeTitle(node) }),
          description: t('tree.leave.text'),
          confirmText: t('tree.menu.leave'),
        })
        if (!isConfirmed) return
        const nodes = treeStore.get().nodes
        // The node itself is added to its descendants, since a shared document can be left as well
        // as a folder.
        const branchIds = collectDescendantIds(node.id, groupTreeChildren(nodes)).add(node.id)
        const noteIds = nodes.flatMap(({ id, resourceType, resourceId }) =>
          resourceType === 'note' && branchIds.has(id) ? [resourceId] : [],
        )
        // Saves unsent text while the user still has access.
        if (noteIds.some((id) => findShownNote(getState(), id)) && !(await saveBeforeLeaving())) return
        await attempt(async () => {
          // Leaving means clearing the user's own permission, so their id is looked up first. The
          // notes are only taken out of view once this has succeeded.
          await knowledgeTreeApi.clearPermission(node.id, (await api.getMe()).id)
          notes.removeFromView(noteIds)
          await reloadAfterChange('node-left')
        }, 'tree.actionFailed')
      },

      /** Drag and drop onto another node. */
      drop: async (sourceId: string, targetId: string): Promise<void> => {
        // Looks both ids up in the current tree, because either node may have disappeared during
        // the drag.
        const { nodes } = treeStore.get()
        const source = nodes.find(({ id }) => id === sourceId)
        const target = nodes.find(({ id }) => id === targetId)
        if (!source || !target || source === target) return
        // The refusal completes the key of the message. Dropping a node on its present parent does
        // nothing, and the target is expanded only after a successful move.
        const refusal = findMoveRefusal(source, target, groupTreeChildren(nodes))
        if (refusal) toast.error(t(`tree.move.${refusal}`))
        else if (source.parentId !== target.id && (await move(source, target.id))) setExpanded([target], true)
      },
      move,

      // The token must be stored before the callback runs, since the callback acts on a folder
      // that is now unlocked.
      storeUnlockToken: (id: string, token: string, onUnlocked?: () => void): void => {
        setFolderUnlockToken(id, token)
        onUnlocked?.()
      },

      onPasswordChanged: (id: string, isProtected: boolean): void => {
        // A newly protected folder is collapsed, and dropping its token below means that the
        // password is needed to expand it again.
        if (isProtected) {
          const expanded = new Set(treeStore.get().expanded)
          expanded.delete(id)
          treeStore.setExpanded(expanded)
        } else {
          // Before the token is removed: an open note would close otherwise.
          const { notebooks, sharedNotebooks } = getState()
          app.setNotebooks(notebooks.map((folder) => withoutPassword(folder, id)))
          app.setSharedNotebooks(sharedNotebooks.map((folder) => withoutPassword(folder, id)))
        }
        removeFolderUnlockToken(id)
        treeStore.patchNode(id, isProtected ? { isPasswordProtected: 1, isExpanded: 0 } : { isPasswordProtected: 0 })
        notifyKnowledgeTreeChanged('folder-password-changed')
      },
    }

    function move(node: KnowledgeTreeNode, parentId: string | null): Promise<boolean> {
      return attempt(async () => {
        try {
          await knowledgeTreeApi.move(node.id, { parentId })
        } catch (error) {
          // Works as in `remove`: only failures that aren't rejections reach the fallback. If it
          // takes over, the move still counts as done for `drop`.
          if (classifyFailure(error) !== 'rejected' && (await moveWithoutServer(node, parentId, notes))) return
          throw error
        }
        toast.success(t('tree.move.done'))
        await reloadAfterChange('node-moved')
      }, 'tree.move.failed')
    }
  }, [app, getState, openNote])

  const { nodes } = useObservableValue(treeStore)
  // A request can fail for the client and still have created the node. Once the tree lists it, the
  // failed name field is dropped. Returning `before` itself when nothing matches lets React skip a
  // render.
  useEffect(() => {
    setNewNodes((before) =>
      before.some(hasAppearedIn(nodes)) ? before.filter((one) => !hasAppearedIn(nodes)(one)) : before,
    )
  }, [nodes])
  // While a folder is saving, the tree may list it before `submitCreate` has finished. Hiding the
  // field then avoids showing the folder twice.
  const isListed = ({ id, kind, isSaving }: NewNodeEntry) =>
    isSaving && kind === 'folder' && nodes.some(({ resourceId }) => resourceId === id)
  // Fields of other workspaces stay in the state and show again when the user returns.
  const shownNewNodes = newNodes.filter((entry) => entry.workspaceId === getCurrentWorkspace() && !isListed(entry))
  return {
    actions,
    filter,
    newNodes: shownNewNodes,
    newIdsByParent: useNewIdsByParent(shownNewNodes),
    nodeToMove,
    permissionsNode,
    passwordRequest,
  }
}

/** Stable while names are being typed, so that the tree doesn't render for every letter. */
function useNewIdsByParent(entries: readonly NewNodeEntry[]): NewIdsByParent {
  // The string compares by value and leaves titles out, so typing doesn't change it. Entries a and
  // b below p give [["a","p"],["b","p"]], which becomes a map from p to [a, b], in the order they
  // were added.
  const serializedEntries = JSON.stringify(entries.map(({ id, parentId }) => [id, parentId]))
  return useMemo(() => {
    const newIdsByParent = new Map<string | null, string[]>()
    for (const [id, parentId] of JSON.parse(serializedEntries) as [string, string | null][]) {
      newIdsByParent.set(parentId, [...(newIdsByParent.get(parentId) ?? []), id])
    }
    return newIdsByParent
  }, [serializedEntries])
}

/** Whether the request failed, but the node has appeared in the tree under the same name. */
const hasAppearedIn =
  (nodes: readonly KnowledgeTreeNode[]) =>
  ({ id, isSaving, title, requestedTitle }: NewNodeEntry): boolean =>
    !isSaving && title.trim() === requestedTitle && nodes.some(({ resourceId }) => resourceId === id)

/** Resolves once the folder is confirmed, by the response or by its appearance in the tree. */
async function createFolder(
  id: string,
  create: () => Promise<KnowledgeTreeNode>,
  shouldGiveUp: (error: unknown) => boolean,
): Promise<KnowledgeTreeNode> {
  let listedNode: KnowledgeTreeNode | undefined
  let unsubscribe = () => {}
  const appearance = new Promise<KnowledgeTreeNode>((resolve) => {
    unsubscribe = treeStore.subscribe(() => {
      // Keeps the first sighting even if the folder leaves the tree later. The retry then returns
      // this node instead of sending the request again.
      listedNode ??= treeStore.get().nodes.find((node) => node.id === `notebook:${id}`)
      if (listedNode) resolve(listedNode)
    })
  })
  // Never repeats the request for a listed folder: it could restore one that was deleted since.
  const confirmation = retryUntilConfirmed(async () => listedNode ?? create(), shouldGiveUp)
  // The subscription exists before the first request, so an early appearance isn't missed. It ends
  // with whichever promise settles first; a retry that is still running isn't stopped by that, but
  // finds `listedNode` if the tree was first.
  return Promise.race([confirmation, appearance]).finally(unsubscribe)
}

/**
 * Tree ids of folders carry the prefix `notebook:`, while the store uses bare ids. Folders that
 * don't match are returned as the same object.
 */
const withoutPassword = <T extends Notebook>(folder: T, nodeId: string): T =>
  `notebook:${folder.id}` === nodeId ? { ...folder, isPasswordProtected: 0 } : folder

/** Returns [] if the user cancels, and for articles, which aren't files. */
async function pickDocuments(kind: TreeImportKind): Promise<readonly File[]> {
  if (kind === 'markdown') return pickFiles('.md,.markdown,text/markdown,text/x-markdown')
  const file = kind === 'word' ? await pickDocxFile() : null
  return file ? [file] : []
}

/**
 * Blank and untouched default names count as unnamed, so `startCreate` may remove such fields.
 * Spaces around the name make no difference.
 */
const isNamed = ({ title, kind }: NewNodeEntry) => !['', defaultNodeTitle(kind)].includes(title.trim())

const defaultNodeTitle = (kind: NodeKind) => t(`tree.untitled.${kind}`)

async function askHowToRemove(node: KnowledgeTreeNode): Promise<'subtree' | 'promote' | null> {
  const { nodes } = treeStore.get()
  // Either sign of a child is enough to ask: the count or a listed node. Without children
  // 'subtree' removes just this node, so a plain confirmation will do.
  if (node.childCount === 0 && !nodes.some(({ parentId }) => parentId === node.id)) {
    const isConfirmed = await showConfirmDialog({
      title: t('tree.delete.trashTitle'),
      description: nodeTitle(node),
      confirmText: t('tree.delete.confirm'),
      danger: true,
    })
    return isConfirmed ? 'subtree' : null
  }
  const choice = await showChoiceDialog({
    title: t('tree.delete.title'),
    description: t('tree.delete.hasChildren', { title: nodeTitle(node) }),
    danger: true,
    choices: [
      { value: 'subtree', label: t('tree.delete.subtree'), variant: 'destructive' },
      { value: 'promote', label: t('tree.delete.promote'), variant: 'outline' },
    ],
  })
  // Whatever else the dialog returns, such as when it is dismissed, becomes null, and `remove`
  // stops.
  return choice === 'subtree' || choice === 'promote' ? choice : null
}

/** undefined: cancelled or unchanged. */
async function askForName({ title }: KnowledgeTreeNode, defaultValue: string): Promise<string | undefined> {
  const answer = await showPromptDialog({ title: t('tree.rename'), defaultValue, confirmText: t('common.save') })
  const name = answer?.trim()
  // Compares with the node's present title, not with the suggested one. If 'B' was refused for a
  // node named 'A', confirming 'B' again sends it once more, while going back to 'A' ends the
  // rename.
  return name === title ? undefined : name
}
