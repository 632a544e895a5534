/*
 * Shows a dialog for content that other Android apps have shared, and stores it in a new note, an
 * existing note or the file library. `useShareQueue` supplies one payload at a time, and
 * `useShareTargets` the places it can go to. `run` starts the import, whose item callbacks fill
 * `uploads`, while progress events from the platform refine the percentages there. After an
 * attempt, successful or not, the queue is refreshed so that the dialog shows what is left.
 */
import clsx from 'clsx'
import { Check, CircleAlert, FileText, Image, Import } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { clamp } from '@/lib/clamp'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { formatBytes } from '@/lib/formatBytes'
import {
  cancelShareUpload,
  completeShareItems,
  discardSharePayload,
  isShareImportAvailable,
  onShareUploadProgress,
  type ShareImportItem,
  type ShareImportPayload,
} from '@/platform/shareImport'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { ChoiceCards } from '@/ui/ChoiceCards'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine, Field, WarningLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { ProgressBar } from '@/ui/ProgressBar'
import { SearchField } from '@/ui/SearchField'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import {
  deleteShareProgress,
  importShareIntoNote,
  listReadyItems,
  NothingImportedError,
  type OnItemProgress,
  type ShareTarget,
  saveSharedFiles,
} from './importShare'
import { cleanShareText, defaultShareTitle, hasShareText } from './shareText'
import { useShareQueue } from './useShareQueue'
import { type ShareTargets, useShareTargets } from './useShareTargets'
import '../texts'

/**
 * Limits the matches that `NoteChoice` renders. The selected note comes on top of them, so up to
 * 51 rows can appear.
 */
const maxTitles = 50

/**
 * Decides before `PendingShareDialog` mounts, so its queue hook runs only where share import is
 * available.
 */
export function AndroidShareImport() {
  return isShareImportAvailable() ? <PendingShareDialog /> : null
}

/**
 * The payload's id is the dialog's key, so the next share starts with a fresh title, search and
 * upload state. `count` includes the current share: with 3 in the queue, `others` is 2.
 */
function PendingShareDialog() {
  const { current, count, refresh, putOff } = useShareQueue()
  if (!current) return null
  return (
    <ShareDialog
      key={current.id}
      payload={current}
      others={count - 1}
      refresh={refresh}
      onPostpone={() => putOff(current.id)}
    />
  )
}

interface ShareDialogProps {
  payload: ShareImportPayload
  others: number
  /**
   * Called after imports and removals even if they failed, as some of the items may be done by
   * then.
   */
  refresh(): Promise<void>
  /**
   * Runs when the dialog is closed without a decision; the payload is neither imported nor
   * discarded by that.
   */
  onPostpone(): void
}

/**
 * State of one item's upload, kept in `uploads` under the item's id. An item without an entry
 * hasn't been started in this dialog.
 */
interface Upload {
  state: 'uploading' | 'success' | 'failed'
  /**
   * From 0 to 100.
   */
  percent: number
  error?: string
}

