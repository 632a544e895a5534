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
  const [openId, setOpenId] = useState<string | null>(null)
  const panel: NotePanelName = 'split'
  useEffect(() => on('sorna:open-note-panel', (request) => request?.panel === panel && setOpenId(request.noteId)), [])
  useEffect(() => {
    if (openId && openId !== noteId) setOpenId(null)
  }, [openId, noteId])

  const { activeNote } = getState()
  if (!openId || activeNote?.id !== openId) return null
  return <NoteSplitDialog session={openSession(activeNote, { getState, actions })} onClose={() => setOpenId(null)} />
}
