/*
 * Lets the user choose media files, lists them and uploads them through the `insert` function of
 * the caller. Chosen or given files are classified into `items`; progress reports then find their
 * row by the `File` object and change its status. Counts, button labels and the finished state are
 * derived from `items` on each render. An upload doesn't depend on the sheet being open: if it was
 * closed meanwhile, failed files are offered for a retry in a separate dialog.
 */
import clsx from 'clsx'
import { Camera, Check, CircleAlert, Film, FolderOpen, Image, Images, RotateCw, X } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { t } from '@/i18n'
import { formatBytes } from '@/lib/formatBytes'
import { hideSoftKeyboard } from '@/platform/nativeApp'
import { pickFile, pickFiles } from '@/platform/pickFile'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { Spinner } from '@/ui/Spinner'
import { classifyMediaFiles, type MediaItem, type MediaKind, maxFilesAtOnce } from './mediaFiles'
import type { OnFileProgress } from './uploads'
import '../texts'

export interface MediaSheetRequest {
  kind: MediaKind
  /** Files that are chosen already; their upload starts at once. */
  files?: File[]
  /**
   * `onProgress` must be called with the same `File` objects that were passed in, since rows are
   * found by identity. A file counts as failed only if it is reported that way.
   */
  insert(files: readonly File[], onProgress: OnFileProgress): Promise<void>
}

/**
 * Milliseconds for which the finished list stays visible.
 */
const autoCloseDelay = 1400
/**
 * Translates the states reported by an upload into the statuses of the rows.
 */
const statuses = { waiting: 'ready', uploading: 'uploading', done: 'success', failed: 'error' } as const
const maxListedNames = 5

