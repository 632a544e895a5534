import { useEffect, useState } from 'react'
import { resolveAttachmentUrl } from '@/api'
import { answerFileRequests, type FileRequest } from '@/files/fileDialogs'
import { isDocxName } from '@/files/word/docxFile'
import { on } from '@/lib/events'
import { useOpenNote } from '@/notes/commands/openNote'
import { SYNC_SNAPSHOT_APPLIED_EVENT } from '@/offline'
import { lazyComponent, lazyDialog } from '@/ui/lazyComponent'

const nothing = { Waiting: () => null }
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
  nothing,
)

export function FileDialogHost() {
  const openNote = useOpenNote()
  const [request, setRequest] = useState<FileRequest | null>(null)
  const [hasImport, setImport] = useState(false)
  useEffect(() => answerFileRequests((next) => (next.kind === 'word-import' ? setImport(true) : setRequest(next))), [])
  useEffect(
    () =>
      on(SYNC_SNAPSHOT_APPLIED_EVENT, (news) => {
        if (news && 'offlineWorkspace' in news) loadViewersOfKeptFiles().catch(() => {}) // tried again after the next run
      }),
    [],
  )

  const close = () => {
    if (request?.kind === 'choose') request.answer(null)
    setRequest(null)
  }
  return (
    <>
      {request?.kind === 'choose' && (
        <AttachmentLibraryPicker
          open
          onClose={close}
          onSelect={(file) => {
            request.answer(file)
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
                  await request.replaceWordFile?.(file)
                  setRequest(null)
                }}
              />
            ) : undefined
          }
        />
      )}
      {hasImport && <WordImportProgressDialog />}
    </>
  )
}

const loadViewersOfKeptFiles = async () => (await import('@/files/preview/AttachmentPreview')).loadViewersOfKeptFiles()