function ShareDialog({ payload, others, refresh, onPostpone }: ShareDialogProps) {
  const { t } = useTranslation()
  // Derived anew on each render, because a refresh may bring the same payload with fewer items
  // while the dialog and its state stay.
  const readyItems = listReadyItems(payload)
  // Holds the user's wish, whereas `kind` below is what the remaining items allow. A share without
  // ready files starts with the existing note.
  const [chosenKind, setChosenKind] = useState<ShareTarget['kind']>(readyItems.length > 0 ? 'new' : 'existing')
  // If only the text is left, it can't go to the file library.
  const kind = chosenKind === 'files' && readyItems.length === 0 ? 'new' : chosenKind
  // The initializer runs only when the dialog mounts, so a refresh doesn't overwrite a title that
  // the user has typed.
  const [title, setTitle] = useState(() => defaultShareTitle(payload))
  const [search, setSearch] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [uploads, setUploads] = useState<Readonly<Record<string, Upload>>>({})
  const targets = useShareTargets(payload.id, kind)
  const items = payload.items ?? []
  const hasText = hasShareText(payload)
  // The first item still uploading. The cancel button applies to it and is shown only while there
  // is one.
  const uploadingId = Object.keys(uploads).find((id) => uploads[id]?.state === 'uploading')

  // The effect hands the return value of `onShareUploadProgress` to React, which calls it as
  // cleanup on unmount. The empty dependency list suffices because the handler reads the state
  // only through `before`.
  useEffect(
    () =>
      onShareUploadProgress(({ itemId, percent = 0 }) =>
        setUploads((before) => {
          // Undefined for items that `onItemProgress` hasn't registered yet; their events are
          // ignored as well.
          const upload = before[itemId]
          // Progress events may arrive after the upload has ended.
          if (upload?.state !== 'uploading') return before
          return { ...before, [itemId]: { ...upload, percent: clamp(percent, 0, 100) } }
        }),
      ),
    [],
  )

  // Replaces the entry whole, so a repeated upload starts at 0 again and loses the error of the
  // earlier try.
  const onItemProgress: OnItemProgress = (id, state, error) =>
    setUploads((before) => ({ ...before, [id]: { state, percent: state === 'success' ? 100 : 0, error } }))

  // Empty without failures, so it can be appended to any success message.
  const describeFailures = (failed: number) => (failed === 0 ? '' : t('androidShare.failedOnes', { count: failed }))

  // Having saved nothing is reported here rather than thrown, so `run` goes on normally. With 3
  // files saved and 2 failed, a single success toast names the 3 and gets the text about the 2
  // appended.
  const saveFiles = async () => {
    const { saved, failed } = await saveSharedFiles(payload, targets, onItemProgress)
    if (saved === 0) {
      toast.error(t('androidShare.filesFailed'))
      return
    }
    const failureText = describeFailures(failed)
    toast.success(t('androidShare.filesSaved', { saved }) + failureText)
    // The text isn't part of what goes to the file library, so the user learns that it still
    // waits.
    if (hasText) toast.info(t('androidShare.textWaits'))
  }

  // The parameter hides the outer `kind` and leaves out 'files', which lets the compiler build a
  // valid target below.
  const importIntoNote = async (kind: 'existing' | 'new') => {
    const { workspaceId, notebookId, noteId } = targets
    // A new note needs a notebook and a title, an existing one just its id.
    const target = kind === 'new' ? { kind, workspaceId, notebookId, title } : { kind, workspaceId, noteId }
    const result = await importShareIntoNote(payload, target, onItemProgress)
    // The id comes from the result, since a new note has none before the import.
    announce('sorna:open-note', { noteId: result.noteId })
    announce('sorna:notes-changed', { noteId: result.noteId })
    // Inserting into an existing note adds no entry to the tree, so this is only announced for a
    // new one.
    if (kind === 'new') announce('sorna:knowledge-tree-changed', { reason: 'android-share-note-created' })
    toast.success(t(kind === 'new' ? 'androidShare.made' : 'androidShare.inserted') + describeFailures(result.failed))
  }

  // Errors of both ways end here as toasts, so the refresh follows after success and failure
  // alike.
  const run = async () => {
    setBusy(true)
    try {
      if (kind === 'files') await saveFiles()
      else await importIntoNote(kind)
    } catch (error) {
      // Thrown when there was nothing to import in the end; it gets a message for the chosen way
      // and isn't logged like other errors.
      if (error instanceof NothingImportedError) {
        toast.error(t(kind === 'new' ? 'androidShare.noEmptyNote' : 'androidShare.nothing'))
      } else {
        console.error('[AndroidShareImport] import failed', error)
        toast.error(messageOf(error, t('androidShare.failed')))
      }
    }
    // The dialog stays busy until the queue is up to date, or the user could import the same items
    // again from the old list.
    await refresh()
    setBusy(false)
  }

  const discard = async () => {
    const isConfirmed = await showConfirmDialog({
      title: t('androidShare.discardTitle'),
      description: t('androidShare.discardText'),
      confirmText: t('androidShare.discardNow'),
      danger: true,
    })
    if (!isConfirmed) return
    await deleteShareProgress(payload.id)
    // `showFailure` turns a rejection into a toast, so the refresh still follows and shows whether
    // the payload is gone.
    await showFailure(discardSharePayload(payload.id))
    await refresh()
  }

  const discardFailedItems = async () => {
    // `includes` compares by identity, so this relies on `listReadyItems` returning the payload's
    // own objects and not copies.
    const ids = items.filter((item) => !readyItems.includes(item)).map(({ id }) => id)
    // Reports the items that aren't ready as completed although nothing was imported from them;
    // the ready ones stay.
    await showFailure(completeShareItems(payload.id, ids))
    await refresh()
  }

  const hasContent = readyItems.length > 0 || hasText
  // Tells for each way whether it can start, then picks the entry for the current one. With only
  // text and a notebook chosen, 'files' is false and 'new' is true.
  const isReady = {
    files: readyItems.length > 0,
    existing: targets.noteId !== '' && hasContent,
    new: targets.notebookId !== '' && hasContent,
  }[kind]
  const action = payload.action ?? ''
  // Only the ending counts: `android.intent.action.SEND_MULTIPLE` gives 'several', and an absent
  // or unknown action gives 'outside'. The result completes a text key in the description, so a
  // new value needs its own text.
  const source = action.endsWith('SEND_MULTIPLE')
    ? 'several'
    : action.endsWith('SEND')
      ? 'share'
      : action.endsWith('VIEW')
        ? 'view'
        : 'outside'
  // During an import the dialog can't be dismissed and the share can't be discarded, yet the
  // cancel button stays usable, as it is meant for exactly that time.
  return (
    <Dialog
      open
      onOpenChange={onPostpone}
      dismissible={!isBusy}
      closeLabel={t('androidShare.later')}
      icon={<Import />}
      title={t('androidShare.title')}
      description={
        <>
          {`${payload.sourceLabel || t('androidShare.otherApp')} · ${t(`androidShare.${source}`)}`}
          {others > 0 && (
            <span className="ml-2 rounded-full bg-hover px-2 py-0.5 text-sm">
              {t('androidShare.moreWaiting', { others })}
            </span>
          )}
        </>
      }
      footer={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={() => void discard()} className="mr-auto">
            {t('androidShare.discard')}
          </Button>
          {uploadingId && (
            <Button variant="outline" onClick={() => void showFailure(cancelShareUpload(uploadingId))}>
              {t('androidShare.cancelUpload')}
            </Button>
          )}
          <Button busy={isBusy || targets.isLoading} disabled={!isReady} onClick={() => void run()}>
            {t(isBusy ? 'androidShare.busy' : kind === 'files' ? 'androidShare.saveFiles' : 'androidShare.import')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <ErrorLine text={payload.captureError} />
        {hasText && <TextPreview payload={payload} heading={t('androidShare.text')} />}
        {items.length > 0 && (
          <section>
            <header className="flex min-h-8 items-center justify-between gap-2">
              <h3 className="font-medium text-sm">{t('androidShare.fileCount', { length: items.length })}</h3>
              {readyItems.length < items.length && (
                <Button size="sm" variant="ghost" disabled={isBusy} onClick={() => void discardFailedItems()}>
                  {t('androidShare.leaveOut')}
                </Button>
              )}
            </header>
            <ul className="space-y-1.5">
              {items.map((item) => (
                <ItemRow key={item.id} item={item} upload={uploads[item.id]} />
              ))}
            </ul>
          </section>
        )}
        <TargetKindChoice value={kind} onChange={setChosenKind} hasFiles={readyItems.length > 0} />
        <Field label={t('androidShare.space')}>
          {(id) => (
            <Select
              id={id}
              value={targets.workspaceId}
              disabled={isBusy || targets.isLoading}
              options={[
                { value: 'personal', label: t('androidShare.personal') },
                ...targets.workspaces.map(({ id, icon, name }) => ({ value: id, label: `${icon || '🏢'} ${name}` })),
              ]}
              onValueChange={targets.setWorkspaceId}
            />
          )}
        </Field>
        {kind === 'files' ? (
          <Field label={t('androidShare.folder')}>
            {(id) => (
              <Select
                id={id}
                value={targets.folderId}
                disabled={isBusy || targets.isLoading}
                options={[
                  { value: '', label: t('androidShare.unfiled') },
                  ...targets.folders.map(({ id, name, fileCount = 0 }) => ({
                    value: id,
                    label: t('androidShare.folderWithFiles', { name, fileCount }),
                  })),
                ]}
                onValueChange={targets.setFolderId}
              />
            )}
          </Field>
        ) : (
          <Field label={t('androidShare.notebook')}>
            {(id) => (
              <Select
                id={id}
                value={targets.notebookId}
                disabled={isBusy || targets.isLoading}
                options={
                  targets.notebooks.length === 0
                    ? [{ value: '', label: t('androidShare.noNotebook') }]
                    : targets.notebooks.map(({ id, icon, name }) => ({ value: id, label: `${icon || '📓'} ${name}` }))
                }
                onValueChange={targets.setNotebookId}
              />
            )}
          </Field>
        )}
        {kind === 'existing' && (
          <Field label={t('androidShare.note')}>
            {(id) => (
              <>
                <SearchField
                  id={id}
                  label={t('androidShare.note')}
                  placeholder={t('androidShare.search')}
                  value={search}
                  onChange={setSearch}
                />
                <NoteChoice {...targets} search={search} disabled={isBusy} />
              </>
            )}
          </Field>
        )}
        {kind === 'new' && (
          <Field label={t('androidShare.newTitle')}>
            {(id) => (
              <Input
                id={id}
                value={title}
                maxLength={255}
                disabled={isBusy}
                onChange={(event) => setTitle(event.target.value)}
              />
            )}
          </Field>
        )}
        {kind === 'files' && hasText && <WarningLine>{t('androidShare.textStays')}</WarningLine>}
      </div>
    </Dialog>
  )
}

/**
 * Waits for the work and shows an error as a toast instead of rejecting. Callers can therefore
 * continue with their next step or drop the promise with `void`.
 */
async function showFailure(work: Promise<unknown>): Promise<void> {
  try {
    await work
  } catch (error) {
    toast.error(messageOf(error))
  }
}

/**
 * Shows the parts that have content after cleaning. If the shared text is nothing but the link,
 * `body` equals `address` and the link appears once.
 */
function TextPreview({ payload: { subject, text, url }, heading }: { payload: ShareImportPayload; heading: string }) {
  const [title, body, address] = [subject, text, url].map(cleanShareText)
  return (
    <section className="rounded-card bg-surface px-3 py-2">
      <h3 className="text-sm text-tertiary">{heading}</h3>
      {title && <p className="break-words font-medium">{title}</p>}
      {body && <p className="line-clamp-5 whitespace-pre-line break-words">{body}</p>}
      {address && address !== body && <p className="truncate text-accent-strong">{address}</p>}
    </section>
  )
}

/**
 * Two kinds of failure meet here: a `status` other than 'ready' concerns the item itself, a failed
 * `upload` only the last attempt. Both colour the border, but only the first replaces the file
 * icon.
 */
function ItemRow({ item, upload }: { item: ShareImportItem; upload: Upload | undefined }) {
  const { t } = useTranslation()
  const { name, mimeType, size, sourceSize, mimeMismatch, status } = item
  const isFailed = status !== 'ready'
  const Icon = isFailed ? CircleAlert : mimeType?.startsWith('image/') ? Image : FileText
  // The error of the latest upload takes precedence over the one that came with the item.
  const error = upload?.error || item.error
  // A missing type is shown as the general binary type, and a `size` that is missing or 0 gives
  // way to `sourceSize`.
  const details = [
    mimeType || 'application/octet-stream',
    formatBytes(size || sourceSize, { wholeFrom: 10, largestUnit: 'GB' }),
  ]
  if (mimeMismatch) details.push(t('androidShare.corrected'))
  return (
    <li className={clsx('rounded-card border px-3 py-2', (isFailed || upload?.state === 'failed') && 'border-danger')}>
      <div className="flex items-center gap-3">
        <Icon className={clsx('size-[18px] shrink-0', isFailed ? 'text-danger' : 'text-tertiary')} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{name}</span>
          <span className="block truncate text-sm text-tertiary">{details.join(' · ')}</span>
        </span>
        {upload?.state === 'success' && (
          <Check aria-label={t('androidShare.uploaded')} className="size-4 text-success" />
        )}
        {upload?.state === 'failed' && <CircleAlert className="size-4 text-danger" />}
        {upload?.state === 'uploading' && (
          <span className="flex items-center gap-1.5 text-sm tabular-nums">
            <Spinner className="size-3.5" />
            {`${Math.round(upload.percent)}%`}
          </span>
        )}
      </div>
      {error && <p className="pt-1 text-danger text-sm">{error}</p>}
      {upload?.state === 'uploading' && <ProgressBar label={name} value={upload.percent} className="mt-1.5" />}
    </li>
  )
}

interface TargetKindChoiceProps {
  value: ShareTarget['kind']
  onChange(kind: ShareTarget['kind']): void
  /**
   * Whether at least one file is ready; otherwise the card for the file library is disabled.
   */
  hasFiles: boolean
}

/**
 * Both texts of a card are found through its kind: 'files' leads to `androidShare.files` and
 * `androidShare.filesHint`. A further kind needs both.
 */
function TargetKindChoice({ value, onChange, hasFiles }: TargetKindChoiceProps) {
  const { t } = useTranslation()
  return (
    <ChoiceCards
      label={t('androidShare.way')}
      value={value}
      onChange={onChange}
      cards={(['files', 'existing', 'new'] as const).map((kind) => ({
        value: kind,
        label: t(`androidShare.${kind}`),
        hint: t(`androidShare.${kind}Hint`),
        disabled: kind === 'files' && !hasFiles,
      }))}
    />
  )
}

/**
 * The names match those in `ShareTargets`, so the dialog can spread `targets` into the component.
 */
interface NoteChoiceProps extends Pick<ShareTargets, 'notes' | 'noteId' | 'setNoteId'> {
  search: string
  disabled: boolean
}

/** The selected note stays in the list even if it doesn't match the search. */
function NoteChoice({ notes, noteId, setNoteId, search, disabled }: NoteChoiceProps): ReactNode {
  const { t } = useTranslation()
  // An empty search matches all notes, since any title includes ''.
  const query = search.trim().toLowerCase()
  const matches = notes.filter(({ title }) => title.toLowerCase().includes(query))
  const selected = notes.filter(({ id }) => id === noteId)
  // The selected note goes first and is removed from the matches, or it would appear twice under
  // the same key. With 80 matches besides it, 51 rows are listed.
  const listedNotes = [...selected, ...matches.filter(({ id }) => id !== noteId).slice(0, maxTitles)]
  // The line about missing matches depends on `matches` and not on the rows, so it can appear
  // below the selected note.
  return (
    <div className="mt-1 max-h-44 overflow-y-auto rounded-card border p-1">
      {listedNotes.map(({ id, title }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === noteId}
          disabled={disabled}
          onClick={() => setNoteId(id)}
          className="ui-menu-item aria-pressed:bg-active aria-pressed:font-medium"
        >
          <span className="min-w-0 flex-1 truncate">{title || t('androidShare.untitled')}</span>
          {id === noteId && <Check className="size-4" />}
        </button>
      ))}
      {matches.length === 0 && <p className="px-2 py-1.5 text-sm text-tertiary">{t('androidShare.noNote')}</p>}
    </div>
  )
}
