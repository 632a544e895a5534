import type { Note, Notebook, NoteListItem, Tag } from '@/api/records'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { noteListCollapsedKey, setWorkspaceLayout } from '../workspaceLayout'
import type { NoteTab } from './noteTabs'

type ListViewMode = 'all' | 'notebook' | 'favorites' | 'tag' | 'trash' | 'search'
/** The views that fill the main area, where the others have list and editor. `src/app/layout/screens.tsx` draws them, `e2e/mainPages.ts` walks them. */
const pages = ['tasks', 'mindmaps', 'ai-chat', 'diary', 'files', 'shares'] as const
export type PageViewMode = (typeof pages)[number]
/** Which screen the layout shows. */
export type ViewMode = ListViewMode | PageViewMode

export type SyncStatus = 'idle' | 'saving' | 'saved' | 'queued' | 'error' | 'offline'

/** The note beside the open one. */
export interface EditorSplitState {
  noteId: string
  direction: 'right' | 'down'
  /** As it is on screen, once it has loaded. */
  note?: Note
}

export interface PendingNoteSummary {
  title: string
  notebookId: string
  contentFormat?: Note['contentFormat']
}

/** How far the note being opened has come. */
export interface NoteLoadingState {
  /** 0 when idle; loads are numbered from 1. */
  requestId: number
  pendingNoteId: string | null
  pendingSummary: PendingNoteSummary | null
  /** Milliseconds since the epoch. */
  startedAt: number | null
  visible: boolean
  slow: boolean
  error: string | Error | null
}

/** A folder of somebody else's. */
export type SharedNotebook = Notebook & { canCreate: boolean }

export interface AppState {
  /** Of the current space, with those not yet confirmed by the server. */
  notebooks: Notebook[]
  /** What others shared, as the content tree has it: beside the user's own, never among them. */
  sharedNotebooks: readonly SharedNotebook[]
  /** The rows of the current list view. */
  notes: NoteListItem[]
  activeNote: Note | null
  tags: Tag[]
  selectedNotebookId: string | null
  /** Set while exactly one tag is selected. */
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
  /** Each rise makes the note list load again. */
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
/** In these an open note is in sight. */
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

/** Keeps what the next start begins with. */
export function storeLayout(before: AppState, after: AppState): void {
  if (after.sidebarWidth !== before.sidebarWidth) writeLocalStorage(sidebarWidthKey, String(after.sidebarWidth))
  if (after.noteListWidth !== before.noteListWidth) writeLocalStorage(noteListWidthKey, String(after.noteListWidth))
  if (after.noteListCollapsed !== before.noteListCollapsed) {
    writeLocalStorage(noteListCollapsedKey, after.noteListCollapsed ? '1' : '0')
    setWorkspaceLayout(after.noteListCollapsed ? 'standard' : 'three-column')
  }
}

/** The views that are nothing but the note list on a phone. */
export const isListOnlyViewMode = (viewMode: ViewMode) => ['favorites', 'trash', 'tag', 'search'].includes(viewMode)

export const isPageViewMode = (viewMode: ViewMode): viewMode is PageViewMode => pages.some((page) => page === viewMode)

function readWidth(key: string, min: number, max: number, fallback: number): number {
  const width = Number(readLocalStorage(key) || Number.NaN)
  return width >= min && width <= max ? width : fallback
}
