import { useEffect } from 'react'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { announce, on, type SornaEvents } from '@/lib/events'
import { listOpenNotebooks } from '@/notes/lockedNotebooks'
import { setWritingStart } from '@/notes/writingStart'
import { toast } from '@/shell/feedback'
import {
  detectShortcutPlatform,
  detectShortcutSurface,
  isShortcutAllowedHere,
  matchesShortcut,
} from '@/shell/shortcuts'
import { type AppActions, type AppState, type PendingNoteSummary, useAppActions, useAppSnapshot } from '@/shell/store'

/** The note loader, as far as it is needed here. */
type LoadNote = (options: {
  noteId: string
  summary: PendingNoteSummary
  request(): Promise<Note>
  onSuccess(note: Note): void
}) => Promise<unknown>

type OpenedFile = SornaEvents['sorna:open-file']

/** Creates notes on the "new-note" keys, and on what the desktop shell asks for: a new note, or one from a file. */
export function useNewNote(loadNote: LoadNote): void {
  const actions = useAppActions()
  const getState = useAppSnapshot()

  useEffect(() => {
    const platform = detectShortcutPlatform()
    const surface = detectShortcutSurface()
    const create = () => void createNote(getState(), actions, loadNote)
    const createByKey = (event: KeyboardEvent) => {
      if (!matchesShortcut('new-note', event, platform, surface)) return
      if (!isShortcutAllowedHere('new-note', event.target)) return
      event.preventDefault()
      if (!event.repeat) create()
    }
    window.addEventListener('keydown', createByKey)
    const stopNewNotes = on('sorna:new-note', create)
    const stopFiles = on('sorna:open-file', (file) => {
      if (file) void createNote(getState(), actions, loadNote, file)
    })
    return () => {
      window.removeEventListener('keydown', createByKey)
      stopNewNotes()
      stopFiles()
    }
  }, [actions, getState, loadNote])
}

async function createNote(state: AppState, actions: AppActions, loadNote: LoadNote, file?: OpenedFile): Promise<void> {
  const notebooks = listOpenNotebooks(state.notebooks)
  const notebookId = (notebooks.find(({ id }) => id === state.selectedNotebookId) ?? notebooks[0])?.id
  if (!notebookId) {
    toast.warning(t('common.needNotebookFirst'))
    return
  }
  try {
    const note = await api.createNote({
      notebookId,
      ...(file
        ? { title: titleOfFile(file.name), content: file.content, contentText: file.content, contentFormat: 'markdown' }
        : { title: t('common.untitledNote') }),
    })
    announce('sorna:before-note-switch')
    if (!file) setWritingStart(note.id, 'title')
    await loadNote({
      noteId: note.id,
      summary: { title: note.title, notebookId, contentFormat: note.contentFormat },
      request: async () => note,
      onSuccess(opened) {
        actions.setActiveNote(opened)
        actions.setSelectedNotebook(notebookId)
        actions.setViewMode('notebook')
        actions.setMobileView('editor')
      },
    })
    if (file) {
      actions.refreshNotes()
      toast.success(t('noteList.openFileSuccess', { name: file.name }))
    }
    void actions.refreshNotebooks()
  } catch (error) {
    console.error(file ? 'Open file failed:' : 'Quick create note failed:', error)
    const fallback = t(file ? 'noteList.openFileFailed' : 'noteList.createFailed')
    toast.error((error instanceof Error && error.message) || fallback)
  }
}

export function titleOfFile(name: string): string {
  return name.replace(/\.(md|markdown|txt)$/i, '') || name
}
