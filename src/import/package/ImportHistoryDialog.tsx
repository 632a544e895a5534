/*
 * Shows past import batches in a dialog, with the list on one side and the chosen batch on the
 * other, and lets the user undo an import. All shared state comes from one `useImportHistory` call
 * in `ImportHistoryDialog`, which hands the whole object to `BatchList` and `Details`. Choosing a
 * batch, refreshing and undoing call back into that object, and the parts below only render what
 * it holds. While an undo runs, closing, refreshing and choosing another batch are all blocked.
 */
import clsx from 'clsx'
import { Clock, RefreshCw, Undo2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { ImportBatch, PackageReport, PackageWarning } from '@/api/routes/packageImports'
import { Badge, type BadgeProps } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import { Spinner } from '@/ui/Spinner'
import { modeTexts, statusTexts } from './historyTexts'
import { countOrZero, formatImportTime } from './reportValues'
import { type ImportHistory, useImportHistory } from './useImportHistory'
import '../texts'

/**
 * The owner controls the dialog: `onClose` only reports the wish to close, and the dialog goes
 * away when `open` turns false.
 */
interface ImportHistoryDialogProps {
  open: boolean
  /** '' shows the last viewed batch, or the latest. */
  initialBatchId: string
  onClose(): void
}

/**
 * Badge colours of the list by batch status. A status without an entry, such as one still running,
 * gets the warning tone there.
 */
const tones: Readonly<Record<string, BadgeProps['tone']>> = {
  completed: 'success',
  undone: 'plain',
  failed: 'danger',
}

/** Longer lists would slow the page down. */
const maxShownConflicts = 500

export function ImportHistoryDialog({ open, initialBatchId, onClose }: ImportHistoryDialogProps) {
  const { t } = useTranslation()
  // Called while the dialog is closed too, since hooks can't be conditional; `open` tells the hook
  // which case it is.
  const history = useImportHistory(open, initialBatchId)
  // `isUndoing` locks each way out of the dialog, so the result of an undo, or its conflicts, can
  // still be shown here. `isListLoading` only disables and spins the refresh button.
  const { isListLoading, isUndoing } = history
  return (
    <Dialog
      open={open}
      size="xl"
      dismissible={!isUndoing}
      onOpenChange={onClose}
      title={<span id="round-trip-import-history-title">{t('importHistory.title')}</span>}
      description={t('importHistory.subtitle')}
      closeLabel={t('importHistory.closeHistory')}
      headerEnd={
        <IconButton
          label={t('importHistory.refresh')}
          size="md"
          disabled={isListLoading || isUndoing}
          onClick={history.refresh}
          className="-mt-1"
        >
          <RefreshCw className={clsx(isListLoading && 'animate-spin')} />
        </IconButton>
      }
      footer={
        <Button variant="outline" disabled={isUndoing} onClick={onClose}>
          {t('common.close')}
        </Button>
      }
    >
      <div className="grid gap-5 border-line border-t pt-4 md:min-h-96 md:grid-cols-[280px_minmax(0,1fr)]">
        <BatchList history={history} />
        <Details history={history} />
      </div>
    </Dialog>
  )
}

function BatchList({ history }: { history: ImportHistory }) {
  const { t } = useTranslation()
  const { items, isListLoading, selectedId, isUndoing, select } = history
  // The spinner shows only while there is nothing to list. A refresh with batches already present
  // leaves them visible and selectable.
  if (items.length === 0) {
    return (
      <Placeholder busy={isListLoading}>
        {t(isListLoading ? 'importHistory.loadingList' : 'importHistory.noBatches')}
      </Placeholder>
    )
  }
  // Mode and status fall back to `newRoot` and `running` if they have no text, so an unknown value
  // still gives a label. The note count adds new and updated notes: 3 and 2 show as 5. A batch
  // without a completion time shows when it was created.
  return (
    <ul className="flex flex-col gap-1 max-md:max-h-48 max-md:overflow-y-auto">
      {items.map((batch) => (
        <li key={batch.id}>
          <button
            type="button"
            aria-current={batch.id === selectedId || undefined}
            disabled={isUndoing}
            onClick={() => select(batch.id)}
            className={clsx(
              'flex w-full flex-col gap-0.5 rounded-button px-2.5 py-2 text-left text-sm',
              batch.id === selectedId ? 'bg-active' : 'hover:bg-hover',
            )}
          >
            <span className="flex items-center gap-2 text-base">
              <span className="min-w-0 flex-1 truncate font-medium">
                {t(`importHistory.${modeTexts[batch.importMode] ?? 'newRoot'}`)}
              </span>
              <Badge tone={batch.status in tones ? tones[batch.status] : 'warning'}>
                {t(`importHistory.${statusTexts[batch.status] ?? 'running'}`)}
              </Badge>
            </span>
            <span className="flex items-center gap-1 text-tertiary">
              <Clock className="size-3" />
              {formatImportTime(batch.completedAt || batch.createdAt)}
            </span>
            <span className="text-tertiary">
              {t('importHistory.notes')} {countOrZero(batch.counts.notes) + countOrZero(batch.counts.updatedNotes)} ·{' '}
              {t('importHistory.files')} {countOrZero(batch.counts.attachments)}
            </span>
          </button>
        </li>
      ))}
    </ul>
  )
}

function Details({ history }: { history: ImportHistory }) {
  const { t } = useTranslation()
  const { details, isDetailLoading, error, undoConflicts } = history
  // Built before the early returns because two of the outcomes below use it. It is `false` without
  // an error or conflicts, which React renders as nothing and which lets the `||` below choose the
  // placeholder. Conflicts alone are enough to show it, even if `error` is empty.
  const errorLine = (error || undoConflicts.length > 0) && (
    <ErrorLine
      text={
        <>
          <strong className="font-semibold">{error}</strong>
          {undoConflicts.length > 0 && <Lines>{undoConflicts}</Lines>}
        </>
      }
    />
  )
  // Tested first, so neither the details of the batch shown before nor an old error appear while
  // another report loads.
  if (isDetailLoading) return <Placeholder busy>{t('importHistory.loadingReport')}</Placeholder>
  // With no details, an error takes the place of the invitation to choose a batch, so that a
  // failure isn't hidden behind it.
  if (!details) return errorLine || <Placeholder>{t('importHistory.chooseBatch')}</Placeholder>
  return (
    <div className="flex min-w-0 flex-col gap-4">
      <BatchSummary batch={details} />
      <UndoBlock history={history} batch={details} />
      {errorLine}
      <Report batch={details} />
    </div>
  )
}

function BatchSummary({ batch }: { batch: ImportBatch }) {
  const { t } = useTranslation()
  const { counts } = batch
  // Accepts `unknown` because each value passes through `countOrZero` before it is added. Folders
  // with 2 created and 3 updated give 5.
  const sum = (...values: unknown[]) => values.reduce<number>((total, value) => total + countOrZero(value), 0)
  // `as const` keeps each entry a pair, so label and value can be destructured with their own
  // types. Labels also serve as React keys and must differ from each other in every language. The
  // `||` fallbacks replace empty strings too, so a batch with an empty `workspaceId` shows the
  // personal space as its target.
  const properties = [
    [
      t('importHistory.package'),
      t(batch.packageKind === 'markdown' ? 'importHistory.markdownPackage' : 'importHistory.sornaPackage'),
    ],
    [t('importHistory.source'), batch.sourceInstanceId || t('importHistory.unknown')],
    [t('importHistory.target'), batch.workspaceId || t('importHistory.personal')],
    [t('importHistory.exportBatch'), batch.sourceExportBatchId || t('importHistory.unknown')],
  ] as const
  const statistics = [
    [t('importHistory.folders'), sum(counts.notebooks, counts.updatedNotebooks)],
    [t('importHistory.notes'), sum(counts.notes, counts.updatedNotes)],
    [t('importHistory.tags'), sum(counts.tags)],
    [t('importHistory.files'), sum(counts.attachments)],
  ] as const
  return (
    <section>
      <h3 className="flex flex-wrap items-center gap-2 text-base">
        <strong className="font-semibold">{t(`importHistory.${modeTexts[batch.importMode] ?? 'newRoot'}`)}</strong>
        <Badge>{t(`importHistory.${statusTexts[batch.status] ?? 'running'}`)}</Badge>
        <span className="text-sm text-tertiary">{formatImportTime(batch.completedAt || batch.createdAt)}</span>
      </h3>
      <div className="mt-2 grid gap-x-6 gap-y-1 text-sm text-tertiary md:grid-cols-2">
        {properties.map(([label, value]) => (
          <span key={label} title={value} className="truncate">
            {label}
            <span className="text-primary">{value}</span>
          </span>
        ))}
      </div>
      <div className="mt-3 flex flex-wrap gap-x-6 gap-y-2 border-line border-y md:gap-x-8 py-2.5">
        {statistics.map(([label, value]) => (
          <div key={label} className="min-w-14">
            <div className="font-semibold text-lg tabular-nums leading-6">{value}</div>
            <div className="text-tertiary text-xs">{label}</div>
          </div>
        ))}
      </div>
    </section>
  )
}

function UndoBlock({ history, batch }: { history: ImportHistory; batch: ImportBatch }) {
  const { t } = useTranslation()
  const { status, undo, undoneAt } = batch
  // Keep this a constant: TypeScript follows it back to `undo`, which is why `undo.expiresAt`
  // below needs no check of its own. A batch without `undo` can't be undone.
  const canUndo = !!undo?.available
  // Picks title, text and background together, so the three can't disagree. `undone` is tested
  // first: such a batch shows when it was undone rather than a reason why undoing is impossible.
  // In the last case the text is the given reason, else the error, else the general note that
  // there is no snapshot.
  const [title, text, tone] =
    status === 'undone'
      ? [
          t('importHistory.undone'),
          t('importHistory.undoneAt', { time: formatImportTime(undoneAt) }),
          'bg-success-muted',
        ]
      : canUndo
        ? [
            t('importHistory.canUndo'),
            t('importHistory.canUndoUntil') + formatImportTime(undo.expiresAt) + t('importHistory.willCheck'),
            'bg-accent-muted',
          ]
        : [t('importHistory.cannotUndo'), undo?.reason || undo?.error || t('importHistory.noSnapshot'), 'bg-surface']
  return (
    <section className={clsx('flex flex-wrap items-center gap-3 rounded-card px-3 py-2.5', tone)}>
      <div className="min-w-0 flex-1 basis-60">
        <h4 className="font-semibold">{title}</h4>
        <p className="text-secondary text-sm">{text}</p>
      </div>
      {canUndo && (
        <Button
          size="sm"
          variant="destructive"
          icon={<Undo2 className="size-3.5" />}
          busy={history.isUndoing}
          disabled={history.isDetailLoading}
          onClick={history.undo}
        >
          {t('importHistory.undo')}
        </Button>
      )}
    </section>
  )
}

function Report({ batch }: { batch: ImportBatch }) {
  const { t } = useTranslation()
  // Reads each list from the result of the import and falls back to the preview made before it,
  // then to an empty list. The choice is made per list and `??` only skips null and undefined: an
  // empty `errors` in the result hides two errors in the preview and shows 0.
  const listOf = <T extends 'errors' | 'warnings' | 'conflicts'>(key: T) =>
    batch.result?.[key] ?? batch.preview?.[key] ?? []
  const errors = listOf('errors') as (string | PackageWarning)[]
  const warnings = listOf('warnings') as (string | PackageWarning)[]
  const conflicts = listOf('conflicts') as NonNullable<PackageReport['conflicts']>
  // The result may state a total of its own, which then wins over the length of the list. The
  // heading shows this number.
  const conflictCount = batch.result?.conflictCount ?? conflicts.length
  // Errors come before warnings in one list. An object without a message is shown as JSON rather
  // than as a blank line; a warning tries its `type` first, so one with only the type `x` reads
  // `x`.
  const lines = [
    ...errors.map((error) => (typeof error === 'string' ? error : error.message || JSON.stringify(error))),
    ...warnings.map((warning) =>
      typeof warning === 'string' ? warning : warning.message || warning.type || JSON.stringify(warning),
    ),
  ]
  // The title turns red for errors but not for warnings. Of 730 listed conflicts, 500 get a row
  // and a last row says `+230`. The new name follows the old one only if it is present and
  // differs.
  return (
    <>
      <section className="text-sm">
        <h4 className={clsx('font-semibold', errors.length > 0 && 'text-danger')}>
          {t('importHistory.errors')}
          {errors.length}
          {t('importHistory.warnings')}
          {warnings.length}
        </h4>
        {lines.length > 0 ? <Lines>{lines}</Lines> : <p className="text-tertiary">{t('importHistory.noIssues')}</p>}
      </section>
      <section className="text-sm">
        <h4 className="font-semibold">
          {t('importHistory.changes')}
          {conflictCount}
        </h4>
        {conflicts.length === 0 && <p className="text-tertiary">{t('importHistory.noChanges')}</p>}
        <ul className="mt-1 flex max-h-56 flex-col gap-1 overflow-y-auto">
          {conflicts.slice(0, maxShownConflicts).map(({ action, originalName, importedName, sourceId }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: entries may be equal, and are never reordered
            <li key={index} className="flex min-w-0 items-center gap-2">
              <Badge>{action || 'change'}</Badge>
              <span className="truncate">
                <IconText text={originalName || sourceId || t('importHistory.resource')} />
                {importedName && importedName !== originalName && ` → ${importedName}`}
              </span>
            </li>
          ))}
          {conflictCount > maxShownConflicts && <li className="text-tertiary">+{conflictCount - maxShownConflicts}</li>}
        </ul>
      </section>
    </>
  )
}

/**
 * `children` must be a single array expression, as in `<Lines>{lines}</Lines>`, because JSX then
 * passes the array itself. Text or a second expression beside it would wrap it in another array.
 * Long lists scroll inside their own box, so they don't push the rest of the details away.
 */
function Lines({ children }: { children: readonly string[] }) {
  return (
    <ul className="mt-1 flex max-h-40 list-disc flex-col gap-0.5 overflow-y-auto pl-4">
      {children.map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines may be equal, and are never reordered
        <li key={index} className="wrap-anywhere">
          {line}
        </li>
      ))}
    </ul>
  )
}

/**
 * Fills a column that has nothing to show. `busy` tells waiting from a lasting empty state by
 * adding a spinner.
 */
function Placeholder({ busy, children }: { busy?: boolean; children: ReactNode }) {
  return (
    <p className="flex min-h-24 items-center justify-center gap-2 text-center text-tertiary">
      {busy && <Spinner />}
      {children}
    </p>
  )
}
