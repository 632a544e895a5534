import { useEffect, useState } from 'react'
import { getUnlockedFolderIds, removeFolderUnlockToken } from '@/api/folderUnlock'
import { type NoteListPatch, realtimeClient } from '@/api/realtime'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { on, type SornaEvents } from '@/lib/events'
import { useObservableValue } from '@/lib/observableValue'
import { refreshSource } from '@/notes/refreshSpace'
import { SYNC_SNAPSHOT_APPLIED_EVENT } from '@/offline'
import { useIsPhone } from '@/ui/useIsPhone'
import { getNodeAncestors, indexTreeNodes, type KnowledgeTreeNode } from './model'
import { type TreeState, treeStore } from './treeStore'

export type TreeVariant = 'desktop' | 'mobile'

/** Milliseconds to collect realtime messages: one change causes several, and its author has often reloaded already. */
const messageDelay = 300

/** Whether the tree belongs to the current layout. Only that one is kept up to date. */
export const useTreeSurfaceActive = (variant: TreeVariant) => useIsPhone() === (variant === 'mobile')

/** The tree of the current space, kept up to date while `isActive`. */
export function useTreeNodes(isActive: boolean): TreeState {
  // Before the first render, which must not show another space.
  useState(treeStore.enterSpace)
  const state = useObservableValue(treeStore)
  useEffect(() => (isActive ? subscribeToTree() : undefined), [isActive])
  return state
}

let subscriberCount = 0
let unsubscribe = () => {}

/** All mounted trees share one set of listeners. */
function subscribeToTree(): () => void {
  subscriberCount += 1
  if (subscriberCount === 1) unsubscribe = listenForChanges()
  else void treeStore.reload()
  return () => {
    subscriberCount -= 1
    if (subscriberCount === 0) unsubscribe()
  }
}

export function useUnlockedFolderIds(): ReadonlySet<string> {
  const [ids, setIds] = useState(getUnlockedFolderIds)
  useEffect(() => on('sorna:knowledge-tree-password-session-changed', () => setIds(getUnlockedFolderIds())), [])
  return ids
}

function listenForChanges(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const reload = () => void treeStore.reload()
  let lastMessageAt = 0

  function reloadSoon(): void {
    lastMessageAt = Date.now()
    // Not restarted by further messages, so that updates arrive even while others type without a pause.
    timer ??= setTimeout(() => {
      timer = undefined
      if (treeStore.lastLoadStartedAt() <= lastMessageAt) reload()
    }, messageDelay)
  }

  function onTreeChanged(change?: SornaEvents['sorna:knowledge-tree-changed']): void {
    const node = change?.reason === 'note-title-updated' ? findNote(change.resourceId) : undefined
    if (node && typeof change?.title === 'string') treeStore.patchNode(node.id, { title: change.title })
    else reload()
  }

  function onNoteChanged(change?: SornaEvents['sorna:note-changed']): void {
    const node = change && findNote(change.id)
    // If realtime connections are blocked, there is no other notification.
    if (change?.notebookId !== undefined || change?.isTrashed === 0) reloadSoon()
    if (!node) return
    if (change.isTrashed) {
      treeStore.removeLeaf(node.id)
      return
    }
    const { title = node.title, isPinned = node.isPinned, isFavorite = node.isFavorite } = change
    treeStore.patchNode(node.id, { title, isPinned, isFavorite })
  }

  reload()
  const unsubscribers = [
    on('sorna:workspace-changed', reload),
    on('sorna:knowledge-tree-changed', onTreeChanged),
    on('sorna:note-changed', onNoteChanged),
    on('sorna:offline-queued', treeStore.applyQueuedWrites),
    on(SYNC_SNAPSHOT_APPLIED_EVENT, reloadSoon),
    realtimeClient.on('note:deleted', ({ noteId, id }) => {
      treeStore.removeLeaf(`note:${noteId ?? id}`)
      reloadSoon()
    }),
    realtimeClient.on('notes:deleted', reloadSoon),
    realtimeClient.on('notes:imported', ({ reason, source, closedFolderId }) => {
      if (closedFolderId) removeFolderUnlockToken(closedFolderId)
      if (source !== refreshSource || reason !== 'poll') reloadSoon()
    }),
    realtimeClient.on('note:list-updated', ({ note }) => {
      if (note?.id && note.icon === undefined && !patchListedNote(note)) reloadSoon()
    }),
  ]
  return () => {
    clearTimeout(timer)
    for (const stop of unsubscribers) stop()
  }
}

const findNote = (noteId: unknown) => indexTreeNodes(treeStore.get().nodes).get(`note:${noteId}`)

/**
 * Updates title, format, pin and favorite star from the row that the server sends after every save of a note. Returns
 * false if the tree has to be reloaded, because the note is new, deleted or in another folder.
 */
function patchListedNote(note: NoteListPatch): boolean {
  const node = findNote(note.id)
  if (!node) {
    const isInOtherSpace = (note.workspaceId || personalWorkspace) !== getCurrentWorkspace()
    return isInOtherSpace || !!note.isTrashed
  }
  if (note.isTrashed) {
    treeStore.removeLeaf(node.id)
    return false
  }
  const { nodes } = treeStore.get()
  const folder = getNodeAncestors(node, nodes).findLast(({ nodeType }) => nodeType === 'folder')
  // For notes outside of folders, this is the id of the space.
  const newFolder = indexTreeNodes(nodes).get(`notebook:${note.notebookId}`)
  if (note.notebookId && folder !== newFolder) return false
  const changes: Partial<KnowledgeTreeNode> = {
    title: note.title ?? node.title,
    ...(note.contentFormat && { nodeType: note.contentFormat === 'markdown' ? 'markdown' : 'note' }),
    isPinned: note.isPinned ?? node.isPinned,
    isFavorite: note.isFavorite ?? node.isFavorite,
  }
  if (Object.entries(changes).some(([key, value]) => node[key as keyof KnowledgeTreeNode] !== value)) {
    treeStore.patchNode(node.id, changes)
  }
  return true
}
