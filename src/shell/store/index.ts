export { AppProvider, useApp, useAppActions, useAppSnapshot, useAppValue } from './AppProvider'
export type { AppActions } from './actions'
export {
  dispatchEditorSplitMirrorUpdate,
  dispatchPrepareEditorSplitClose,
  type MirrorUpdate,
  prepareEditorSplitCloseEvent,
  readEditorSplitMirrorUpdate,
  readEditorSplitNoteId,
  requestEditorSplitMirror,
} from './editorSplit'
export { isTemporaryNotebookId } from './notebookList'
export { findPlace, findShownNote, mainPlace, type NotePlace, sidePlace } from './notePlaces'
export { MAX_NOTE_TABS, type NoteTab, sortTabsPinnedFirst, trimNoteTabs } from './noteTabs'
export type { AppAction, NoteLoadStart, Patch } from './reducer'
export {
  type AppState,
  createInitialNoteLoadingState,
  type EditorSplitState,
  isListOnlyViewMode,
  isPageViewMode,
  type ListViewMode,
  NOTE_LIST_DEFAULT_WIDTH,
  type NoteLoadingState,
  type PageViewMode,
  type PendingNoteSummary,
  type SharedNotebook,
  SIDEBAR_DEFAULT_WIDTH,
  type SyncStatus,
  type ViewMode,
} from './state'
export { type ContextMenuControl, type ContextMenuState, getContextMenuState, useContextMenu } from './useContextMenu'
