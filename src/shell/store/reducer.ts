/*
 * Computes the next shared state from the current one and an action, without side effects. It
 * copies what it changes and never alters the state it was given; ignored actions return the very
 * same object, which the store takes as no change. Rules that span several fields are kept here:
 * the split follows the tabs and the active note, the single selected tag follows the tag list,
 * and phones go back to the list when there is nothing to show. Progress reports of a note load
 * count only while their request is the current one.
 */
import type { Note, Notebook, NoteListItem, Tag } from '@/api/records'
import { clamp } from '@/lib/clamp'
import { mergeTemporaryNotebooks, replaceNotebookInList } from './notebookList'
import { type NoteTab, sortTabsPinnedFirst, trimNoteTabs } from './noteTabs'
import {
  type AppState,
  createInitialNoteLoadingState,
  type EditorSplitState,
  isListOnlyViewMode,
  NOTE_LIST_MAX_WIDTH,
  NOTE_LIST_MIN_WIDTH,
  type NoteLoadingState,
  type PendingNoteSummary,
  type SharedNotebook,
  SIDEBAR_MAX_WIDTH,
  SIDEBAR_MIN_WIDTH,
  type SyncStatus,
  type ViewMode,
} from './state'

/** Changed fields of the record with this id. */
export type Patch<T extends { id: string }> = Partial<T> & { id: string }

export interface NoteLoadStart {
  requestId: number
  noteId: string
  summary: PendingNoteSummary | null
  startedAt: number
}

/**
 * Payload of each action by its type. `undefined` marks an action that is dispatched without one.
 */
interface Payloads {
  SET_NOTEBOOKS: Notebook[]
  ADD_NOTEBOOK: Notebook
  REPLACE_NOTEBOOK: { id: string; notebook: Notebook }
  UPDATE_NOTEBOOK: Patch<Notebook>
  REMOVE_NOTEBOOK: string
  SET_SHARED_NOTEBOOKS: readonly SharedNotebook[]
  SET_NOTES: NoteListItem[]
  SET_ACTIVE_NOTE: Note | null
  SET_TAGS: Tag[]
  SET_SELECTED_NOTEBOOK: string | null
  SET_SELECTED_TAG: string | null
  SET_SELECTED_TAGS: string[]
  TOGGLE_SELECTED_TAG: string
  CLEAR_SELECTED_TAGS: undefined
  SET_VIEW_MODE: ViewMode
  SET_SEARCH_QUERY: string
  TOGGLE_SIDEBAR: undefined
  SET_SIDEBAR_WIDTH: number
  SET_NOTELIST_WIDTH: number
  TOGGLE_NOTELIST_COLLAPSED: undefined
  SET_EDITOR_FULLSCREEN: boolean
  TOGGLE_EDITOR_FULLSCREEN: undefined
  SET_LOADING: boolean
  SET_NOTE_LOADING: boolean
  BEGIN_NOTE_LOAD: NoteLoadStart
  SHOW_NOTE_LOAD: number
  MARK_NOTE_LOAD_SLOW: number
  FAIL_NOTE_LOAD: { requestId: number; error: NoteLoadingState['error'] }
  FINISH_NOTE_LOAD: number
  UPDATE_NOTE_IN_LIST: Patch<NoteListItem>
  REMOVE_NOTE_FROM_LIST: string
  ADD_NOTE_TO_LIST: NoteListItem
  SET_SYNC_STATUS: SyncStatus
  SET_LAST_SYNCED: string | null
  SET_MOBILE_VIEW: AppState['mobileView']
  SET_MOBILE_SIDEBAR: boolean
  OPEN_NOTE_TAB: NoteTab
  CLOSE_NOTE_TAB: string
  UPDATE_NOTE_TAB: Patch<NoteTab>
  REMOVE_NOTE_TAB: string
  CLEAR_NOTE_TABS: undefined
  SET_NOTE_TABS: NoteTab[]
  SPLIT_EDITOR: EditorSplitState
  PUT_SPLIT_NOTE: Note
  CLOSE_EDITOR_SPLIT: undefined
  CLEAR_EDITOR_SPLITS: undefined
  TRIGGER_REFRESH_NOTES: undefined
}

