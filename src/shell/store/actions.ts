/*
 * Turns calls from components into actions for the store, which hands them to the reducer. Two
 * groups do more than dispatch. Refreshing the notebooks asks the server and guards against late
 * answers and a change of workspace, using two counters that live as long as these actions.
 * Functions that can end the editor split first announce this, while the state still holds the
 * split, and dispatch afterwards.
 */
import { api } from '@/api'
import type { Note, Notebook, NoteListItem, Tag } from '@/api/records'
import { getCurrentWorkspace } from '@/api/session'
import type { AppStore } from './appStore'
import { dispatchPrepareEditorSplitClose } from './editorSplit'
import type { NoteTab } from './noteTabs'
import type { NoteLoadStart, Patch } from './reducer'
import type { AppState, EditorSplitState, NoteLoadingState, SharedNotebook, SyncStatus, ViewMode } from './state'

export type AppActions = ReturnType<typeof createAppActions>

export function createAppActions({ getState, dispatch }: AppStore) {
  // Requests are numbered in the order of their start. If request 2 has shown its list,
  // `lastShownRequest` is 2 and a late answer to request 1 is dropped, as 1 < 2.
  let lastRequest = 0
  let lastShownRequest = 0

  /** Resolves to false on failure. Ignores responses for a workspace that was left: notes would be created there. */
  async function refreshNotebooks(): Promise<boolean> {
    const requestNumber = ++lastRequest
    const workspaceId = getCurrentWorkspace()
    // Runs up to twice for a request, with the local copy and with the server's list. Both have
    // the same number, so the check must let equal numbers pass, or the server's list could not
    // replace the local copy.
    function showNotebooks(notebooks: Notebook[]): void {
      if (requestNumber < lastShownRequest || getCurrentWorkspace() !== workspaceId) return
      lastShownRequest = requestNumber
      dispatch({ type: 'SET_NOTEBOOKS', payload: notebooks })
    }
    try {
      // Show the local copy only if there is no list from the server yet.
      const isFirst = getState().notebooks.length === 0
      // The local copy is shown without waiting for it here. A failure to read it is swallowed,
      // since the server's list still decides the result.
      const notebooks = await api.getNotebooks(
        workspaceId,
        isFirst ? (localCopy) => void localCopy.then(showNotebooks, () => {}) : undefined,
      )
      // The workspace changed during the request, so this list is of no use. Starts again for the
      // current one, so that the caller's result refers to the workspace that is now open.
      if (getCurrentWorkspace() !== workspaceId) return refreshNotebooks()
      showNotebooks(notebooks)
      // Also true if a newer request has shown its list and this one was dropped.
      return true
    } catch (error) {
      console.error('[shell] failed to refresh notebooks:', error)
      return false
    }
  }

  // Must run before the dispatch that ends the split: the note id comes from the state, which no
  // longer has it afterwards.
  function announceSplitClose(): void {
    const split = getState().editorSplit
    if (split) dispatchPrepareEditorSplitClose(split.noteId)
  }

  // Without a split, `isClosing` isn't called and nothing is announced.
  function announceSplitCloseIf(isClosing: (noteId: string) => boolean): void {
    const split = getState().editorSplit
    if (split && isClosing(split.noteId)) announceSplitClose()
  }

  return {
    // Skips the request numbers, so a refresh still under way can replace this list later.
    setNotebooks: (notebooks: Notebook[]) => dispatch({ type: 'SET_NOTEBOOKS', payload: notebooks }),
    addNotebook: (notebook: Notebook) => dispatch({ type: 'ADD_NOTEBOOK', payload: notebook }),
    replaceNotebook: (id: string, notebook: Notebook) =>
      dispatch({ type: 'REPLACE_NOTEBOOK', payload: { id, notebook } }),
    updateNotebook: (notebook: Patch<Notebook>) => dispatch({ type: 'UPDATE_NOTEBOOK', payload: notebook }),
    removeNotebook: (id: string) => dispatch({ type: 'REMOVE_NOTEBOOK', payload: id }),
    refreshNotebooks,
    setSharedNotebooks: (notebooks: readonly SharedNotebook[]) =>
      dispatch({ type: 'SET_SHARED_NOTEBOOKS', payload: notebooks }),

    setNotes: (notes: NoteListItem[]) => dispatch({ type: 'SET_NOTES', payload: notes }),
    updateNoteInList: (note: Patch<NoteListItem>) => dispatch({ type: 'UPDATE_NOTE_IN_LIST', payload: note }),
    removeNoteFromList: (id: string) => dispatch({ type: 'REMOVE_NOTE_FROM_LIST', payload: id }),
    addNoteToList: (note: NoteListItem) => dispatch({ type: 'ADD_NOTE_TO_LIST', payload: note }),
    // Loads nothing itself, but raises a counter in the state.
    refreshNotes: () => dispatch({ type: 'TRIGGER_REFRESH_NOTES' }),
    setActiveNote: (note: Note | null) => dispatch({ type: 'SET_ACTIVE_NOTE', payload: note }),

    setTags: (tags: Tag[]) => dispatch({ type: 'SET_TAGS', payload: tags }),
    setSelectedTag: (id: string | null) => dispatch({ type: 'SET_SELECTED_TAG', payload: id }),
    setSelectedTags: (ids: string[]) => dispatch({ type: 'SET_SELECTED_TAGS', payload: ids }),
    toggleSelectedTag: (id: string) => dispatch({ type: 'TOGGLE_SELECTED_TAG', payload: id }),
    clearSelectedTags: () => dispatch({ type: 'CLEAR_SELECTED_TAGS' }),

    setSelectedNotebook: (id: string | null) => dispatch({ type: 'SET_SELECTED_NOTEBOOK', payload: id }),
    setViewMode: (mode: ViewMode) => dispatch({ type: 'SET_VIEW_MODE', payload: mode }),
    setSearchQuery: (query: string) => dispatch({ type: 'SET_SEARCH_QUERY', payload: query }),
    setLoading: (isLoading: boolean) => dispatch({ type: 'SET_LOADING', payload: isLoading }),
    setSyncStatus: (status: SyncStatus) => dispatch({ type: 'SET_SYNC_STATUS', payload: status }),
    setLastSynced: (timestamp: string | null) => dispatch({ type: 'SET_LAST_SYNCED', payload: timestamp }),

    toggleSidebar: () => dispatch({ type: 'TOGGLE_SIDEBAR' }),
    setSidebarWidth: (pixels: number) => dispatch({ type: 'SET_SIDEBAR_WIDTH', payload: pixels }),
    setNoteListWidth: (pixels: number) => dispatch({ type: 'SET_NOTELIST_WIDTH', payload: pixels }),
    toggleNoteListCollapsed: () => dispatch({ type: 'TOGGLE_NOTELIST_COLLAPSED' }),
    setEditorFullscreen: (on: boolean) => dispatch({ type: 'SET_EDITOR_FULLSCREEN', payload: on }),
    toggleEditorFullscreen: () => dispatch({ type: 'TOGGLE_EDITOR_FULLSCREEN' }),
    setMobileView: (view: AppState['mobileView']) => dispatch({ type: 'SET_MOBILE_VIEW', payload: view }),
    setMobileSidebar: (open: boolean) => dispatch({ type: 'SET_MOBILE_SIDEBAR', payload: open }),

    // Not tied to a request: false discards the record of whichever load is current.
    setNoteLoading: (on: boolean) => dispatch({ type: 'SET_NOTE_LOADING', payload: on }),
    /** The following actions name the load by its `requestId` and are ignored once another load has begun. */
    beginNoteLoad: (start: NoteLoadStart) => dispatch({ type: 'BEGIN_NOTE_LOAD', payload: start }),
    showNoteLoad: (requestId: number) => dispatch({ type: 'SHOW_NOTE_LOAD', payload: requestId }),
    markNoteLoadSlow: (requestId: number) => dispatch({ type: 'MARK_NOTE_LOAD_SLOW', payload: requestId }),
    failNoteLoad: (requestId: number, error: NoteLoadingState['error']) =>
      dispatch({ type: 'FAIL_NOTE_LOAD', payload: { requestId, error } }),
    finishNoteLoad: (requestId: number) => dispatch({ type: 'FINISH_NOTE_LOAD', payload: requestId }),

    openNoteTab: (tab: NoteTab) => dispatch({ type: 'OPEN_NOTE_TAB', payload: tab }),
    updateNoteTab: (tab: Patch<NoteTab>) => dispatch({ type: 'UPDATE_NOTE_TAB', payload: tab }),
    // The reducer drops the split together with the tab of its note, hence the announcement.
    closeNoteTab(id: string) {
      announceSplitCloseIf((noteId) => noteId === id)
      dispatch({ type: 'CLOSE_NOTE_TAB', payload: id })
    },
    removeNoteTab(id: string) {
      announceSplitCloseIf((noteId) => noteId === id)
      dispatch({ type: 'REMOVE_NOTE_TAB', payload: id })
    },
    // Ends the split even if its note has no tab.
    clearNoteTabs() {
      announceSplitClose()
      dispatch({ type: 'CLEAR_NOTE_TABS' })
    },
    setNoteTabs(tabs: NoteTab[]) {
      announceSplitCloseIf((noteId) => !tabs.some(({ id }) => id === noteId))
      dispatch({ type: 'SET_NOTE_TABS', payload: tabs })
    },

    /** Shows a note beside the open one, in place of an earlier one. */
    splitEditor(split: EditorSplitState) {
      // Splitting again with the same note keeps the pane open, so only a different note counts as
      // a close.
      announceSplitCloseIf((noteId) => noteId !== split.noteId)
      dispatch({ type: 'SPLIT_EDITOR', payload: split })
    },
    /** Ignored unless the split shows this note. */
    putSplitNote: (note: Note) => dispatch({ type: 'PUT_SPLIT_NOTE', payload: note }),
    closeEditorSplit() {
      announceSplitClose()
      dispatch({ type: 'CLOSE_EDITOR_SPLIT' })
    },
    clearEditorSplits() {
      announceSplitClose()
      dispatch({ type: 'CLEAR_EDITOR_SPLITS' })
    },
  }
}
