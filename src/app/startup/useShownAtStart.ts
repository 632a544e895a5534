import { useEffect, useRef, useState } from 'react'
import { useNoteContext } from '@/notes/commands'
import { openNote } from '@/notes/commands/openNote'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { isOutOfReach } from '@/offline'
import { keepShownAtStart, readShownAtStart } from '@/shell/shownAtStart'
import { useAppValue } from '@/shell/store'

/** A reloaded page shows the note that was open in this window, and whoever has joined a folder finds it open. */
export function useShownAtStart(): void {
  const context = useNoteContext()
  const [wanted] = useState(readShownAtStart)
  const isSettled = useRef(!wanted.note)
  const locked = useLockedNotebookIds()
  // Only they tell whether a password hides the note.
  const areNotebooksKnown = useAppValue((state) => state.notebooks.length + state.sharedNotebooks.length > 0)
  const open = useAppValue(({ activeNote, mobileView }) => ({
    id: activeNote?.id,
    title: activeNote?.title,
    notebookId: activeNote?.notebookId,
    isInFront: mobileView === 'editor',
  }))

  useEffect(() => {
    const { id, title = '', notebookId = '', isInFront } = open
    if (id) isSettled.current = true
    if (isSettled.current) keepShownAtStart(id ? { note: { id, title, notebookId, isInFront } } : {})
  }, [open])

  useEffect(() => {
    const { notebook } = wanted
    if (!notebook) return
    const { app } = context
    app.setSharedNotebooks([{ ...notebook, parentId: null, sortOrder: 0, workspaceId: null, noteCount: 0 }])
    app.setSelectedNotebook(notebook.id)
    app.setViewMode('notebook')
  }, [wanted, context])

  useEffect(() => {
    const { note } = wanted
    if (!note || isSettled.current || !areNotebooksKnown) return
    isSettled.current = true
    const { app, getState, loader } = context
    const isElsewhere = getState().noteLoadingState.pendingNoteId !== null
    if (isElsewhere || locked.has(note.notebookId)) return
    openNote(context, note.id, {
      summary: note,
      onError(error) {
        if (!isOutOfReach(error)) return
        loader.cancelNoteLoad()
        app.setMobileView('list')
      },
    })
    if (!note.isInFront) app.setMobileView('list')
  }, [wanted, context, locked, areNotebooksKnown])
}