/** Sheet for adding images and videos on phones. If it is closed early, the uploads continue. */
export function MediaSheet({ kind, files: initialFiles, insert, onClose }: MediaSheetRequest & { onClose(): void }) {
  // Hides the imported `t`, which `askToRetry` uses because it runs outside of a component.
  const { t } = useTranslation()
  const [items, setItems] = useState<readonly MediaItem[]>([])
  const [isUploading, setUploading] = useState(false)
  // A ref, because a running upload must see the current value after its `await`, not the one from
  // the render that started it.
  const isMounted = useIsMounted()
  const closeTimer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const close = () => {
    onClose()
    void hideSoftKeyboard()
  }

  useEffect(() => {
    void hideSoftKeyboard()
    // Without this, the timer would call `onClose` again for a sheet that the user has closed
    // already.
    return () => clearTimeout(closeTimer.current)
  }, [])

  // During an upload, a tap outside doesn't close the sheet; Escape and the phone's "back" do.
  useLayer(isUploading, close)

  const showChosenFiles = (files: readonly File[]) => {
    // Without chosen files, the current list stays.
    if (files.length === 0) return
    if (files.length > maxFilesAtOnce) toast.info(t('mediaSheet.tooMany', { most: maxFilesAtOnce }))
    // Files chosen just after a finished upload must not vanish with the pending automatic close.
    // They replace the earlier list.
    clearTimeout(closeTimer.current)
    setItems(classifyMediaFiles(files))
  }

  const uploadFiles = async (files: readonly File[]): Promise<void> => {
    // Failures are collected apart from `items`, because the state can't be relied on once the
    // sheet is closed. The map belongs to one run, so a retry starts without old errors.
    const failures = new Map<File, string>()
    setUploading(true)
    await insert(files, (file, state, error = '') => {
      if (state === 'failed') failures.set(file, error)
      // Builds on the previous state, as several reports can arrive before the next render. A
      // report without an error clears the old message of the row.
      setItems((before) =>
        before.map((item) => (item.file === file ? { ...item, status: statuses[state], error } : item)),
      )
    })
    // An open sheet shows its errors in the rows and stays open if this run had any. A closed one
    // asks, then uploads just the failed files; this repeats until nothing fails or the user
    // declines.
    if (isMounted.current) {
      setUploading(false)
      if (failures.size === 0) closeTimer.current = setTimeout(close, autoCloseDelay)
    } else if (failures.size > 0 && (await askToRetry(failures))) await uploadFiles([...failures.keys()])
  }

  const uploadItems = (chosen: readonly MediaItem[]) => void uploadFiles(chosen.map(({ file }) => file))
  // biome-ignore lint/correctness/useExhaustiveDependencies: given files are uploaded only once
  useEffect(() => {
    // `chosen` is used directly, as `items` has its new value only in the next render. The rows
    // are set first so that progress reports find them.
    if (!initialFiles) return
    const chosen = classifyMediaFiles(initialFiles)
    setItems(chosen)
    uploadItems(chosen)
  }, [])

  // Refused files are listed but don't count towards the number, the size or the progress.
  const accepted = items.filter(({ isRefused }) => !isRefused)
  const count = (status: MediaItem['status']) => accepted.filter((item) => item.status === status).length
  // Includes failed files, so the same button serves for the first upload and for retrying.
  const notUploaded = accepted.filter(({ status }) => status !== 'success')
  const bytes = accepted.reduce((sum, { file }) => sum + file.size, 0)
  const size = formatBytes(bytes, { wholeFrom: 10, largestUnit: 'GB' })
  const [done, failed, running] = [count('success'), count('error'), count('uploading')]
  // `done > 0` is needed because `notUploaded` is also empty if every file was refused.
  const isDone = !isUploading && done > 0 && notUploaded.length === 0
  const hasStarted = isUploading || done + failed > 0
  // Without items the sheet offers the sources, otherwise the list. During an upload, closing is
  // labelled as continuing in the background, and neither choosing again nor retrying a single row
  // is possible. Choosing again is also left out if the files were given by the caller.
  return (
    <Dialog
      open
      onOpenChange={close}
      dismissible={!isUploading}
      closeLabel={t('common.close')}
      data-sorna-media-sheet="picker"
      icon={kind === 'video' ? <Film /> : <Image />}
      title={t('mediaSheet.title')}
      description={
        items.length === 0 ? t('mediaSheet.sources') : t('mediaSheet.count', { count: accepted.length, size })
      }
      headerEnd={
        isUploading && (
          <IconButton label={t('mediaSheet.goesOn')} size="md" onClick={close} className="-mt-1">
            <X />
          </IconButton>
        )
      }
      footer={
        items.length > 0 && (
          <>
            <p role="status" className="w-full text-sm text-tertiary tabular-nums empty:hidden">
              {hasStarted && t('mediaSheet.doneFailedUploading', { done, failed, running })}
            </p>
            {!isUploading && !initialFiles && (
              <Button
                variant="ghost"
                onClick={async () => showChosenFiles(await pickFiles('image/*,video/*'))}
                className="mr-auto"
              >
                {t('mediaSheet.again')}
              </Button>
            )}
            <Button variant="outline" onClick={close}>
              {t(isUploading ? 'mediaSheet.background' : isDone ? 'common.close' : 'common.cancel')}
            </Button>
            {!isDone && (
              <Button busy={isUploading} disabled={notUploaded.length === 0} onClick={() => uploadItems(notUploaded)}>
                {isUploading
                  ? t('mediaSheet.uploading')
                  : failed > 0
                    ? t('mediaSheet.retry')
                    : t('mediaSheet.insert', { length: accepted.length })}
              </Button>
            )}
          </>
        )
      }
    >
      {items.length === 0 ? (
        <div className="grid grid-cols-3 gap-2">
          <PickButton
            icon={<Images />}
            label={t('mediaSheet.gallery')}
            hint={t('mediaSheet.galleryHint')}
            onClick={async () => showChosenFiles(await pickFiles('image/*,video/*'))}
          />
          <PickButton
            icon={<Camera />}
            label={t(kind === 'video' ? 'mediaSheet.recording' : 'mediaSheet.photo')}
            hint={t('mediaSheet.cameraHint')}
            onClick={async () => {
              const file = await pickFile(kind === 'video' ? 'video/*' : 'image/*', 'environment')
              // Without a picture or recording, the choice of sources stays.
              if (file) showChosenFiles([file])
            }}
          />
          <PickButton
            icon={<FolderOpen />}
            label={t('mediaSheet.files')}
            hint={t('mediaSheet.filesHint')}
            onClick={async () => showChosenFiles(await pickFiles('image/*,video/*'))}
          />
        </div>
      ) : (
        <ul className="space-y-1.5">
          {items.map((item) => (
            <Row key={item.id} item={item} onRetry={isUploading ? undefined : () => uploadItems([item])} />
          ))}
        </ul>
      )}
    </Dialog>
  )
}

