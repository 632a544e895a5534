/*
 * Waits for the `sorna:share-note` event and shows the dialog, loaded on demand, for its note; the
 * key by `noteId` gives another note a fresh dialog.
 */
import { useEffect, useState } from 'react'
import { on, type SornaEvents } from '@/lib/events'
import { lazyDialog } from '@/ui/lazyComponent'

const NoteShareDialog = lazyDialog(async () => (await import('./NoteShareDialog')).NoteShareDialog)

export function NoteShareHost() {
  const [sharedNote, setSharedNote] = useState<SornaEvents['sorna:share-note'] | null>(null)
  useEffect(() => on('sorna:share-note', (note) => note && setSharedNote(note)), [])
  return sharedNote && <NoteShareDialog key={sharedNote.noteId} {...sharedNote} onClose={() => setSharedNote(null)} />
}
