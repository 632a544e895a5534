/*
 * Renders the app's file dialogs on request. Other code hands a request to the registered host,
 * which keeps it in state and shows the attachment picker or the detail drawer for it. Word import
 * has a flag of its own, so it can stay open beside either. The dialogs arrive by dynamic import,
 * and a sync that reports an offline workspace also loads the file viewers in advance.
 */
import { useEffect, useState } from 'react'
import { resolveAttachmentUrl } from '@/api'
import { type FileRequest, registerFileDialogHost } from '@/files/fileDialogs'
import { isDocxName } from '@/files/word/docxFile'
import { on } from '@/lib/events'
import { useOpenNote } from '@/notes/commands/openNote'
import { SYNC_SNAPSHOT_APPLIED_EVENT } from '@/offline'
import { lazyComponent, lazyDialog } from '@/ui/lazyComponent'

const showNothingWhileLoading = { Waiting: () => null }
const AttachmentLibraryPicker = lazyDialog(
  async () => (await import('@/files/AttachmentLibraryPicker')).AttachmentLibraryPicker,
)

export const AttachmentDetailDrawer = lazyDialog(
  async () => (await import('@/files/AttachmentDetailDrawer')).AttachmentDetailDrawer,
)

const DocxAttachmentPreview = lazyComponent(
  async () => (await import('@/files/word/DocxAttachmentPreview')).DocxAttachmentPreview,
)

const WordImportProgressDialog = lazyComponent(
  async () => (await import('@/files/wordImport/WordImportProgressDialog')).WordImportProgressDialog,
  showNothingWhileLoading,
)

export function FileDialogHost() {
  const openNote = useOpenNote()
  const [request, setRequest] = useState<FileRequest | null>(null)
  const [isWordImportOpen, setWordImportOpen] = useState(false)
  // What the registration returns runs as the effect's cleanup on unmount.
  useEffect(
    () => registerFileDialogHost((next) => (next.kind === 'word-import' ? setWordImportOpen(true) : setRequest(next))),
    [],
  )
  useEffect(
    () =>
      on(SYNC_SNAPSHOT_APPLIED_EVENT, (detail) => {
        // `in` asks only whether the key is there, whatever its value.
        if (detail && 'offlineWorkspace' in detail) preloadFileViewers().catch(() => {}) // tried again after the next run
      }),
    [],
  )

  const close = () => {
    // Closing the picker without a choice still answers the caller, with null.
    if (request?.kind === 'choose') request.onChoose(null)
    setRequest(null)
  }
  return (
    <>
      {request?.kind === 'choose' && (
        <AttachmentLibraryPicker
          open
          onClose={close}
          onSelect={(file) => {
            // Doesn't go through `close`, which would report null after the file.
            request.onChoose(file)
            setRequest(null)
          }}
        />
      )}
      {request?.kind === 'details' && (
        <AttachmentDetailDrawer
          attachmentId={request.attachmentId}
          onClose={close}
          onJumpToNote={(id) => openNote(id)}
          renderPreview={({ url, filename }, isExpanded) =>
            request.replaceWordFile && isDocxName(filename) ? (
              <DocxAttachmentPreview
                url={resolveAttachmentUrl(url)}
                filename={filename}
                heightClass={isExpanded ? 'min-h-[80dvh]' : 'min-h-[600px]'}
                onReplace={async (file) => {
                  // If the replacement fails, the next line is not reached and the preview stays
                  // open.
                  await request.replaceWordFile?.(file)
                  setRequest(null)
                }}
              />
            ) : undefined
          }
        />
      )}
      {isWordImportOpen && <WordImportProgressDialog />}
    </>
  )
}

const preloadFileViewers = async () => (await import('@/files/preview/AttachmentPreview')).preloadOfflineViewers()
