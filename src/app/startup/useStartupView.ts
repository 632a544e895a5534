/*
 * Saves the open note and the selected shared notebook, and brings both back when the hook is next
 * mounted. `lastView` is a snapshot from the first render, so later saves don't affect what is
 * restored. The notebook is put into the store at once, while the note waits until the set of
 * locked folders can be relied on. `isNoteRestored` blocks saving during that wait.
 */
import { useEffect, useRef, useState } from 'react'
import { useNoteContext } from '@/notes/commands'
import { isCreatingNote } from '@/notes/commands/createNote'
import { openNote } from '@/notes/commands/openNote'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { useAreNotebooksLoaded } from '@/notes/useNoteRows'
import { isNoteInaccessible } from '@/offline'
import { readStartupView, saveStartupView } from '@/shell/startupView'
import { useAppValue } from '@/shell/store'

/** Saves the window's open note and selected shared notebook, and opens them again after a reload. */
export function useStartupView(): void {
  const context = useNoteContext()
  const [lastView] = useState(readStartupView)
  // True from the start if there is no note to bring back, so saving needn't wait.
  const isNoteRestored = useRef(!lastView.note)
  const [saved] = useState(() =>
    lastView.notebook ? [{ ...lastView.notebook, parentId: null, sortOrder: 0, workspaceId: null, noteCount: 0 }] : [],
  )
  const lockedIds = useLockedNotebookIds()
  // Folders have to load first: the note may be in a locked one.
  const areOwnLoaded = useAreNotebooksLoaded()
  // The one-entry list set below doesn't count as loaded. It is recognized by identity, so a
  // loaded list with equal content does count.
  const areSharedLoaded = useAppValue(({ sharedNotebooks }) => sharedNotebooks.length > 0 && sharedNotebooks !== saved)
  const areNotebooksLoaded = areOwnLoaded || areSharedLoaded
  const selected = useAppValue(({ viewMode, selectedNotebookId, sharedNotebooks }) => {
    const shown = viewMode === 'notebook' && sharedNotebooks.find(({ id }) => id === selectedNotebookId)
    return shown ? { id: shown.id, name: shown.name, icon: shown.icon, canCreate: shown.canCreate } : undefined
  })
  const openedNote = useAppValue(({ activeNote, mobileView }) => ({
    id: activeNote?.id,
    title: activeNote?.title,
    notebookId: activeNote?.notebookId,
    isInFront: mobileView === 'editor',
  }))

  useEffect(() => {
    const { id, title = '', notebookId = '', isInFront } = openedNote
    if (id) isNoteRestored.current = true
    if (!isNoteRestored.current) return
    // With no open note, `note` is saved as undefined, so a closed note doesn't return.
    saveStartupView({ note: id ? { id, title, notebookId, isInFront } : undefined, notebook: selected })
  }, [openedNote, selected])

  useEffect(() => {
    const [first] = saved
    if (!first) return
    const { app } = context
    app.setSharedNotebooks(saved)
    app.setSelectedNotebook(first.id)
    app.setViewMode('notebook')
  }, [saved, context])

  useEffect(() => {
    const { note } = lastView
    if (!note || isNoteRestored.current || !areNotebooksLoaded) return
    isNoteRestored.current = true
    const { app, getState, loader } = context
    // A note being loaded or created takes precedence over the saved one.
    const isOpeningOtherNote = getState().noteLoadingState.pendingNoteId !== null || isCreatingNote()
    if (isOpeningOtherNote || lockedIds.has(note.notebookId)) return
    openNote(context, note.id, {
      summary: note,
      onError: (error) => {
        // Other errors leave the view as it is; an inaccessible note ends the loading and leads
        // back to the list.
        if (!isNoteInaccessible(error)) return
        loader.cancelNoteLoad()
        app.setMobileView('list')
      },
    })
    if (!note.isInFront) app.setMobileView('list')
  }, [lastView, context, lockedIds, areNotebooksLoaded])
}
