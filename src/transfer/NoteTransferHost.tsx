/*
 * Mounts the transfer dialog only while it is open, so its module loads on demand and each opening
 * starts with fresh state.
 */
import { useEffect, useState } from 'react'
import { on } from '@/lib/events'
import { lazyDialog } from '@/ui/lazyComponent'

const NoteTransferDialog = lazyDialog(async () => (await import('./NoteTransferDialog')).NoteTransferDialog)

export function NoteTransferHost() {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => on('sorna:open-note-transfer', () => setOpen(true)), [])
  return isOpen && <NoteTransferDialog onClose={() => setOpen(false)} />
}
