import { useEffect, useState } from 'react'
import { on } from '@/lib/events'
import { useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import { lazyDialog } from '@/ui/lazyComponent'
import { openSession } from '../controller/state'
import type { NotePanelName } from '../openNotePanel'

const NoteSplitDialog = lazyDialog(async () => (await import('./NoteSplitDialog')).NoteSplitDialog)

/**
 * Renders the split dialog outside the pane. A split may shorten a note so much that its pane is remounted, and the
 * dialog with its undo button must stay open.
 */
export function HeadingSplitHost() {
  const noteId = useAppValue((state) => state.activeNote?.id)
  const getState = useAppSnapshot()
  const actions = useAppActions()
  const [openFor, setOpenFor] = useState<string | null>(null)
  const panel: NotePanelName = 'split'
  useEffect(() => on('sorna:open-note-panel', (request) => request?.panel === panel && setOpenFor(request.noteId)), [])
  useEffect(() => {
    if (openFor && openFor !== noteId) setOpenFor(null)
  }, [openFor, noteId])

  const { activeNote } = getState()
  if (!openFor || activeNote?.id !== openFor) return null
  return <NoteSplitDialog session={openSession(activeNote, { getState, actions })} onClose={() => setOpenFor(null)} />
}
