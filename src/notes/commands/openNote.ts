import { useCallback } from 'react'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { rememberServerText } from '@/offline'
import {
  type EditorSplitState,
  findShownNote,
  type NoteTab,
  type PendingNoteSummary,
  viewsWithEditor,
} from '@/shell/store'
import { applyLargeRichTextPolicy } from '../largeNotePolicy'
import { findLockedFolder } from '../lockedNotebooks'
import { isOutsideFolders, spaceNotebookId } from '../notebookPaths'
import { type NoteContext, useNoteContext } from './context'

export interface OpenNoteOptions {
  /** Known fields, shown while the note loads. */
  summary?: Partial<PendingNoteSummary>
  /** The complete note, if it is already available. Nothing is loaded then. */
  note?: Note
  /** `note` was just created here: it opens immediately, and nothing replaces what the user types. */
  isNew?: boolean
  showsFolderInList?: boolean
  /** The previously open note has already saved its text. */
  isPreviousSaved?: boolean
  onError?(error: unknown): void
}

/** Opens a note. For a note in a locked folder, the user enters the folder password first. */
export function openNote(context: NoteContext, noteId: string, options: OpenNoteOptions = {}): void {
  const { app, getState, loader, hasTabs } = context
  const { summary, note, isNew = false, showsFolderInList = false, isPreviousSaved = false, onError } = options
  const openTab = (opened: Note) => hasTabs() && app.openNoteTab(toNoteTab(opened))

  const { activeNote, notes, noteLoadingState } = getState()
  // Not when the note arrives: by then, the user may be writing on another page.
  if (showsFolderInList) showFolderInList(app, note ?? { notebookId: summary?.notebookId || spaceNotebookId() })
  app.setMobileView('editor')
  if (activeNote?.id === noteId) {
    // The note is already open. Loading it again could replace what was typed.
    if (noteLoadingState.pendingNoteId) loader.cancelNoteLoad()
    openTab(activeNote)
    return
  }
  if (!isPreviousSaved) announce('sorna:before-note-switch')
  // The second pane has the latest text.
  const loadedNote = findShownNote(getState(), noteId) ?? (isNew ? note : undefined)
  if (loadedNote) {
    if (isNew) rememberServerText(loadedNote)
    if (noteLoadingState.pendingNoteId) loader.cancelNoteLoad()
    app.setActiveNote(applyLargeRichTextPolicy(loadedNote))
    openTab(loadedNote)
    return
  }
  const listedNote = note ?? notes.find(({ id }) => id === noteId)
  const contentFormat = summary?.contentFormat ?? listedNote?.contentFormat
  void loader.loadNote({
    noteId,
    summary: {
      title: summary?.title || listedNote?.title || t('common.untitledNote'),
      notebookId: summary?.notebookId ?? listedNote?.notebookId ?? '',
      ...(contentFormat && { contentFormat }),
    },
    async request() {
      if (!note) return api.getNote(noteId)
      // The merge base for text that is typed while the server is unreachable.
      rememberServerText(note)
      return note
    },
    async onSuccess(opened) {
      const { notebooks, sharedNotebooks } = getState()
      const { workspaceId } = opened
      const isInOtherWorkspace = (workspaceId ?? personalWorkspace) !== getCurrentWorkspace()
      // Links can lead to other workspaces, whose folders aren't in the store.
      const others = isInOtherWorkspace ? await api.getNotebooks(workspaceId ?? personalWorkspace).catch(() => []) : []
      const folder = findLockedFolder([...notebooks, ...sharedNotebooks, ...others], opened.notebookId)
      if (!folder) {
        app.setActiveNote(opened)
        openTab(opened)
        return
      }
      if (!getState().activeNote) app.setMobileView('list')
      const onUnlocked = () => openNote(context, noteId, options)
      announce('sorna:unlock-folder', { id: folder.id, name: folder.name, onUnlocked })
    },
    ...(onError && { onError }),
  })
}

export function showFolderInList(app: NoteContext['app'], note: Parameters<typeof isOutsideFolders>[0]): void {
  const isOutside = isOutsideFolders(note)
  app.clearSelectedTags()
  app.setSelectedNotebook(isOutside ? null : note.notebookId)
  app.setViewMode(isOutside ? 'all' : 'notebook')
}

/** Opens a note in the second pane, or in the main pane when no note is open. */
export function openBeside(
  context: NoteContext,
  noteId: string,
  direction: EditorSplitState['direction'],
  options?: OpenNoteOptions,
): void {
  const { app, getState } = context
  const { activeNote, viewMode } = getState()
  if (!activeNote) {
    openNote(context, noteId, options)
    return
  }
  if (!viewsWithEditor.includes(viewMode)) app.setViewMode('all')
  app.setMobileView('editor')
  app.splitEditor({ noteId, direction })
}

/** Closes the open note after its editor has saved its text. */
export function closeNote({ app, getState }: Pick<NoteContext, 'app' | 'getState'>): void {
  if (!getState().activeNote) return
  announce('sorna:before-note-switch')
  app.setActiveNote(null)
}

/** Returns the same function on every render. */
export function useOpenNote(): (noteId: string, options?: OpenNoteOptions) => void {
  const context = useNoteContext()
  return useCallback((noteId, options) => openNote(context, noteId, options), [context])
}

export function useLeaveAndOpenNote(): ReturnType<typeof useOpenNote> {
  const { app } = useNoteContext()
  const openNote = useOpenNote()
  return useCallback(
    (noteId, options) => {
      app.setViewMode('all')
      openNote(noteId, options)
    },
    [app, openNote],
  )
}

export function toNoteTab({
  id,
  title,
  notebookId,
  workspaceId,
  isLocked,
  isTrashed,
  updatedAt,
  contentFormat,
}: Note): NoteTab {
  return { id, title, notebookId, workspaceId, isLocked, isTrashed, updatedAt, contentFormat }
}
