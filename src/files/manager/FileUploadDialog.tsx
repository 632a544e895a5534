/*
 * Collects files from the picker or from drag and drop in a pending list and uploads them to the
 * chosen folder. The list, the folder choice and the folder form live in the dialog component and
 * start from the defaults when it opens, except for the form, which keeps its state. Uploads run
 * one by one, and a failed file doesn't stop the rest. If at least one file arrives, the parent is
 * told about the upload and then asked to close the dialog; if none does, the dialog stays open
 * with its list.
 */
import clsx from 'clsx'
import { File as FileIcon, FolderPlus, Upload, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { AttachmentFolder } from '@/api/routes/files'
import { getCurrentWorkspace, runInWorkspace } from '@/api/session'
import { messageOf } from '@/lib/errors'
import { isComposing } from '@/lib/isComposing'
import { pickFiles } from '@/platform/pickFile'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import { Select } from '@/ui/Select'
import { formatUploadSize } from '../formats'
import { useIncomingFiles } from './useIncomingFiles'
import '../texts'

interface PendingUpload {
  /**
   * Identifies the entry as the list key and for removal, because file names can repeat: the same
   * file picked twice gives two entries that can be removed separately.
   */
  id: number
  file: File
}

interface FileUploadDialogProps {
  open: boolean
  onClose(): void
  onUploaded(): void
  defaultFolderId?: string
}

/**
 * Shared by all instances and never reset, so an id isn't used twice, even after the dialog has
 * been closed and opened again.
 */
let lastId = 0

/** Uploads several files to a library folder, one after the other. */
export function FileUploadDialog({ open, onClose, onUploaded, defaultFolderId = '' }: FileUploadDialogProps) {
  const { t } = useTranslation()
  const [folders, setFolders] = useState<readonly AttachmentFolder[]>([])
  // An empty string stands for no folder, since the select needs a value for that option. `upload`
  // turns it into `undefined`.
  const [folderId, setFolderId] = useState(defaultFolderId)
  const [pending, setPending] = useState<readonly PendingUpload[]>([])
  const [isUploading, setUploading] = useState(false)
  const [isCreatingFolder, setCreatingFolder] = useState(false)
  const [folderName, setFolderName] = useState('')

  // Runs on opening, and also when the default folder changes while the dialog is open, which
  // empties the pending list too. A failed folder request is only logged, because files can still
  // be uploaded without a folder.
  useEffect(() => {
    if (!open) return
    setFolderId(defaultFolderId)
    setPending([])
    api.attachmentFolders.list().then(
      (response) => setFolders(response.folders ?? []),
      (error) => console.warn('[FileUploadDialog] folders failed:', error),
    )
  }, [open, defaultFolderId])

  // The picker is awaited before this is called, so the list may have changed since the render
  // that created the function. The updater form appends to the current list instead of an old
  // copy.
  const addFiles = (files: readonly File[]) =>
    setPending((before) => [...before, ...files.map((file) => ({ id: ++lastId, file }))])
  const { isOver, handlers } = useIncomingFiles(addFiles, !open || isUploading)

  /** Creates a folder. If that fails, the entered name is kept. */
  const createFolder = async () => {
    try {
      const folder = await api.attachmentFolders.create(folderName.trim())
      // Added locally, so the select has an option for the id chosen next without loading the
      // folders again.
      setFolders((before) => [...before, { ...folder, parentId: null }])
      setFolderId(folder.id)
      setFolderName('')
      toast.success(t('fileManager.folderCreated'))
    } catch (error) {
      toast.error(messageOf(error, t('files.createFailed')))
    }
    // Runs after success and failure alike. After a failure the form closes as well, but opening
    // it again shows the name that was kept.
    setCreatingFolder(false)
  }

  const upload = async () => {
    setUploading(true)
    let reason = ''
    // Read once before the loop, so that all files go to the workspace in which the upload began,
    // even if the user switches to another one meanwhile.
    const workspaceId = getCurrentWorkspace()
    const failed: PendingUpload[] = []
    for (const one of pending) {
      try {
        await runInWorkspace(workspaceId, () => api.files.upload(one.file, { folderId: folderId || undefined }))
      } catch (error) {
        console.warn('[FileUploadDialog] upload failed:', one.file.name, error)
        failed.push(one)
        // Keeps the first message that isn't empty; later failures don't replace it.
        reason ||= messageOf(error, t('files.uploadFailed'))
      }
    }
    setUploading(false)
    // With three pending files of which one fails, `n` is 2 and the message reports 2 uploaded and
    // 1 failed. With three failures `n` is 0, and the first reason is shown as an error.
    const n = pending.length - failed.length
    if (n === 0) {
      toast.error(reason || t('files.uploadFailed'))
      return
    }
    const key = failed.length > 0 ? 'files.dialogUploadedSome' : 'files.dialogUploaded'
    toast.success(t(key, { n, failed: failed.length }))
    onUploaded()
    onClose()
  }
  return (
    // Also gets the events of the dialog, which is elsewhere in the document.
    <div {...handlers} className="contents">
      <Dialog
        open={open}
        onOpenChange={onClose}
        title={t('fileManager.uploadFiles')}
        icon={<Upload />}
        footer={
          <>
            <Button variant="ghost" onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button busy={isUploading} disabled={pending.length === 0} onClick={upload}>
              {t(isUploading ? 'fileManager.uploading' : 'fileManager.upload')}
              {!isUploading && pending.length > 0 && ` (${pending.length})`}
            </Button>
          </>
        }
      >
        <span className="mb-1.5 block font-medium text-secondary text-sm">{t('fileManager.targetFolder')}</span>
        <div className="flex items-center gap-2">
          <Select
            aria-label={t('fileManager.targetFolder')}
            value={folderId}
            options={[
              { value: '', label: t('fileManager.unarchived') },
              ...folders.map(({ id, name, fileCount }) => ({ value: id, label: `${name} (${fileCount ?? 0})` })),
            ]}
            onValueChange={setFolderId}
            className="min-w-0 flex-1"
          />
          <IconButton
            label={t('fileManager.newFolder')}
            size="md"
            pressed={isCreatingFolder}
            onClick={() => setCreatingFolder(!isCreatingFolder)}
          >
            <FolderPlus />
          </IconButton>
        </div>
        {isCreatingFolder && (
          <NewFolder
            name={folderName}
            onChange={setFolderName}
            onCreate={createFolder}
            onCancel={() => {
              // Cancelling discards the name, whereas the folder button above only hides the form
              // and keeps it.
              setCreatingFolder(false)
              setFolderName('')
            }}
          />
        )}
        <button
          type="button"
          aria-label={t('fileManager.selectFiles')}
          disabled={isUploading}
          onClick={async () => addFiles(await pickFiles())}
          className={clsx(
            'mt-4 flex w-full flex-col items-center gap-1 rounded-card border border-line-strong border-dashed px-4 py-7 text-tertiary hover:border-accent hover:bg-hover',
            isOver && 'border-accent bg-hover',
          )}
        >
          <Upload className="mb-1 size-5 text-faint" />
          <span className="font-medium text-secondary">{t('fileManager.dragOrClick')}</span>
          <span className="text-sm">{t('fileManager.supportMultiFiles')}</span>
        </button>
        {pending.length > 0 && (
          <ul className="mt-3">
            {pending.map(({ id, file }) => (
              <li key={id} className="group flex h-9 items-center gap-2.5 border-line border-b text-sm last:border-0">
                <FileIcon className="size-4 text-faint" />
                <span className="min-w-0 flex-1 truncate">{file.name}</span>
                <span className="text-tertiary tabular-nums">{formatUploadSize(file.size)}</span>
                <IconButton
                  label={t('files.removePending')}
                  disabled={isUploading}
                  onClick={() => setPending((before) => before.filter((one) => one.id !== id))}
                >
                  <X />
                </IconButton>
              </li>
            ))}
          </ul>
        )}
      </Dialog>
    </div>
  )
}

interface NewFolderProps {
  name: string
  onChange(name: string): void
  onCreate(): Promise<void>
  onCancel(): void
}

function NewFolder({ name, onChange, onCreate, onCancel }: NewFolderProps) {
  const { t } = useTranslation()
  const layer = useFieldLayer(true, onCancel)
  const field = useRef<HTMLInputElement>(null)
  // The form is mounted anew each time it is shown, so focusing once on mount is enough.
  useEffect(() => field.current?.focus(), [])
  // Enter gets here without passing the button and its disabled state, so blank names have to be
  // rejected here too.
  const create = () => name.trim() && void onCreate()
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing text, Enter confirms the suggestion and must not create
    // the folder.
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    event.preventDefault()
    create()
  }
  return (
    <div className="mt-2 flex gap-2">
      <Input
        {...layer}
        ref={field}
        value={name}
        placeholder={t('fileManager.folderName')}
        aria-label={t('fileManager.folderName')}
        maxLength={100}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <Button variant="outline" disabled={!name.trim()} onClick={create}>
        {t('common.confirm')}
      </Button>
      <Button variant="ghost" onClick={onCancel}>
        {t('common.cancel')}
      </Button>
    </div>
  )
}
