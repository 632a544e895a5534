/*
 * Restores the note and the shared notebook that were kept for the window, then keeps the current
 * ones whenever they change. The kept values are read once, on the first render; one effect
 * selects the notebook right away, another opens the note when notebooks are known. The ref
 * `isSettled` ties the effects together: until the wanted note was opened, skipped or overtaken by
 * another, nothing is kept, since that would overwrite it with an empty entry.
 */
import { useEffect, useRef, useState } from 'react'
import { useNoteContext } from '@/notes/commands'
import { openNote } from '@/notes/commands/openNote'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { useAreNotebooksLoaded } from '@/notes/useNoteRows'
import { isNoteInaccessible } from '@/offline'
import { keepShownAtStart, readShownAtStart } from '@/shell/shownAtStart'
import { useAppValue } from '@/shell/store'

/** After a reload, opens the window's last note. After joining a shared folder, selects it: "All notes" lacks it. */
export function useShownAtStart(): void {
  const context = useNoteContext()
  const [wanted] = useState(readShownAtStart)
  const isSettled = useRef(!wanted.note)
  // Held in state so that the array keeps its identity, which the test for `areSharedKnown`
  // compares.
  const [joined] = useState(() =>
    wanted.notebook ? [{ ...wanted.notebook, parentId: null, sortOrder: 0, workspaceId: null, noteCount: 0 }] : [],
  )
  const locked = useLockedNotebookIds()
  // Folders have to load first: the note may be in a locked one.
  const areOwnKnown = useAreNotebooksLoaded()
  const areSharedKnown = useAppValue(({ sharedNotebooks }) => sharedNotebooks.length > 0 && sharedNotebooks !== joined)
  const areNotebooksKnown = areOwnKnown || areSharedKnown
  const notebook = useAppValue(({ viewMode, selectedNotebookId, sharedNotebooks }) => {
    const shown = viewMode === 'notebook' && sharedNotebooks.find(({ id }) => id === selectedNotebookId)
    return shown ? { id: shown.id, name: shown.name, icon: shown.icon, canCreate: shown.canCreate } : undefined
  })
  const open = useAppValue(({ activeNote, mobileView }) => ({
    id: activeNote?.id,
    title: activeNote?.title,
    notebookId: activeNote?.notebookId,
    isInFront: mobileView === 'editor',
  }))

  useEffect(() => {
    const { id, title = '', notebookId = '', isInFront } = open
    // Another note opened meanwhile also settles this, so the wanted one won't replace it.
    if (id) isSettled.current = true
    if (!isSettled.current) return
    keepShownAtStart({ note: id ? { id, title, notebookId, isInFront } : undefined, notebook })
  }, [open, notebook])

  useEffect(() => {
    const [first] = joined
    if (!first) return
    const { app } = context
    app.setSharedNotebooks(joined)
    app.setSelectedNotebook(first.id)
    app.setViewMode('notebook')
  }, [joined, context])

  useEffect(() => {
    const { note } = wanted
    if (!note || isSettled.current || !areNotebooksKnown) return
    // Set before the checks below: a note that is skipped there isn't tried again when folders
    // change.
    isSettled.current = true
    const { app, getState, loader } = context
    const isElsewhere = getState().noteLoadingState.pendingNoteId !== null
    if (isElsewhere || locked.has(note.notebookId)) return
    openNote(context, note.id, {
      summary: note,
      onError: (error) => {
        if (!isNoteInaccessible(error)) return
        loader.cancelNoteLoad()
        app.setMobileView('list')
      },
    })
    // The list was in front when the note was kept, so it is shown again.
    if (!note.isInFront) app.setMobileView('list')
  }, [wanted, context, locked, areNotebooksKnown])
}
