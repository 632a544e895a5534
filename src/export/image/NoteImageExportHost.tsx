/*
 * Shows the image export dialog whenever a request arrives as an event, one request at a time. A
 * newer request replaces the open one, whose requester is then answered with false.
 */
import { type ComponentType, useEffect, useRef, useState } from 'react'
import { on } from '@/lib/events'
import { lazyDialog } from '@/ui/lazyComponent'
import type { NoteImageExportDialogProps } from './NoteImageExportDialog'
import { type NoteImageExportRequest, settleNoteImageExportRequest } from './request'

let Dialog: ComponentType<NoteImageExportDialogProps> = lazyDialog(
  async () => (await import('./NoteImageExportDialog')).NoteImageExportDialog,
)

/** Provides the dialog, which is loaded together with the export code, so that it also opens offline. */
export function setImageExportDialog(component: ComponentType<NoteImageExportDialogProps>): void {
  Dialog = component
}

export function NoteImageExportHost() {
  const [request, setRequest] = useState<NoteImageExportRequest | null>(null)
  // A ref, since the listener is registered once and would see only the `request` of the first
  // render.
  const openRequestId = useRef<string>(null)
  useEffect(
    () =>
      on('sorna:note-image-export-request', (next) => {
        if (!next?.requestId || !next.note) return
        // Without this, the requester of the replaced dialog would wait forever.
        if (openRequestId.current) settleNoteImageExportRequest(openRequestId.current, false)
        openRequestId.current = next.requestId
        setRequest(next as NoteImageExportRequest)
      }),
    [],
  )

  const close = () => {
    openRequestId.current = null
    setRequest(null)
  }
  // The key remounts the dialog for each request, so no choices or results carry over.
  return request && <Dialog key={request.requestId} request={request} onClose={close} />
}