/**
 * Builds one member per entry of `Payloads` and joins them to a union, so that a `case` on `type`
 * also narrows `payload`. A new entry needs its own `case` below, or `default` ignores it
 * silently.
 */
export type AppAction = {
  [Type in keyof Payloads]: Payloads[Type] extends undefined
    ? { type: Type; payload?: undefined }
    : { type: Type; payload: Payloads[Type] }
}[keyof Payloads]

export function appReducer(state: AppState, action: AppAction): AppState {
  switch (action.type) {
    case 'SET_NOTEBOOKS':
      return { ...state, notebooks: mergeTemporaryNotebooks(state.notebooks, action.payload) }
    case 'ADD_NOTEBOOK':
      if (hasId(state.notebooks, action.payload.id)) return state
      return { ...state, notebooks: [...state.notebooks, action.payload] }
    case 'REPLACE_NOTEBOOK': {
      const { id, notebook } = action.payload
      return { ...state, notebooks: replaceNotebookInList(state.notebooks, id, notebook) }
    }
    case 'UPDATE_NOTEBOOK':
      return { ...state, notebooks: applyPatch(state.notebooks, action.payload) }
    case 'REMOVE_NOTEBOOK':
      return { ...state, notebooks: removeById(state.notebooks, action.payload) }

    case 'SET_SHARED_NOTEBOOKS':
      return { ...state, sharedNotebooks: action.payload }

    case 'SET_NOTES':
      return { ...state, notes: action.payload }
    case 'UPDATE_NOTE_IN_LIST':
      return { ...state, notes: applyPatch(state.notes, action.payload) }
    case 'REMOVE_NOTE_FROM_LIST':
      return { ...state, notes: removeById(state.notes, action.payload) }
    case 'ADD_NOTE_TO_LIST':
      // A note that is already listed keeps its place and its fields.
      if (hasId(state.notes, action.payload.id)) return state
      return { ...state, notes: [action.payload, ...state.notes] }
    case 'TRIGGER_REFRESH_NOTES':
      return { ...state, notesRefreshToken: state.notesRefreshToken + 1 }
    case 'SET_ACTIVE_NOTE': {
      // Needs the old `activeNote`, so it works on the state before the change.
      const editorSplit = keepNoteInSplit(state, action.payload)
      // Phones return to the list if no note is left to show.
      const hasNoNote = !action.payload && !editorSplit && !state.noteLoadingState.pendingNoteId
      // A pending note keeps the phone in its view while the old note is cleared and the next one
      // loads.
      const mobileView = hasNoNote ? 'list' : state.mobileView
      return { ...state, activeNote: action.payload, editorSplit, mobileView }
    }

    case 'SET_TAGS':
      return { ...state, tags: action.payload }
    case 'SET_SELECTED_TAG':
      return selectTags(state, action.payload ? [action.payload] : [])
    case 'SET_SELECTED_TAGS':
      return selectTags(state, action.payload)
    case 'TOGGLE_SELECTED_TAG': {
      // With a and b selected, toggling b leaves a. Toggling c removes nothing, so the lengths are
      // equal and c is appended.
      const rest = state.selectedTagIds.filter((id) => id !== action.payload)
      return selectTags(state, rest.length < state.selectedTagIds.length ? rest : [...rest, action.payload])
    }
    case 'CLEAR_SELECTED_TAGS':
      return selectTags(state, [])

    case 'SET_SELECTED_NOTEBOOK':
      return { ...state, selectedNotebookId: action.payload }
    case 'SET_VIEW_MODE':
      return {
        ...state,
        viewMode: action.payload,
        mobileView: isListOnlyViewMode(action.payload) ? 'list' : state.mobileView,
      }
    case 'SET_SEARCH_QUERY':
      return { ...state, searchQuery: action.payload }
    case 'SET_LOADING':
      return { ...state, isLoading: action.payload }
    case 'SET_SYNC_STATUS':
      return { ...state, syncStatus: action.payload }
    case 'SET_LAST_SYNCED':
      return { ...state, lastSyncedAt: action.payload }

    case 'TOGGLE_SIDEBAR':
      return { ...state, sidebarCollapsed: !state.sidebarCollapsed }
    case 'SET_SIDEBAR_WIDTH':
      return { ...state, sidebarWidth: clamp(action.payload, SIDEBAR_MIN_WIDTH, SIDEBAR_MAX_WIDTH) }
    case 'SET_NOTELIST_WIDTH':
      return { ...state, noteListWidth: clamp(action.payload, NOTE_LIST_MIN_WIDTH, NOTE_LIST_MAX_WIDTH) }
    case 'TOGGLE_NOTELIST_COLLAPSED':
      return { ...state, noteListCollapsed: !state.noteListCollapsed }
    case 'SET_EDITOR_FULLSCREEN':
      return { ...state, editorFullscreen: action.payload }
    case 'TOGGLE_EDITOR_FULLSCREEN':
      return { ...state, editorFullscreen: !state.editorFullscreen }
    case 'SET_MOBILE_VIEW':
      return { ...state, mobileView: action.payload }
    case 'SET_MOBILE_SIDEBAR':
      return { ...state, mobileSidebarOpen: action.payload }

    case 'SET_NOTE_LOADING':
      if (!action.payload) return resetNoteLoading(state)
      return updateNoteLoading(state, { visible: true, error: null })
    case 'BEGIN_NOTE_LOAD': {
      const { noteId, summary, ...start } = action.payload
      // Starting from the initial record clears what an earlier load left, such as its error.
      // `noteLoading` is false until a later action shows the load, so one that finishes before
      // that never appears.
      const loading = {
        ...createInitialNoteLoadingState(),
        ...start,
        pendingNoteId: noteId,
        pendingSummary: summary,
      }
      return { ...state, noteLoading: false, noteLoadingState: loading }
    }
    // Ignores reports of earlier loads.
    case 'SHOW_NOTE_LOAD':
      return isCurrentLoad(state, action.payload) ? updateNoteLoading(state, { visible: true }) : state
    case 'MARK_NOTE_LOAD_SLOW':
      if (!isCurrentLoad(state, action.payload)) return state
      // Doesn't use `updateNoteLoading`, which would also set `noteLoading` and so show a load
      // that is still hidden.
      return { ...state, noteLoadingState: { ...state.noteLoadingState, slow: true } }
    case 'FAIL_NOTE_LOAD': {
      const { requestId, error } = action.payload
      return isCurrentLoad(state, requestId) ? updateNoteLoading(state, { visible: true, slow: false, error }) : state
    }
    case 'FINISH_NOTE_LOAD':
      // The end of load 1 must not clear load 2, which began in the meantime.
      return isCurrentLoad(state, action.payload) ? resetNoteLoading(state) : state

    case 'OPEN_NOTE_TAB':
      return arrangeTabs(state, openTab(state.openNoteTabs, action.payload))
    case 'UPDATE_NOTE_TAB':
      if (!hasId(state.openNoteTabs, action.payload.id)) return state
      return { ...state, openNoteTabs: sortTabsPinnedFirst(applyPatch(state.openNoteTabs, action.payload)) }
    case 'CLOSE_NOTE_TAB':
    case 'REMOVE_NOTE_TAB': {
      const editorSplit = state.editorSplit?.noteId === action.payload ? null : state.editorSplit
      return { ...state, editorSplit, openNoteTabs: removeById(state.openNoteTabs, action.payload) }
    }
    case 'CLEAR_NOTE_TABS':
      return { ...state, openNoteTabs: [], editorSplit: null }
    case 'SET_NOTE_TABS': {
      const splitId = state.editorSplit?.noteId
      // If tabs are disabled, the split has no tab that could be closed.
      const isClosed = hasId(state.openNoteTabs, splitId) && !hasId(action.payload, splitId)
      // Example: with tabs A and B and a split on B, new tabs A and C close the split. With no
      // tabs before, B had none to lose and the split stays.
      return arrangeTabs({ ...state, editorSplit: isClosed ? null : state.editorSplit }, action.payload)
    }

    case 'SPLIT_EDITOR': {
      // The split's own note wins only if it is for the same id and already loaded. Otherwise the
      // payload decides, and its note may be missing too.
      const { editorSplit: before } = state
      // The shown note has the latest changes.
      const note = (before?.noteId === action.payload.noteId && before.note) || action.payload.note
      return { ...state, editorSplit: { ...action.payload, ...(note && { note }) } }
    }
    case 'PUT_SPLIT_NOTE':
      // Also covers a closed split: a note that arrives late must not reopen it or replace another
      // note.
      if (state.editorSplit?.noteId !== action.payload.id) return state
      return { ...state, editorSplit: { ...state.editorSplit, note: action.payload } }
    case 'CLOSE_EDITOR_SPLIT':
    case 'CLEAR_EDITOR_SPLITS':
      return { ...state, editorSplit: null }
    default:
      return state
  }
}

