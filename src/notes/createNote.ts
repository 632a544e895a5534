/*
 * Creates a note through the API, adds it to the list and opens it with the note loader. The hook
 * only binds the store and the loader to `createNoteInNotebook`, which runs the steps in a fixed
 * order. The helpers below it build the request, fit the answer to the favorites view and reduce
 * it to a list row. If creating fails, the list and the open editor stay as they were.
 */
import { useMemo } from 'react'
import { api } from '@/api'
import type { Note, NoteListItem } from '@/api/records'
import type { NewNote } from '@/api/routes/notes'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { type AppActions, type AppState, useAppActions, useAppSnapshot } from '@/shell/store'
import { type NoteLoader, useNoteLoader } from './useNoteLoader'
import { setWritingStart } from './writingStart'

/** A rich-text note, or a Markdown one. */
export type NoteCreateKind = 'normal' | 'markdown'

export type CreateNoteInNotebook = (notebookId: string, kind?: NoteCreateKind) => Promise<void>

/** Makes a note, puts it into the list and opens it. Always the same function. */
export function useCreateNoteInNotebook(): CreateNoteInNotebook {
  const actions = useAppActions()
  const getState = useAppSnapshot()
  const loader = useNoteLoader()
  // The function keeps its identity as long as these three do, so it can be a dependency of
  // effects.
  return useMemo(
    () =>
      (notebookId, kind = 'normal') =>
        createNoteInNotebook({ actions, getState, loader }, notebookId, kind),
    [actions, getState, loader],
  )
}

interface Context {
  actions: AppActions
  getState(): AppState
  loader: NoteLoader
}

export async function createNoteInNotebook(
  { actions, getState, loader }: Context,
  notebookId: string,
  kind: NoteCreateKind,
): Promise<void> {
  // Read before the first request: the view in which the user asked for the note decides, even if
  // they switch while waiting.
  const { viewMode, selectedNotebookId, notebooks } = getState()
  try {
    const created = await api.createNote(newNote(notebookId, kind))
    // A note without the flag would not belong in the list of favorites.
    const note = viewMode === 'favorites' ? await asFavorite(created) : created
    actions.addNoteToList(rowOf(note))
    // Comes after the request, so a failed creation doesn't disturb the open note, and before the
    // load, which replaces that note.
    announce('sorna:before-note-switch')
    actions.setMobileView('editor')
    // Must be set before loading, because `setActiveNote` may open the editor at once.
    setWritingStart(note.id, 'title')
    await loader.loadNote({
      noteId: note.id,
      summary: { title: note.title, notebookId, contentFormat: note.contentFormat },
      // The answer is already the complete note, so the loader needs no second request.
      request: async () => note,
      onSuccess: actions.setActiveNote,
    })
    void actions.refreshNotebooks()
    const notebook = notebooks.find(({ id }) => id === notebookId)
    // The message tells where the note went when no folder is selected. It is left out if the
    // folder wasn't in the store at the start.
    if (!selectedNotebookId && viewMode !== 'notebook' && notebook) {
      toast.info(t('noteList.noteCreatedInNotebook', { name: notebook.name }))
    }
  } catch (error) {
    console.error('创建笔记失败:', error)
    toast.error((error instanceof Error && error.message) || t('noteList.createFailed'))
  }
}

function newNote(notebookId: string, kind: NoteCreateKind): NewNote {
  if (kind === 'normal') return { notebookId, title: t('common.untitledNote') }
  const title = t('fixed.notes.newMarkdownTitle')
  // With the title "Plan", the content is the heading "# Plan" and a blank line, and the plain
  // text is "Plan".
  return { notebookId, title, contentFormat: 'markdown', content: `# ${title}\n\n`, contentText: title }
}

async function asFavorite(note: Note): Promise<Note> {
  if (note.isFavorite === 1) return note
  try {
    return await api.updateNote(note.id, { isFavorite: 1 })
  } catch {
    return note // it exists, which matters more
  }
}

/** The rest of the record is there in answers of the server, and missing while it can't be reached. */
export function rowOf({ content: _, ...note }: Note): NoteListItem {
  // The defaults follow the spread so that they win over missing values. `||` also turns `null`
  // into 0 and a version of 0 into 1. The content is dropped, so rows don't carry the full text.
  return {
    ...note,
    contentText: note.contentText || '',
    workspaceId: note.workspaceId ?? null,
    isPinned: note.isPinned || 0,
    isFavorite: note.isFavorite || 0,
    isLocked: note.isLocked || 0,
    isArchived: note.isArchived || 0,
    isTrashed: note.isTrashed || 0,
    version: note.version || 1,
    sortOrder: note.sortOrder || 0,
  }
}
