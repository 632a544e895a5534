import { useEffect, useState } from 'react'
import { on } from '@/lib/events'
import { useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import { lazyDialog } from '@/ui/lazyComponent'
import { openSession } from '../controller/state'
import type { NotePanelName } from '../openNotePanel'

const NoteSplitDialog = lazyDialog(async () => (await import('./NoteSplitDialog')).NoteSplitDialog)

/**
 * Stands outside the pane: a long note may become short enough for another editor, and the way back must outlive the
 * one before.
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