/** Offers to retry failed uploads after the sheet was closed, where the user wouldn't see the errors. */
function askToRetry(failures: ReadonlyMap<File, string>): Promise<boolean> {
  // The title counts all failures, but at most five names are listed: seven failed files give five
  // names and an ellipsis. Just the first file's reason is shown, even if the others differ.
  const { size } = failures
  const names = [...failures.keys()].slice(0, maxListedNames).map(({ name }) => name)
  const [reason = ''] = failures.values()
  return showConfirmDialog({
    title: t('mediaSheet.notInserted', { count: size }),
    description: `${names.join(', ')}${size > maxListedNames ? ' …' : ''}\n\n${reason}`,
    confirmText: t('mediaSheet.tryAgain'),
    cancelText: t('mediaSheet.leaveOut'),
  })
}

function useIsMounted() {
  const isMounted = useRef(true)
  useEffect(() => {
    // Set again here because React's strict mode runs the cleanup and then the effect once more on
    // the same ref, which would otherwise stay false.
    isMounted.current = true
    return () => {
      isMounted.current = false
    }
  }, [])

  return isMounted
}

function PickButton({ icon, label, hint, onClick }: { icon: ReactNode; label: string; hint: string; onClick(): void }) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="flex min-h-24 flex-col items-center justify-center gap-0.5 rounded-card border px-1 py-3 text-center hover:bg-hover active:bg-hover [&_svg]:mb-1.5 [&_svg]:size-5 [&_svg]:text-accent-strong"
    >
      {icon}
      <span className="font-medium">{label}</span>
      <span className="text-tertiary text-xs">{hint}</span>
    </button>
  )
}

/**
 * An error takes the place of a warning. A refused file shows its error without a retry button, as
 * trying again wouldn't change the refusal. A missing `onRetry` disables the button while an
 * upload runs.
 */
function Row({ item, onRetry }: { item: MediaItem; onRetry?(): void }) {
  const { t } = useTranslation()
  const { file, kind, status, error, warning, isRefused } = item
  return (
    <li
      className={clsx(
        'relative flex items-center gap-3 overflow-hidden rounded-card border p-1.5 pr-3',
        status === 'error' && 'border-danger',
      )}
    >
      <Thumbnail file={file} kind={kind} />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{file.name || t('mediaSheet.unnamed')}</span>
        <span className="block text-sm text-tertiary">
          {`${t(`mediaSheet.${kind ?? 'unsupported'}`)} · ${formatBytes(file.size, { wholeFrom: 10, largestUnit: 'GB' })}`}
        </span>
        {error ? (
          <span className="block text-danger text-sm">{error}</span>
        ) : (
          warning && <span className="block text-sm text-warning">{warning}</span>
        )}
      </span>
      {status === 'ready' && <span className="text-sm text-tertiary">{t('mediaSheet.waiting')}</span>}
      {status === 'uploading' && <Spinner label={t('mediaSheet.uploading')} className="size-4 text-accent-strong" />}
      {status === 'success' && <Check aria-label={t('mediaSheet.uploaded')} className="size-4 text-success" />}
      {status === 'error' && !isRefused && (
        <IconButton label={t('mediaSheet.retryOne')} size="md" disabled={!onRetry} onClick={onRetry} className="-mr-2">
          <RotateCw />
        </IconButton>
      )}
    </li>
  )
}

function Thumbnail({ file, kind }: Pick<MediaItem, 'file' | 'kind'>) {
  const [address, setAddress] = useState('')
  const [isUnreadable, setUnreadable] = useState(false)
  // The object URL keeps the file's data reachable until it is revoked, so each one is released
  // when the file changes or the row disappears.
  useEffect(() => {
    const objectUrl = URL.createObjectURL(file)
    setAddress(objectUrl)
    return () => URL.revokeObjectURL(objectUrl)
  }, [file])

  const frame = 'size-14 shrink-0 rounded-button bg-hover object-cover'
  // A file without a kind is neither image nor video, so no preview is tried.
  if (!kind) {
    return (
      <span className={clsx(frame, 'grid place-items-center text-danger')}>
        <CircleAlert className="size-5" />
      </span>
    )
  }
  if (isUnreadable) {
    // Many phones save photos in a format that their web view can't display.
    return (
      <span className={clsx(frame, 'grid place-items-center text-tertiary')}>
        {kind === 'image' ? <Image className="size-5" /> : <Film className="size-5" />}
      </span>
    )
  }
  // The effect runs after the first render, so there is no address yet. The empty frame has the
  // size of the preview, which keeps the row from jumping.
  if (!address) return <span className={frame} />
  const onError = () => setUnreadable(true)
  return kind === 'image' ? (
    <img src={address} alt="" loading="lazy" decoding="async" onError={onError} className={frame} />
  ) : (
    <video src={address} muted playsInline preload="metadata" onError={onError} className={frame} />
  )
}
