/*
 * Connects events from the server, the offline queue and other parts of the app to the store. One
 * effect subscribes to them and hands the larger cases to the functions at the end, which read a
 * snapshot of the state, close what is open and then update the lists. Access to folders is
 * handled apart: events only record why a folder was locked, and an effect acts once the set of
 * locked ids changes. Server messages carry the id of the connection that caused them, which keeps
 * a window from being told about its own changes.
 */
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
import { findLockedFolder, useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { focusNoteList } from '@/notes/noteListFocus'
import { sharedNoteLoadController } from '@/notes/noteLoadController'
import { notifyKnowledgeTreeChanged, refreshOnReturn } from '@/notes/refreshSpace'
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
const untilClosed = 0

/** Handles events from the server, other windows and the offline queue. */
export function useAppEventHandlers(): void {
  const actions = useAppActions()
  const getState = useAppSnapshot()

  useEffect(() => {
    const unsubscribers = [
      on('sorna:offline-queued', () => actions.setSyncStatus('queued')),
      on('sorna:workspace-changed', () => resetForNewSpace(actions, getState)),
      on('sorna:notes-changed', () => {
        actions.refreshNotes()
        void actions.refreshNotebooks()
      }),
      on('sorna:focus-note-list', () => goToNoteList(actions, getState)),
      // No other code updates the status after queued flags or moves were sent.
      subscribeOfflineQueue((length) => {
        // Changes only `queued` to `saved`. If the queue empties while the status is `saving`,
        // that status stays, since a save is still running.
        if (length > 0 || getState().syncStatus !== 'queued') return
        actions.setSyncStatus('saved')
        actions.setLastSynced(new Date().toISOString())
      }),
      realtimeClient.on('open', () => {
        syncNow().catch((error) => console.error('[App] sync after realtime open failed:', error))
      }),
      onUnconfirmedWrite(() => {
        // It is unknown whether the write reached the server, so the notes, notebooks and tree are
        // all loaded again.
        actions.refreshNotes()
        void actions.refreshNotebooks()
        notifyKnowledgeTreeChanged('unclear-write')
      }),
      followList('tags', async () => {
        // The space can change during the request. Its tags are then dropped, or they would appear
        // in the new space.
        const workspaceId = getCurrentWorkspace()
        const tags = await api.getTags(workspaceId).catch(() => null)
        if (tags && workspaceId === getCurrentWorkspace()) actions.setTags(tags)
        // Reports whether the request succeeded, which is also true when the tags were dropped
        // because of a changed space.
        return tags !== null
      }),
      realtimeClient.on('note:deleted', (message) => closeDeletedNote(actions, getState, message)),
      realtimeClient.on('notes:deleted', (message) => removeDeletedNotes(actions, getState, message)),
    ]
    // Connects after subscribing, so that the handlers are in place for the first `open` and the
    // first messages.
    realtimeClient.connect()
    return () => {
      for (const stop of unsubscribers) stop()
    }
  }, [actions, getState])

  // Selecting one boolean runs the effect only when the combination appears or ends, not at each
  // change of the note.
  const isFullscreenWithoutNote = useAppValue((state) => state.editorFullscreen && !state.activeNote)
  useEffect(() => {
    if (isFullscreenWithoutNote) actions.setEditorFullscreen(false)
  }, [isFullscreenWithoutNote, actions])

  useCloseInaccessibleNotebooks(actions, getState)
  useEffect(refreshOnReturn, [])
  useEffect(startCopyNotices, [])
}

/** Leaves the selected folder if it was deleted or locked, or is no longer shared. Closes notes in locked folders. */
function useCloseInaccessibleNotebooks(actions: AppActions, getState: () => AppState): void {
  const ownNotebooks = useAppValue(({ notebooks }) => notebooks)
  const shared = useAppValue(({ sharedNotebooks }) => sharedNotebooks)
  const lockedIds = useLockedNotebookIds()
  // A locked folder is still in the lists, but counts as inaccessible. The memo keeps the same set
  // until one of its sources changes, so the effect below does not run at each render.
  const accessibleIds = useMemo(
    () => new Set([...ownNotebooks, ...shared].map(({ id }) => id).filter((id) => !lockedIds.has(id))),
    [ownNotebooks, shared, lockedIds],
  )

  // Only a folder that was accessible before can be lost. With a and b before and only a now, a
  // selected b is left. A selected id that was not in the earlier set stays, for example while the
  // lists are still loading.
  const previousIds = useRef(accessibleIds)
  useEffect(() => {
    const { selectedNotebookId: id, viewMode } = getState()
    const isLost = id !== null && previousIds.current.has(id) && !accessibleIds.has(id)
    previousIds.current = accessibleIds
    if (!isLost) return
    actions.setSelectedNotebook(null)
    // The `notebook` view needs a selected folder. Other views can stay as they are.
    if (viewMode === 'notebook') actions.setViewMode('all')
  }, [accessibleIds, actions, getState])

  /** The tree node whose password was last set in another window. */
  const closedFolderId = useRef<string | null>(null)
  // Handled here, since on phones neither tree nor list is mounted beside an open note.
  useEffect(
    () =>
      realtimeClient.on('notes:imported', (message) => {
        if (!message.closedFolderId) return
        // Recorded before the steps that can lock the folder here, so the effect on `lockedIds`
        // finds the reason. A password set in this window is not recorded, as its user needs no
        // explanation.
        if (!isFromThisWindow(message)) closedFolderId.current = message.closedFolderId
        removeFolderUnlockToken(message.closedFolderId)
        void actions.refreshNotebooks()
      }),
    [actions],
  )

  /** The message about the closed note, until its folder is unlocked. */
  const notice = useRef<{ id: number; notebookId: string } | null>(null)
  const wasAutoLocked = useRef(false)
  useEffect(
    () =>
      on('sorna:knowledge-tree-password-locked', (lock) => {
        // Assigned for each lock event, so a lock for another reason resets it to false.
        wasAutoLocked.current = lock?.reason === 'expired' || lock?.reason === 'idle' || lock?.reason === 'background'
      }),
    [],
  )

  // Runs when the set of locked folders changes. It closes the split, the open note and the tabs
  // of those folders, and uses up the reasons recorded in the two refs.
  useEffect(() => {
    const { activeNote, editorSplit, openNoteTabs, notebooks, sharedNotebooks } = getState()
    if (lockedIds.has(editorSplit?.note?.notebookId ?? '')) actions.closeEditorSplit()
    if (activeNote && lockedIds.has(activeNote.notebookId)) {
      // `activeNote` comes from the snapshot above, so its folder can still be looked up after the
      // note is closed.
      closeNote({ app: actions, getState })
      const { id, name = '' } = findLockedFolder([...notebooks, ...sharedNotebooks], activeNote.notebookId) ?? {}
      // The message names a tree node, with a prefix: `notebook:7` stands for the folder with id
      // `7`.
      const wasClosedElsewhere = closedFolderId.current === `notebook:${id}`
      if (wasAutoLocked.current || wasClosedElsewhere) {
        // If both reasons apply, the automatic lock is the one named. If neither does, the note
        // closes without a message.
        const text = wasAutoLocked.current ? 'noteList.folderLockedItself' : 'noteList.folderHasPassword'
        notice.current = { id: toast.info(t(text, { name }), untilClosed), notebookId: activeNote.notebookId }
      }
    }
    // The toast has no time limit, so it has to be removed here once the folder is accessible
    // again.
    if (notice.current && !lockedIds.has(notice.current.notebookId)) {
      toast.dismiss(notice.current.id)
      notice.current = null
    }
    // Both reasons are cleared even if no note was closed, or they would be given for a later,
    // unrelated lock.
    wasAutoLocked.current = false
    closedFolderId.current = null
    for (const tab of openNoteTabs) if (lockedIds.has(tab.notebookId ?? '')) actions.removeNoteTab(tab.id)
  }, [lockedIds, actions, getState])
}

function goToNoteList(actions: AppActions, getState: () => AppState): void {
  // Renders the changes at once. With a normal, later render, the list might not be on the page
  // yet when `focusNoteList` looks for it.
  flushSync(() => {
    const { viewMode, noteListCollapsed } = getState()
    if (!viewsWithEditor.includes(viewMode)) actions.setViewMode('all')
    actions.setEditorFullscreen(false)
    actions.setMobileSidebar(false)
    actions.setMobileView('list')
    // This action toggles, so it must run only if the list is collapsed. Otherwise it would hide a
    // visible list.
    if (noteListCollapsed) actions.toggleNoteListCollapsed()
  })
  // If the list is hidden, focuses the tree.
  if (!focusNoteList()) announce('sorna:focus-knowledge-tree')
}

/**
 * Clears everything tied to the previous space before loading the new lists. The selected folder,
 * tag and search text go too, as they would filter the notes of the new space.
 */
function resetForNewSpace(actions: AppActions, getState: () => AppState): void {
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
  // The id can arrive in either field, and `noteId` takes precedence.
  const noteId = message.noteId ?? message.id
  const { activeNote, editorSplit } = getState()
  if (!noteId || (noteId !== activeNote?.id && noteId !== editorSplit?.noteId)) return
  console.info('[App] note:deleted for active note, closing editor', { noteId, trashed: message.trashed })
  // The main editor and the split can show the same note, so each is checked. Both checks use the
  // snapshot from before any closing.
  if (noteId === editorSplit?.noteId) actions.closeEditorSplit()
  if (noteId === activeNote?.id) closeNote({ app: actions, getState })
  actions.removeNoteTab(noteId)
  if (!isFromThisWindow(message)) {
    toast.info(t(message.trashed ? 'noteList.noteMovedToTrash' : 'noteList.noteDeleted'))
  }
}

/** The change came from this window, so no message is needed. */
function isFromThisWindow({ actorConnectionId }: { actorConnectionId?: string | null }): boolean {
  // Without the first check, a message without a sender could match a window that has no
  // connection id yet.
  return !!actorConnectionId && actorConnectionId === realtimeClient.getConnectionId()
}

function removeDeletedNotes(
  actions: AppActions,
  getState: () => AppState,
  message: RealtimeMessages['notes:deleted'],
): void {
  const state = getState()
  // Drops unusable ids and merges duplicates: `['a', 'a', null]` leaves one id. If none is left,
  // nothing is changed.
  const ids = new Set((message.noteIds ?? []).filter((id) => typeof id === 'string' && id !== ''))
  if (ids.size === 0) return
  const isInSplit = ids.has(state.editorSplit?.noteId ?? '')
  const isOpen = ids.has(state.activeNote?.id ?? '')
  if (isInSplit) actions.closeEditorSplit()
  if (isOpen) closeNote({ app: actions, getState })
  // Shows one message however many notes were deleted, and none if no open note was among them.
  if (isInSplit || isOpen) {
    if (!isFromThisWindow(message)) toast.info(t('noteList.noteDeleted'))
  }
  actions.setNotes(state.notes.filter((note) => !ids.has(note.id)))
  actions.setNoteTabs(state.openNoteTabs.filter((tab) => !ids.has(tab.id)))
  // The lists are already up to date. If this fails, the next sync updates the local store.
  deleteNotes([...ids]).catch(() => {})
  syncNow().catch(() => {})
}