/** If the main editor leaves a mirrored note, the side pane keeps its latest state. */
function keepNoteInSplit({ activeNote, editorSplit }: AppState, next: Note | null): EditorSplitState | null {
  // Example: note A is open in both panes and B becomes active. The ids differ and the split is on
  // A, so the pane takes over `activeNote`. An update of A itself has the same id and leaves the
  // split alone.
  const isMirrorEnding = activeNote !== null && activeNote.id !== next?.id && activeNote.id === editorSplit?.noteId
  return isMirrorEnding ? { ...editorSplit, note: activeNote } : editorSplit
}

/**
 * Keeps both fields in step: one id sets `selectedTagId` too, none or several set it to null.
 * Change the selection only through this function.
 */
function selectTags(state: AppState, selectedTagIds: string[]): AppState {
  const selectedTagId = selectedTagIds.length === 1 ? (selectedTagIds[0] ?? null) : null
  return { ...state, selectedTagId, selectedTagIds }
}

const isCurrentLoad = (state: AppState, requestId: number) => state.noteLoadingState.requestId === requestId

/**
 * Also sets `noteLoading`, so it suits only changes that make the load visible.
 */
function updateNoteLoading(state: AppState, change: Partial<NoteLoadingState>): AppState {
  return { ...state, noteLoading: true, noteLoadingState: { ...state.noteLoadingState, ...change } }
}

