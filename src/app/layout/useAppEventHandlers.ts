import { useEffect, useMemo, useRef } from 'react'
import { flushSync } from 'react-dom'
import { api, getCurrentWorkspace } from '@/api'
import { removeFolderUnlockToken } from '@/api/folderUnlock'
import { followList } from '@/api/followList'
import { type RealtimeMessages, realtimeClient } from '@/api/realtime'
import { onUnconfirmedWrite } from '@/api/unconfirmedWrites'
import { t } from '@/i18n'
import { announce, on } from '@/lib/events'
import { closeNote } from '@/notes/commands/openNote'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { sharedNoteLoadController } from '@/notes/noteLoadController'
import { notifyKnowledgeTreeChanged, refreshOnReturn } from '@/notes/refreshSpace'
import { focusNoteList } from '@/notes/useNoteListKeys'
import { deleteNotes, startCopyNotices, subscribeOfflineQueue, syncNow } from '@/offline'
import { toast } from '@/shell/feedback'
import {
  type AppActions,
  type AppState,
  useAppActions,
  useAppSnapshot,
  useAppValue,
  viewsWithEditor,
} from '@/shell/store'

/** Toast duration: until the user closes it. */
const untilRead = 0

/** Handles events from the server, other windows and the offline queue. */
export function useAppEventHandlers(): void {
  const actions = useAppActions()
  const getState = useAppSnapshot()

  useEffect(() => {
    const unsubscribe = [
      on('sorna:offline-queued', () => actions.setSyncStatus('queued')),
      on('sorna:workspace-changed', () => startOver(actions, getState)),
      on('sorna:notes-changed', () => {
        actions.refreshNotes()
        void actions.refreshNotebooks()
      }),
      on('sorna:focus-note-list', () => goToNoteList(actions, getState)),
      // No other code updates the status after queued flags or moves were sent.
      subscribeOfflineQueue((length) => {
        if (length > 0 || getState().syncStatus !== 'queued') return
        actions.setSyncStatus('saved')
        actions.setLastSynced(new Date().toISOString())
      }),
      realtimeClient.on('open', () => {
        syncNow().catch((error) => console.error('[App] sync after realtime open failed:', error))
      }),
      onUnconfirmedWrite(() => {
        actions.refreshNotes()
        void actions.refreshNotebooks()
        notifyKnowledgeTreeChanged('unclear-write')
      }),
      followList('tags', async () => {
        const workspaceId = getCurrentWorkspace()
        const tags = await api.getTags(workspaceId).catch(() => null)
        if (tags && workspaceId === getCurrentWorkspace()) actions.setTags(tags)
        return tags !== null
      }),
      realtimeClient.on('note:deleted', (message) => closeDeletedNote(actions, getState, message)),
      realtimeClient.on('notes:deleted', (message) => forgetDeletedNotes(actions, getState, message)),
    ]
    realtimeClient.connect()
    return () => {
      for (const stop of unsubscribe) stop()
    }
  }, [actions, getState])

  const isFullscreenWithoutNote = useAppValue((state) => state.editorFullscreen && !state.activeNote)
  useEffect(() => {
    if (isFullscreenWithoutNote) actions.setEditorFullscreen(false)
  }, [isFullscreenWithoutNote, actions])

  useLostNotebook(actions, getState)
  useEffect(refreshOnReturn, [])
  useEffect(startCopyNotices, [])
}

/** Leaves the selected folder if it was deleted or locked, or is no longer shared. Closes notes in locked folders. */
function useLostNotebook(actions: AppActions, getState: () => AppState): void {
  const own = useAppValue(({ notebooks }) => notebooks)
  const shared = useAppValue(({ sharedNotebooks }) => sharedNotebooks)
  const locked = useLockedNotebookIds()
  const open = useMemo(
    () => new Set([...own, ...shared].map(({ id }) => id).filter((id) => !locked.has(id))),
    [own, shared, locked],
  )

  const before = useRef(open)
  useEffect(() => {
    const { selectedNotebookId: id, viewMode } = getState()
    const isLost = id !== null && before.current.has(id) && !open.has(id)
    before.current = open
    if (!isLost) return
    actions.setSelectedNotebook(null)
    if (viewMode === 'notebook') actions.setViewMode('all')
  }, [open, actions, getState])

  /** The password was set by another user or device. */
  const hasNewPassword = useRef(false)
  // Handled here, since on phones neither tree nor list is mounted beside an open note.
  useEffect(
    () =>
      realtimeClient.on('notes:imported', ({ closedFolderId }) => {
        if (!closedFolderId) return
        removeFolderUnlockToken(closedFolderId)
        hasNewPassword.current = true
        void actions.refreshNotebooks()
      }),
    [actions],
  )

  const hasLockedItself = useRef(false)
  useEffect(
    () =>
      on('sorna:knowledge-tree-password-locked', (lock) => {
        hasLockedItself.current = lock?.reason === 'expired' || lock?.reason === 'idle' || lock?.reason === 'background'
      }),
    [],
  )

  useEffect(() => {
    const { activeNote, editorSplit, openNoteTabs } = getState()
    if (locked.has(editorSplit?.note?.notebookId ?? '')) actions.closeEditorSplit()
    if (activeNote && locked.has(activeNote.notebookId)) {
      closeNote({ app: actions, getState })
      const name = getState().notebooks.find(({ id }) => id === activeNote.notebookId)?.name ?? ''
      if (hasLockedItself.current) toast.info(t('noteList.folderLockedItself', { name }), untilRead)
      else if (hasNewPassword.current) toast.info(t('noteList.folderHasPassword', { name }), untilRead)
      hasNewPassword.current = false
    }
    for (const tab of openNoteTabs) if (locked.has(tab.notebookId ?? '')) actions.removeNoteTab(tab.id)
  }, [locked, actions, getState])
}

