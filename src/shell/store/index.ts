export { AppProvider, useApp, useAppActions, useAppSnapshot, useAppValue } from './AppProvider'
export type { AppActions } from './actions'
export {
  dispatchEditorSplitMirrorUpdate,
  type MirrorUpdate,
  readEditorSplitMirrorUpdate,
  requestEditorSplitMirror,
} from './editorSplit'
export { findPane, findShownNote, mainPane, type NotePane, sidePane } from './notePanes'
export type { NoteTab } from './noteTabs'
export type { NoteLoadStart } from './reducer'
export {
  type AppState,
  createInitialNoteLoadingState,
  type EditorSplitState,
  isListOnlyViewMode,
  isPageViewMode,
  NOTE_LIST_DEFAULT_WIDTH,
  type NoteLoadingState,
  type PageViewMode,
  type PendingNoteSummary,
  type SharedNotebook,
  SIDEBAR_DEFAULT_WIDTH,
  type SyncStatus,
  type ViewMode,
  viewsWithEditor,
} from './state'
export { type ContextMenuControl, type ContextMenuState, useContextMenu } from './useContextMenu'
