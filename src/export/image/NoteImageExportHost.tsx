import { useEffect, useRef, useState } from 'react'
import { on } from '@/lib/events'
import { onFirstUse } from '@/ui/onFirstUse'
import type { NoteImageExportRequest } from './request'

const loadSettling = () => import('./request')
export const NoteImageExportDialog = onFirstUse(
  async () => (await import('./NoteImageExportDialog')).NoteImageExportDialog,
  { Waiting: () => null },
)

/** Where the dialog opens, whoever asks for pictures of a note. A newer request takes the place of an open one. */
export function NoteImageExportHost() {
  const [request, setRequest] = useState<NoteImageExportRequest | null>(null)
  const open = useRef<string>(undefined)
  useEffect(
    () =>
      on('sorna:note-image-export-request', (next) => {
        if (!next?.requestId || !next.note) return
        const before = open.current
        open.current = next.requestId
        if (before) void loadSettling().then(({ settleNoteImageExportRequest: settle }) => settle(before, false))
        setRequest(next as NoteImageExportRequest)
      }),
    [],
  )
  const close = () => {
    open.current = undefined
    setRequest(null)
  }
  return request && <NoteImageExportDialog key={request.requestId} request={request} onClose={close} />
}
