/*
 * Waits for the share event and opens the dialog for its notebook, whose code is imported on
 * demand. The notebook id is the key, so another notebook starts with fresh state.
 */
import { useEffect, useState } from 'react'
import { on, type SornaEvents } from '@/lib/events'
import { lazyDialog } from '@/ui/lazyComponent'

const NotebookShareDialog = lazyDialog(async () => (await import('./NotebookShareDialog')).NotebookShareDialog)

export function NotebookShareHost() {
  const [notebook, setNotebook] = useState<SornaEvents['sorna:share-notebook'] | null>(null)
  // An event without a notebook is ignored and leaves an open dialog as it is.
  useEffect(() => on('sorna:share-notebook', (shared) => shared && setNotebook(shared)), [])
  return notebook && <NotebookShareDialog key={notebook.id} notebook={notebook} onClose={() => setNotebook(null)} />
}
