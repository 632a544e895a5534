/*
 * Defines the state of the app store, its initial value and the part of it that outlasts a reload.
 * The two widths and the folded note list are kept in localStorage: createInitialAppState reads
 * them, and saveLayout compares the states before and after a change and writes what differs. Both
 * sides must agree on keys and formats. All else starts empty or idle. View modes are either list
 * views or pages, and the predicates at the end tell callers which layout a mode needs.
 */
import type { Note, Notebook, NoteListItem, Tag } from '@/api/records'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { noteListCollapsedKey, setWorkspaceLayout } from '../workspaceLayout'
import type { NoteTab } from './noteTabs'

type ListViewMode = 'all' | 'notebook' | 'favorites' | 'tag' | 'trash' | 'search'
/** Views in place of note list and editor. `src/app/layout/screens.tsx` renders them, `e2e/mainPages.ts` tests them. */
const pages = ['tasks', 'mindmaps', 'ai-chat', 'diary', 'files', 'shares'] as const
/**
 * Derived from the array, so a page added there is part of the type and of isPageViewMode at once.
 */
export type PageViewMode = (typeof pages)[number]
export type ViewMode = ListViewMode | PageViewMode

export type SyncStatus = 'idle' | 'saving' | 'saved' | 'queued' | 'error' | 'offline'

export interface EditorSplitState {
  noteId: string
  direction: 'right' | 'down'
  note?: Note
}

export interface PendingNoteSummary {
  title: string
  notebookId: string
  contentFormat?: Note['contentFormat']
}

export interface NoteLoadingState {
  /** 0 while idle. */
  requestId: number
  pendingNoteId: string | null
  pendingSummary: PendingNoteSummary | null
  /** Milliseconds since the epoch. */
  startedAt: number | null
  visible: boolean
  slow: boolean
  error: string | Error | null
}

export type SharedNotebook = Notebook & { canCreate: boolean }

export interface AppState {
  /** Notebooks of the current workspace, including temporary ones. */
  notebooks: Notebook[]
  /** Notebooks shared by other users. Never part of `notebooks`. */
  sharedNotebooks: readonly SharedNotebook[]
  notes: NoteListItem[]
  activeNote: Note | null
  tags: Tag[]
  selectedNotebookId: string | null
  /** null unless exactly one tag is selected. */
  selectedTagId: string | null
  selectedTagIds: string[]
  viewMode: ViewMode
  searchQuery: string
  sidebarCollapsed: boolean
  sidebarWidth: number
  noteListWidth: number
  noteListCollapsed: boolean
  editorFullscreen: boolean
  isLoading: boolean
  noteLoading: boolean
  noteLoadingState: NoteLoadingState
  syncStatus: SyncStatus
  /** ISO 8601 */
  lastSyncedAt: string | null
  mobileView: 'list' | 'editor'
  mobileSidebarOpen: boolean
  /** Increasing it reloads the note list. */
  notesRefreshToken: number
  openNoteTabs: NoteTab[]
  editorSplit: EditorSplitState | null
}

export const SIDEBAR_MIN_WIDTH = 200
export const SIDEBAR_MAX_WIDTH = 480
export const SIDEBAR_DEFAULT_WIDTH = 260
export const NOTE_LIST_MIN_WIDTH = 220
export const NOTE_LIST_MAX_WIDTH = 500
export const NOTE_LIST_DEFAULT_WIDTH = 300
const sidebarWidthKey = 'sorna-sidebar-width'
const noteListWidthKey = 'sorna-notelist-width'
/**
 * Of the list views, `search` is absent here, and so are all pages.
 */
export const viewsWithEditor: readonly ViewMode[] = ['all', 'notebook', 'favorites', 'tag', 'trash']

export function createInitialNoteLoadingState(): NoteLoadingState {
  return {
    requestId: 0,
    pendingNoteId: null,
    pendingSummary: null,
    startedAt: null,
    visible: false,
    slow: false,
    error: null,
  }
}

/**
 * Reads localStorage at each call, so a store created later starts with the layout that an earlier
 * one saved.
 */
export function createInitialAppState(): AppState {
  return {
    notebooks: [],
    sharedNotebooks: [],
    notes: [],
    activeNote: null,
    tags: [],
    selectedNotebookId: null,
    selectedTagId: null,
    selectedTagIds: [],
    viewMode: 'all',
    searchQuery: '',
    sidebarCollapsed: false,
    sidebarWidth: readWidth(sidebarWidthKey, SIDEBAR_MIN_WIDTH, SIDEBAR_MAX_WIDTH, SIDEBAR_DEFAULT_WIDTH),
    noteListWidth: readWidth(noteListWidthKey, NOTE_LIST_MIN_WIDTH, NOTE_LIST_MAX_WIDTH, NOTE_LIST_DEFAULT_WIDTH),
    noteListCollapsed: readLocalStorage(noteListCollapsedKey) === '1',
    editorFullscreen: false,
    isLoading: false,
    noteLoading: false,
    noteLoadingState: createInitialNoteLoadingState(),
    syncStatus: 'idle',
    lastSyncedAt: null,
    mobileView: 'list',
    mobileSidebarOpen: false,
    notesRefreshToken: 0,
    openNoteTabs: [],
    editorSplit: null,
  }
}

/**
 * Expects the states before and after the same change. Comparing them keeps unrelated changes,
 * such as typing a search, from writing to localStorage.
 */
export function saveLayout(before: AppState, after: AppState): void {
  if (after.sidebarWidth !== before.sidebarWidth) writeLocalStorage(sidebarWidthKey, String(after.sidebarWidth))
  if (after.noteListWidth !== before.noteListWidth) writeLocalStorage(noteListWidthKey, String(after.noteListWidth))
  if (after.noteListCollapsed !== before.noteListCollapsed) {
    // createInitialAppState takes exactly '1' as folded and any other text as unfolded.
    writeLocalStorage(noteListCollapsedKey, after.noteListCollapsed ? '1' : '0')
    setWorkspaceLayout(after.noteListCollapsed ? 'standard' : 'three-column')
  }
}

/** Views that show only the note list on phones. */
export const isListOnlyViewMode = (viewMode: ViewMode) => ['favorites', 'trash', 'tag', 'search'].includes(viewMode)

/**
 * Uses `some` because `includes` on this tuple accepts page names only, not every ViewMode.
 */
export const isPageViewMode = (viewMode: ViewMode): viewMode is PageViewMode => pages.some((page) => page === viewMode)

/**
 * A stored width outside of the range is replaced by the fallback, not moved to the nearest limit:
 * '199' for the sidebar gives 260, not 200.
 */
function readWidth(key: string, min: number, max: number, fallback: number): number {
  // Without NaN, a null or empty entry would turn into the number 0 and pass in a range that
  // includes 0. NaN, also the result for text like 'wide', fails both comparisons below.
  const width = Number(readLocalStorage(key) || Number.NaN)
  return width >= min && width <= max ? width : fallback
}
