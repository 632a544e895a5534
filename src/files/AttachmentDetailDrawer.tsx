/*
 * Shows one stored file in a drawer: preview, public link formats, metadata, and the places that
 * use it. The drawer component owns the loaded file. An effect fetches it whenever the id changes,
 * and until it arrives the drawer shows a spinner instead of the details. Details reports a
 * finished rename back through a callback that replaces the shared file object, so the preview,
 * the name row and the footer actions all read the same copy. Deleting closes the drawer before
 * the caller is told, and a failed load also closes it.
 */
import { ArrowUpRight, Download, Globe, Maximize2, Minimize2, Trash2 } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api, resolveAttachmentUrl } from '@/api'
import { isDownloadAllowed } from '@/api/attachmentAccess'
import type { FileDetails } from '@/api/routes/files'
import { t as translate } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { isComposing } from '@/lib/isComposing'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Drawer } from '@/ui/Drawer'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import { Spinner } from '@/ui/Spinner'
import { confirmFileDeletion, copyDirectLink, saveFile, titleOfUse } from './fileActions'
import { formatFileSize, formatServerDateTime } from './formats'
import { directLinkOf, getImageLinkFormatLabel, imageLinkFormats } from './links'
import { AttachmentPreview } from './preview/AttachmentPreview'
import './texts'

/**
 * Props of the drawer. The parent controls visibility through the id alone, so it must clear the
 * id in its close handler or the drawer stays open.
 */
interface AttachmentDetailDrawerProps {
  /**
   * A non-empty id opens the drawer and starts the load; null or undefined keeps it closed.
   */
  attachmentId: string | null | undefined
  onClose(): void
  /** Opens a note that uses the file. Without this, the notes are listed without links. */
  onJumpToNote?(noteId: string): void
  /**
   * Called after onClose, and only when the server request to remove the file succeeded.
   */
  onAfterDelete?(attachmentId: string): void
  /**
   * Receives the filename returned by the rename request, which is not necessarily the text the
   * user typed.
   */
  onAfterRename?(attachmentId: string, filename: string): void
  /**
   * Necessary but not sufficient for the delete button: the loaded file must also have mayChange
   * set. Defaults to false.
   */
  canDelete?: boolean
  /** Highlights the buttons that copy the public link. */
  isImageHostMode?: boolean
  /**
   * Replaces the built-in preview. A null or undefined result falls back to AttachmentPreview, so
   * a caller can handle some files and leave the others to the default. The second argument lets
   * the preview follow the drawer's width.
   */
  renderPreview?(file: FileDetails, isExpanded: boolean): ReactNode
}

/**
 * Details is mounted only while a file is loaded. Since a new id first sets the file to null,
 * Details is remounted for the next file, which drops a rename left open on the previous one.
 */
