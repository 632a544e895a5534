import { useEffect, useState } from 'react'
import { on, type SornaEvents } from '@/lib/events'
import { lazyDialog } from '@/ui/lazyComponent'

const NoteShareDialog = lazyDialog(async () => (await import('./NoteShareDialog')).NoteShareDialog)

export function NoteShareHost() {
  const [shared, setShared] = useState<SornaEvents['sorna:share-note'] | null>(null)
  useEffect(() => on('sorna:share-note', (note) => note && setShared(note)), [])
  return shared && <NoteShareDialog key={shared.noteId} {...shared} onClose={() => setShared(null)} />
}