function resetNoteLoading(state: AppState): AppState {
  return { ...state, noteLoading: false, noteLoadingState: createInitialNoteLoadingState() }
}

/** Adds the tab, or updates an open one, which keeps its pin by default. */
function openTab(tabs: readonly NoteTab[], opened: NoteTab): NoteTab[] {
  if (!hasId(tabs, opened.id)) return [...tabs, opened]
  // Fields missing in `opened` keep their old value. `pinned` is set separately because an
  // explicit undefined in `opened` would otherwise unpin the tab.
  return tabs.map((tab) => (tab.id === opened.id ? { ...tab, ...opened, pinned: opened.pinned ?? tab.pinned } : tab))
}

/**
 * Sorts before trimming. With 13 tabs, of which P1 and P2 are pinned and the first unpinned one,
 * U1, is active, trimming skips U1 and removes U2.
 */
function arrangeTabs(state: AppState, tabs: readonly NoteTab[]): AppState {
  return { ...state, openNoteTabs: trimNoteTabs(sortTabsPinnedFirst(tabs), state.activeNote?.id) }
}

/**
 * An undefined id matches nothing, which callers rely on when there is no split.
 */
const hasId = (list: readonly { id: string }[], id: string | undefined) => list.some((entry) => entry.id === id)

const removeById = <T extends { id: string }>(list: readonly T[], id: string) => list.filter((entry) => entry.id !== id)

/**
 * Entries with other ids keep their identity, so `useAppValue` sees an unchanged list if no id
 * matches. A field given as undefined overwrites the old value.
 */
function applyPatch<T extends { id: string }>(list: readonly T[], patch: Patch<T>): T[] {
  return list.map((entry) => (entry.id === patch.id ? { ...entry, ...patch } : entry))
}