export function AttachmentDetailDrawer(props: AttachmentDetailDrawerProps) {
  const { attachmentId, onClose, canDelete = false, onAfterDelete } = props
  const { t } = useTranslation()
  // Null both while closed and while loading. The footer and the details depend on it, so no
  // action can be started before the file is there.
  const [file, setFile] = useState<FileDetails | null>(null)
  // Changes the drawer's width here and the preview's height in Details. It is reset with each new
  // id, so every file opens at the normal size.
  const [isExpanded, setExpanded] = useState(false)
  const [isDownloading, setDownloading] = useState(false)
  // Passed as a lazy initializer: React calls it once on mount and keeps the function it returns.
  // The tracker therefore survives re-renders, and its stable identity doesn't restart the effect
  // below.
  const [beginRequest] = useState(trackLatestRequest)

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new id starts over, a new callback doesn't
  useEffect(() => {
    // Each call to beginRequest makes this request the current one. The callbacks below ask
    // isLatest before touching state, so a slow answer for an earlier id can't replace the file of
    // a later one.
    const isLatest = beginRequest()
    setExpanded(false)
    // Cleared before the id is checked, so closing also drops the old file. Without this, the
    // previous file and its delete button would stay on screen while the next one loads.
    setFile(null)
    if (!attachmentId) return
    api.files.get(attachmentId).then(
      (found) => isLatest() && setFile(found),
      (error) => {
        // A failure of an outdated request must stay silent, as it would otherwise close a drawer
        // that now shows another file.
        if (!isLatest()) return
        console.error('[AttachmentDetailDrawer] load failed:', error)
        toast.error(messageOf(error, translate('files.detailsFailed')))
        // The file is still null here, so staying open would leave the spinner running with
        // nothing to end it.
        onClose()
      },
    )
    // Starting a request that nobody uses invalidates the pending one, so its result is ignored
    // after an id change or after unmounting.
    return () => void beginRequest()
  }, [attachmentId, beginRequest])

  // Click handler of the download button, which is rendered only if isDownloadAllowed accepts the
  // file's url.
  const download = async () => {
    if (!file) return
    setDownloading(true)
    await saveFile(file)
    // Keeps the button busy for another 200 ms after saveFile settles, so that a very quick save
    // still gives visible feedback instead of a flicker.
    setTimeout(() => setDownloading(false), 200)
  }

  // Asks first, then deletes. A declined confirmation ends here without any change. If the request
  // fails, the drawer stays open with the file still loaded, so the user can try again.
  const remove = async () => {
    if (!file) return
    if (!(await confirmFileDeletion(file))) return
    try {
      await api.files.remove(file.id)
      toast.success(t('files.deleted'))
      onClose()
      // Uses the file captured when the handler was created, so the id is still right although
      // onClose may already have cleared attachmentId.
      onAfterDelete?.(file.id)
    } catch (error) {
      console.error('[AttachmentDetailDrawer] delete failed:', error)
      toast.error(messageOf(error, t('files.deleteFailed')))
    }
  }
  return (
    <Drawer
      open={!!attachmentId}
      onClose={onClose}
      title={t('files.details')}
      actions={
        <IconButton
          label={t(isExpanded ? 'files.restoreWidth' : 'files.enlarge')}
          size="md"
          onClick={() => setExpanded(!isExpanded)}
          className="max-md:hidden"
        >
          {isExpanded ? <Minimize2 /> : <Maximize2 />}
        </IconButton>
      }
      footer={
        file && (
          <>
            {isDownloadAllowed(file.url) && (
              <Button icon={<Download />} busy={isDownloading} onClick={download} className="flex-1">
                {t('files.downloadFile')}
              </Button>
            )}
            {canDelete && file.mayChange && (
              <Button variant="outline" icon={<Trash2 />} onClick={remove} className="text-danger">
                {t('files.deleteFile')}
              </Button>
            )}
          </>
        )
      }
      className={isExpanded ? 'md:w-[90vw]' : 'sm:w-[480px] md:w-[520px]'}
    >
      {file ? (
        <Details {...props} file={file} isExpanded={isExpanded} onChange={setFile} />
      ) : (
        <div className="grid h-40 place-items-center text-tertiary">
          <Spinner label={t('files.loading')} className="size-5" />
        </div>
      )}
    </Drawer>
  )
}

/**
 * The drawer's own props are passed through together with the loaded file, so that Details and
 * References can reach the callbacks.
 */
interface DetailsProps extends AttachmentDetailDrawerProps {
  file: FileDetails
  isExpanded: boolean
  /**
   * Replaces the whole file in the drawer's state, so callers must pass a complete object and not
   * just the changed fields.
   */
  onChange(file: FileDetails): void
}

/**
 * Takes out the props it uses itself and leaves the rest in props, which is later spread into
 * References to supply onJumpToNote and onClose.
 */
