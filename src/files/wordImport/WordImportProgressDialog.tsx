/*
 * Shows the progress, outcome and figures of a Word import. The job is held in a store outside
 * React: the outer component subscribes to it and renders nothing while there is no job. The
 * buttons call functions of that store, and its changes come back through the subscription. The
 * job's status picks the icon, title, bar colour and buttons, and decides whether the dialog can
 * be dismissed. A failed job can add its error and what it left behind, a successful one the kinds
 * of content that were omitted.
 */
import clsx from 'clsx'
import { CircleCheck, Info, RotateCcw, TriangleAlert } from 'lucide-react'
import { useEffect, useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'
import { formatNumber } from '@/lib/formatDate'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { WarningLine } from '@/ui/Field'
import { ProgressBar } from '@/ui/ProgressBar'
import { Spinner } from '@/ui/Spinner'
import { formatWordImportSize } from '../word/docxArchive'
import type { OmittedContentCounts } from './convertDocx'
import type { ImportLeftovers } from './importError'
import {
  cancelWordImportJob,
  closeWordImportJob,
  getWordImportJob,
  retryWordImportJob,
  subscribeWordImportJob,
  type WordImportJobState,
} from './wordImportJob'
import './texts'

/**
 * Looked up by job status, so a new status needs an entry here and in the class names of the
 * progress bar.
 */
const icons = {
  running: <Spinner />,
  error: <TriangleAlert className="text-warning" />,
  success: <CircleCheck className="text-success" />,
}

/** Opens when the import of a Word document starts, and can't be closed before it ends. */
export function WordImportProgressDialog() {
  // React compares snapshots by identity, so `getWordImportJob` must return the same object until
  // the job changes. A new object for each call would cause endless rendering.
  const job = useSyncExternalStore(subscribeWordImportJob, getWordImportJob)
  // The effect depends on this boolean instead of the job, so progress updates don't remove and
  // add the listener again.
  const isRunning = job?.status === 'running'

  // Closing the page now would leave an incomplete note.
  useEffect(() => {
    if (!isRunning) return
    // Makes the browser ask before it leaves the page. The user can still confirm and leave.
    const onBeforeUnload = (event: BeforeUnloadEvent) => event.preventDefault()
    window.addEventListener('beforeunload', onBeforeUnload)
    return () => window.removeEventListener('beforeunload', onBeforeUnload)
  }, [isRunning])
  return job && <JobDialog job={job} />
}

/**
 * `open` is fixed, since the dialog disappears once the parent gets no job from the store.
 */
function JobDialog({ job }: { job: WordImportJobState }) {
  const { t } = useTranslation()
  const { status, fileName, fileSize, stage, percent, message, error, leftovers, canRetry } = job
  return (
    <Dialog
      open
      dismissible={status !== 'running'}
      onOpenChange={closeWordImportJob}
      icon={icons[status]}
      title={t(`wordImport.title.${status}`)}
      description={
        <span title={fileName} className="block truncate">
          {fileName} · {formatWordImportSize(fileSize)}
        </span>
      }
      footer={<Buttons status={status} canRetry={canRetry} />}
    >
      <p className="flex justify-between text-secondary">
        {t(`wordImport.stages.${stage}`)}
        <span className="tabular-nums">{Math.round(percent)}%</span>
      </p>
      <ProgressBar
        label={t('wordImport.name')}
        value={percent}
        className={clsx('my-2', { running: '', error: 'text-warning', success: 'text-success' }[status])}
      />
      <p aria-live="polite" className="text-sm text-tertiary">
        {message}
      </p>
      {status === 'error' && error && (
        <WarningLine role="alert" className="mt-3">
          <p>{error}</p>
          {leftovers && <LeftoversList leftovers={leftovers} />}
        </WarningLine>
      )}
      {status === 'success' && <OmittedContentWarning counts={job.metrics.omittedContent} />}
      <WordImportStatistics job={job} />
      <p className="flex gap-2 text-sm text-tertiary">
        <Info className="mt-0.5 size-3.5 shrink-0" />
        {t('wordImport.hint')}
      </p>
    </Dialog>
  )
}

/**
 * After an error, the retry button stays visible but is disabled if the job can't be retried.
 */
function Buttons({ status, canRetry }: Pick<WordImportJobState, 'status' | 'canRetry'>) {
  const { t } = useTranslation()
  if (status === 'running') {
    return (
      <Button variant="outline" onClick={cancelWordImportJob}>
        {t('wordImport.cancel')}
      </Button>
    )
  }
  if (status === 'success') return <Button onClick={closeWordImportJob}>{t('wordImport.finish')}</Button>
  return (
    <>
      <Button variant="outline" onClick={closeWordImportJob}>
        {t('common.close')}
      </Button>
      <Button icon={<RotateCcw />} disabled={!canRetry} onClick={retryWordImportJob}>
        {t('wordImport.retry')}
      </Button>
    </>
  )
}

/** Lists what a failed import left on the server, so that the user can delete it. */
function LeftoversList({ leftovers: { note, title, attachmentIds } }: { leftovers: ImportLeftovers }) {
  // A `note` of 'gone' adds no line, 'trashed' has its own text, and other values share the
  // general one. The retry line doesn't depend on what is left, so the list can't be empty.
  const { t } = useTranslation()
  return (
    <ul className="mt-1.5 list-disc pl-4 text-secondary">
      {note !== 'gone' && (
        <li>{t(note === 'trashed' ? 'wordImport.remains.trashed' : 'wordImport.remains.note', { title })}</li>
      )}
      {attachmentIds.length > 0 && <li>{t('wordImport.remains.pictures', { count: attachmentIds.length })}</li>}
      <li>{t('wordImport.remains.retry')}</li>
    </ul>
  )
}

/**
 * Sets the order of the warnings. Each kind is a key of the counts and also the end of a text key,
 * so a new kind needs a translation too.
 */
const omittedContentKinds = [
  'charts',
  'diagrams',
  'comments',
  'readings',
  'unshownPictures',
  'croppedPictures',
  'tiltedPictures',
] as const

function OmittedContentWarning({ counts = {} }: { counts?: OmittedContentCounts }) {
  const { t } = useTranslation()
  // Skips kinds whose count is 0 or missing: `{ charts: 2, comments: 0 }` gives one line, for
  // charts.
  const omittedKinds = omittedContentKinds.filter((kind) => counts[kind])
  if (omittedKinds.length === 0) return null
  return (
    <WarningLine role="alert" className="mt-3">
      {omittedKinds.map((kind) => (
        <p key={kind}>{t(`wordImport.leftOut.${kind}`, { count: counts[kind] ?? 0 })}</p>
      ))}
    </WarningLine>
  )
}

function WordImportStatistics({ job: { metrics } }: { job: WordImportJobState }) {
  const { t } = useTranslation()
  const { archiveStats, uploadedImages = 0, imageCount, contentChars } = metrics
  // Undefined figures are shown as a dash, while 0 characters still appear as a number. The
  // picture total falls back to the count from the archive: 3 uploads with no `imageCount` and 5
  // images in the archive give "3/5".
  const statistics = {
    entries: archiveStats?.entryCount,
    unpacked: archiveStats && formatWordImportSize(archiveStats.uncompressedBytes),
    pictures: `${uploadedImages}/${imageCount ?? archiveStats?.imageCount ?? 0}`,
    characters: contentChars === undefined ? undefined : formatNumber(contentChars),
  }
  return (
    <dl className="my-3 grid grid-cols-2 gap-px overflow-hidden rounded-card border border-line bg-line sm:grid-cols-4">
      {(['entries', 'unpacked', 'pictures', 'characters'] as const).map((name) => (
        <div key={name} className="bg-elevated-solid px-3 py-2">
          <dt className="text-tertiary text-xs">{t(`wordImport.figures.${name}`)}</dt>
          <dd className="font-medium tabular-nums">{statistics[name] ?? '—'}</dd>
        </div>
      ))}
    </dl>
  )
}