function goToNoteList(actions: AppActions, getState: () => AppState): void {
  flushSync(() => {
    const { viewMode, noteListCollapsed } = getState()
    if (!viewsWithEditor.includes(viewMode)) actions.setViewMode('all')
    actions.setEditorFullscreen(false)
    actions.setMobileSidebar(false)
    actions.setMobileView('list')
    if (noteListCollapsed) actions.toggleNoteListCollapsed()
  })
  // If the list is hidden, focuses the tree.
  if (!focusNoteList()) announce('sorna:focus-knowledge-tree')
}

function startOver(actions: AppActions, getState: () => AppState): void {
  // Cancels loading, or a note of the previous space would open in the next one.
  sharedNoteLoadController.cancel()
  actions.closeEditorSplit()
  closeNote({ app: actions, getState })
  actions.setNotes([])
  // Cleared, or the next new note would go into a folder of the previous space.
  actions.setNotebooks([])
  actions.setSelectedNotebook(null)
  actions.setSelectedTag(null)
  actions.setViewMode('all')
  actions.setMobileView('list')
  actions.setSearchQuery('')
  actions.clearNoteTabs()
  actions.refreshNotes()
  void actions.refreshNotebooks()
  // Downloads the lists of the new space for offline use.
  syncNow().catch((error) => console.error('[App] sync of another space failed:', error))
}

function closeDeletedNote(
  actions: AppActions,
  getState: () => AppState,
  message: RealtimeMessages['note:deleted'],
): void {
  const noteId = message.noteId ?? message.id
  const { activeNote, editorSplit } = getState()
  if (!noteId || (noteId !== activeNote?.id && noteId !== editorSplit?.noteId)) return
  console.info('[App] note:deleted for active note, closing editor', { noteId, trashed: message.trashed })
  if (noteId === editorSplit?.noteId) actions.closeEditorSplit()
  if (noteId === activeNote?.id) closeNote({ app: actions, getState })
  actions.removeNoteTab(noteId)
  if (!isFromHere(message)) {
    toast.info(t(message.trashed ? 'noteList.noteMovedToTrash' : 'noteList.noteDeleted'))
  }
}

/** The deletion came from this window, so no message is needed. */
function isFromHere({ actorConnectionId }: { actorConnectionId?: string | null }): boolean {
  return !!actorConnectionId && actorConnectionId === realtimeClient.getConnectionId()
}

function forgetDeletedNotes(
  actions: AppActions,
  getState: () => AppState,
  message: RealtimeMessages['notes:deleted'],
): void {
  const state = getState()
  const ids = new Set((message.noteIds ?? []).filter((id) => typeof id === 'string' && id !== ''))
  if (ids.size === 0) return
  const isBeside = ids.has(state.editorSplit?.noteId ?? '')
  const isOpen = ids.has(state.activeNote?.id ?? '')
  if (isBeside) actions.closeEditorSplit()
  if (isOpen) closeNote({ app: actions, getState })
  if (isBeside || isOpen) {
    if (!isFromHere(message)) toast.info(t('noteList.noteDeleted'))
  }
  actions.setNotes(state.notes.filter((note) => !ids.has(note.id)))
  actions.setNoteTabs(state.openNoteTabs.filter((tab) => !ids.has(tab.id)))
  // The lists are already up to date. If this fails, the next sync updates the local store.
  deleteNotes([...ids]).catch(() => {})
  syncNow().catch(() => {})
}