function Details({ file, isExpanded, onChange, ...props }: DetailsProps) {
  const { t } = useTranslation()
  const [isRenaming, setRenaming] = useState(false)
  const { filename, mimeType, size, createdAt, hash, url } = file
  // The section with the public link is rendered only if this yields a link.
  const link = directLinkOf(file)
  // Used wherever the address is actually opened, in the preview and in the download link's href.
  // The link's visible text remains the unresolved url.
  const resolvedUrl = resolveAttachmentUrl(url)

  // The success message depends on the result of the copy, so nothing is announced if the
  // clipboard helper reports a falsy result.
  const copyHash = async () => {
    if (await copyTextToClipboard(hash)) toast.success(t('files.hashCopied'))
  }
  return (
    <>
      {props.renderPreview?.(file, isExpanded) ?? (
        <AttachmentPreview
          url={resolvedUrl}
          filename={filename}
          mimeType={mimeType}
          size={size}
          heightClass={isExpanded ? 'min-h-[80dvh]' : 'min-h-50 md:min-h-[500px]'}
          imgMaxHeightClass={isExpanded ? 'max-h-[80dvh]' : 'max-h-60 md:max-h-[360px]'}
        />
      )}
      {link && (
        <section aria-label={t('files.external')} className="mt-4">
          <p className="flex items-center gap-2">
            <Globe className="size-[15px] text-tertiary" />
            <b className="flex-1 font-semibold">{t('files.external')}</b>
            <small className="text-quaternary text-xs">{t('files.externalHint')}</small>
          </p>
          <input
            readOnly
            value={link}
            aria-label={t('files.external')}
            onFocus={(event) => event.target.select()}
            className="my-[7px] h-[30px] w-full truncate rounded-input bg-hover px-2.5 font-mono text-secondary text-xs"
          />
          <div className="flex gap-1.5">
            {imageLinkFormats.map((format) => (
              <Button
                key={format}
                size="sm"
                variant={props.isImageHostMode ? 'default' : 'outline'}
                onClick={() => void copyDirectLink(file, format)}
                className="flex-1"
              >
                {t('files.copyFormat', { format: getImageLinkFormatLabel(format) })}
              </Button>
            ))}
          </div>
        </section>
      )}
      <dl className="my-3 grid grid-cols-[104px_1fr] border-line border-y py-2.5 leading-[26px] tabular-nums">
        <Row label={t('files.name')}>
          {isRenaming ? (
            <RenameField
              file={file}
              onCancel={() => setRenaming(false)}
              onRenamed={(name) => {
                // Leaving rename mode unmounts RenameField, which is why the field doesn't have to
                // end its own saving state after a success.
                setRenaming(false)
                // Updates the drawer's copy without loading the file again; the caller's own list
                // is informed separately by the next call.
                onChange({ ...file, filename: name })
                props.onAfterRename?.(file.id, name)
              }}
            />
          ) : (
            <>
              <b className="min-w-0 break-words font-medium leading-normal">{filename}</b>
              {file.mayChange && (
                <button
                  type="button"
                  onClick={() => setRenaming(true)}
                  className="shrink-0 text-accent-strong text-sm hover:underline"
                >
                  {t('common.rename')}
                </button>
              )}
            </>
          )}
        </Row>
        <Row label={t('files.type')}>
          <code className="truncate font-mono text-tertiary text-xs">{mimeType || '-'}</code>
        </Row>
        <Row label={t('files.size')}>{formatFileSize(size)}</Row>
        {createdAt && <Row label={t('files.uploadedAt')}>{formatServerDateTime(createdAt)}</Row>}
        {hash && (
          <Row label={t('files.hash')}>
            <button
              type="button"
              title={t('files.hashHint')}
              onClick={copyHash}
              className="min-w-0 truncate font-mono text-tertiary text-xs hover:text-primary"
            >
              {hash}
            </button>
          </Row>
        )}
        {isDownloadAllowed(url) && (
          <Row label={t('files.downloadLink')}>
            <a
              href={resolvedUrl}
              target="_blank"
              rel="noopener noreferrer"
              className="truncate text-accent-strong text-sm hover:underline"
            >
              {url}
            </a>
          </Row>
        )}
      </dl>
      {file.references && <References {...props} file={file} references={file.references} />}
    </>
  )
}

/**
 * Returns a fragment, because the dt and dd must be direct children of the two-column grid on the
 * dl. A wrapper element would take up one grid cell and break the alignment of labels and values.
 */
function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <>
      <dt className="text-sm text-tertiary leading-[26px]">{label}</dt>
      <dd className="flex min-w-0 items-center gap-2.5">{children}</dd>
    </>
  )
}

/**
 * Either callback is expected to remove the field: onCancel without a change, onRenamed with the
 * name the server returned.
 */
interface RenameFieldProps {
  file: FileDetails
  onCancel(): void
  onRenamed(filename: string): void
}

/**
 * Mounted only while renaming, so the draft starts from the current filename every time and a
 * cancelled draft is not kept.
 */
