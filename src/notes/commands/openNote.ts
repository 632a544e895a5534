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
import { isOutsideFolders } from '../notebookPaths'
import { type NoteContext, useNoteContext } from './context'

interface OpenNoteOptions {
  /** What is known of it already: it shows while the note loads. */
  summary?: Partial<PendingNoteSummary>
  /** At hand already, so that nothing is fetched. */
  note?: Note
  /** The list goes to its folder, or to all notes when it lies in none. */
  showsFolder?: boolean
  /** The note before has handed over its text already. */
  hasLeft?: boolean
  onError?(error: unknown): void
}

/** The one way into a note, from wherever it is asked for. A note in a locked folder opens once its password is entered. */
export function openNote(context: NoteContext, noteId: string, options: OpenNoteOptions = {}): void {
  const { app, getState, loader, hasTabs } = context
  const { summary, note, showsFolder = false, hasLeft = false, onError } = options
  function show(opened: Note): void {
    if (showsFolder) {
      app.clearSelectedTags()
      showFolderOf(app, opened)
    }
    if (hasTabs()) app.openNoteTab(tabOfNote(opened))
  }

  const { activeNote, notes, noteLoadingState } = getState()
  app.setMobileView('editor')
  if (activeNote?.id === noteId) {
    // It is on the screen with whatever was typed into it, so nothing is loaded over it.
    if (noteLoadingState.pendingNoteId) loader.cancelNoteLoad()
    show(activeNote)
    return
  }
  if (!hasLeft) announce('sorna:before-note-switch')
  const beside = findShownNote(getState(), noteId)
  if (beside) {
    // The pane beside the editor has its last word.
    if (noteLoadingState.pendingNoteId) loader.cancelNoteLoad()
    app.setActiveNote(applyLargeRichTextPolicy(beside))
    show(beside)
    return
  }
  const known = note ?? notes.find(({ id }) => id === noteId)
  const contentFormat = summary?.contentFormat ?? known?.contentFormat
  void loader.loadNote({
    noteId,
    summary: {
      title: summary?.title || known?.title || t('common.untitledNote'),
      notebookId: summary?.notebookId ?? known?.notebookId ?? '',
      ...(contentFormat && { contentFormat }),
    },
    async request() {
      if (!note) return api.getNote(noteId)
      // Else its first words, typed while the server is away, would meet the note's own beginning as somebody else's text.
      rememberServerText(note)
      return note
    },
    async onSuccess(opened) {
      const { notebooks, sharedNotebooks } = getState()
      const { workspaceId } = opened
      const isElsewhere = (workspaceId ?? personalWorkspace) !== getCurrentWorkspace()
      // Links lead to other workspaces, too, whose folders the store doesn't hold.
      const others = isElsewhere ? await api.getNotebooks(workspaceId ?? personalWorkspace).catch(() => []) : []
      const folder = findLockedFolder([...notebooks, ...sharedNotebooks, ...others], opened.notebookId)
      if (!folder) {
        app.setActiveNote(opened)
        show(opened)
        return
      }
      if (!getState().activeNote) app.setMobileView('list')
      const onUnlocked = () => openNote(context, noteId, options)
      announce('sorna:unlock-folder', { id: folder.id, name: folder.name, onUnlocked })
    },
    ...(onError && { onError }),
  })
}

export function showFolderOf(app: NoteContext['app'], note: Parameters<typeof isOutsideFolders>[0]): void {
  const isOutside = isOutsideFolders(note)
  app.setSelectedNotebook(isOutside ? null : note.notebookId)
  app.setViewMode(isOutside ? 'all' : 'notebook')
}

/** Shows a note beside the open one; without one, in its place. */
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

/** The open note goes from the screen, after its editor has handed over what it holds. */
export function closeNote({ app, getState }: Pick<NoteContext, 'app' | 'getState'>): void {
  if (!getState().activeNote) return
  announce('sorna:before-note-switch')
  app.setActiveNote(null)
}

/** Always the same function. */
export function useOpenNote(): (noteId: string, options?: OpenNoteOptions) => void {
  const context = useNoteContext()
  return useCallback((noteId, options) => openNote(context, noteId, options), [context])
}

export function tabOfNote({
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