function RenameField({ file, onCancel, onRenamed }: RenameFieldProps) {
  const { t } = useTranslation()
  const [name, setName] = useState(file.filename)
  // Disables the input and the cancel button during the request, so the name can't change and the
  // edit can't be dropped while the answer is pending.
  const [isSaving, setSaving] = useState(false)
  const layer = useFieldLayer(true, onCancel)
  const field = useRef<HTMLInputElement>(null)
  // Runs once on mount, so the selection isn't reset while the user types.
  useEffect(() => {
    const { value = '' } = field.current ?? {}
    const dot = value.lastIndexOf('.')
    // Selects the name without its extension, so typing replaces only that part. For "report.pdf"
    // the dot is at 6 and characters 0 to 6 are selected. For ".env" the dot is at 0, and for
    // "README" it is -1; both select the whole text. With "a.tar.gz" only the last dot counts,
    // leaving "a.tar" selected.
    field.current?.setSelectionRange(0, dot > 0 ? dot : value.length)
  }, [])

  // Shared by the save button and the Enter key. It sends a request only for a non-empty name that
  // differs from the current one.
  const save = async () => {
    const next = name.trim()
    // The button is disabled for a blank name, but Enter gets here without it, so the check is
    // needed again.
    if (!next) {
      toast.error(t('files.nameMissing'))
      return
    }
    // An unchanged name is treated as a cancel, which saves a request and a misleading success
    // message.
    if (next === file.filename) {
      onCancel()
      return
    }
    setSaving(true)
    try {
      const { filename, unchanged } = await api.files.rename(file.id, next)
      // When the server reports no change, the message is skipped, but onRenamed still runs so
      // that the field closes.
      if (!unchanged) toast.success(t('files.renamed'))
      onRenamed(filename)
    } catch (error) {
      console.error('[AttachmentDetailDrawer] rename failed:', error)
      toast.error(messageOf(error, t('files.renameFailed')))
      // Only a failure has to unlock the field, which keeps the draft for another attempt. After a
      // success the field is unmounted.
      setSaving(false)
    }
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that confirms a candidate of an input method belongs to the composition and must
    // not save the half-entered name.
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    event.preventDefault()
    void save()
  }
  return (
    <span className="flex min-w-0 flex-1 flex-wrap gap-1.5 py-1">
      <Input
        {...layer}
        ref={field}
        autoFocus
        value={name}
        maxLength={255}
        disabled={isSaving}
        aria-label={t('files.name')}
        onChange={(event) => setName(event.target.value)}
        onKeyDown={onKeyDown}
        className="min-w-32 flex-1"
      />
      <Button size="sm" busy={isSaving} disabled={!name.trim()} onClick={save}>
        {t('common.save')}
      </Button>
      <Button size="sm" variant="ghost" disabled={isSaving} onClick={onCancel}>
        {t('common.cancel')}
      </Button>
    </span>
  )
}

/**
 * Makes references mandatory, because Details renders this component only when the file has them.
 * An empty array still counts as present.
 */
type ReferencesProps = Pick<DetailsProps, 'file' | 'onJumpToNote' | 'onClose'> &
  Required<Pick<FileDetails, 'references'>>

/**
 * Lists the notes first, then other uses, then a hint about hidden ones. With no notes but one
 * other use, the notes section is left out, as "no references" would mislead. With no notes, no
 * other uses and nothing hidden, it is shown with count 0 and the empty message.
 */
function References({ file, references, onJumpToNote, onClose }: ReferencesProps) {
  const { otherUses = [], hasHiddenUses } = file
  const { t } = useTranslation()
  return (
    <>
      {(references.length > 0 || (otherUses.length === 0 && !hasHiddenUses)) && (
        <section aria-label={t('files.references')}>
          <p className="ui-caption flex gap-1.5 py-1">
            {t('files.references')}
            <span className="font-normal">{t('files.referenceCount', { n: references.length })}</span>
          </p>
          {references.length === 0 && <p className="py-2 text-tertiary">{t('files.noReferences')}</p>}
          {references.map(({ id, title, isPrimary, isTrashed, notebookIcon, notebookName, updatedAt }) => (
            <button
              key={id}
              type="button"
              disabled={!onJumpToNote}
              onClick={() => {
                // Reached only with a handler, since the button is disabled without one. The jump
                // comes before closing, so the caller still has the drawer's state when it handles
                // the note id.
                onJumpToNote?.(id)
                onClose()
              }}
              className="-mx-2 flex min-h-10.5 w-[calc(100%+16px)] items-center gap-2.5 rounded-button px-2 py-1 text-left enabled:hover:bg-hover"
            >
              <span className="w-[18px] text-center">
                <IconText text={notebookIcon || '📄'} />
              </span>
              <span className="min-w-0 flex-1">
                <span className="flex items-center gap-1.5">
                  <b className="truncate font-medium">
                    <IconText text={title || t('files.untitled')} />
                  </b>
                  {isPrimary && <Badge>{t('files.primary')}</Badge>}
                  {!!isTrashed && <Badge>{t('files.trash')}</Badge>}
                </span>
                <small className="block truncate text-quaternary text-xs">
                  {notebookName || '-'} · {formatServerDateTime(updatedAt)}
                </small>
              </span>
              {onJumpToNote && <ArrowUpRight className="size-3.5 text-faint" />}
            </button>
          ))}
        </section>
      )}
      {otherUses.length > 0 && (
        <section aria-label={t('files.otherUses')}>
          <p className="ui-caption py-1">{t('files.otherUses')}</p>
          <ul>
            {otherUses.map((use) => (
              <li key={use.id} className="py-1">
                <b className="block truncate font-medium">{titleOfUse(use)}</b>
                <small className="block text-quaternary text-xs">
                  {t(`files.${use.kind}`)} · {formatServerDateTime(use.createdAt)}
                </small>
              </li>
            ))}
          </ul>
        </section>
      )}
      {hasHiddenUses && <p className="py-2 text-tertiary">{t('files.alsoHidden')}</p>}
    </>
  )
}
