/*
 * Lets the user choose notes, check them for remote images and then start and follow a job that
 * localizes these. The choice is local state, while the scan, the job, the busy flag and the error
 * come from `localization`, which also carries out the actions. The order is choose, check, start:
 * the start button is part of the scan result, and changing the choice in the dialog discards that
 * result. `check` and `start` both compute their scope from the current choice when clicked. Once
 * there is a job, its progress appears below, with buttons to cancel or retry.
 */
import clsx from 'clsx'
import { CircleCheck, TriangleAlert } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ImageLocalizationScan } from '@/api/imageLocalization'
import type { Notebook, NoteListItem } from '@/api/records'
import { useAppValue } from '@/shell/store'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine, Field } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { ProgressBar } from '@/ui/ProgressBar'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { ImportReport, ImportRows, ImportStatistics } from '../importPanelParts'
import { canRetry, formatImageJobBytes, imageJobPercent, isImageJobActive, type ScopeKind, scopeOf } from './imageJob'
import type { ImageLocalization } from './useImageLocalization'
import './texts'

interface RemoteImageDialogProps {
  open: boolean
  /**
   * Also serves as the dialog's `onOpenChange`, whose new value it ignores: a request to change
   * the open state is taken as closing.
   */
  onClose(): void
  /**
   * Passed in by the parent, so the scan and the job are not part of this component's own state.
   */
  localization: ImageLocalization
}

/**
 * The keys are the scope kinds and, in this order, the options of the choice; the values are text
 * keys. They differ for "selected", which is labelled with the text "multiple". A new kind needs
 * an entry here to be offered.
 */
const scopeLabels = { current: 'current', selected: 'multiple', notebook: 'notebook' } as const

export function RemoteImageDialog({ open, onClose, localization }: RemoteImageDialogProps) {
  const { t } = useTranslation()
  const activeNote = useAppValue(({ activeNote }) => activeNote)
  const notes = useAppValue(({ notes }) => notes)
  const notebooks = useAppValue(({ notebooks }) => notebooks)
  const selectedId = useAppValue(({ selectedNotebookId }) => selectedNotebookId)
  const [kind, setKind] = useState<ScopeKind>('current')
  // Kept when the user switches to another kind, so going back to "selected" shows the same notes
  // ticked.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [chosenNotebookId, setChosenNotebookId] = useState('')
  // A notebook chosen here comes first. Otherwise the one selected in the app is used, but only if
  // it is in the list, as the select has no option for other ids. If neither applies, the empty
  // string matches the "choose a notebook" option.
  const notebookId = chosenNotebookId || (notebooks.some(({ id }) => id === selectedId) ? (selectedId ?? '') : '')
  // `isBusy` covers more than the check, so the check button shows its spinner only while there is
  // no job. It stays disabled during an active job, even if nothing else is busy.
  const { scan, job, isBusy, error } = localization
  // A function, so that the scope is worked out on click and not on each render. Checking and
  // starting share it and therefore apply the same rules to the same choice.
  const scope = () => scopeOf({ kind, selected, notebookId }, notes, activeNote)
  // Controls that change the scope go through here. Without the reset, a result for the earlier
  // notes would stay visible and its start button would run on notes that were not checked. The
  // comma in `<T,>` keeps the type parameter from being parsed as a JSX tag.
  const changeScope = <T,>(set: (value: T) => void, value: T) => {
    set(value)
    localization.resetScan()
  }
  return (
    <Dialog
      open={open}
      size="lg"
      onOpenChange={onClose}
      title={t('remoteImages.title')}
      description={t('remoteImages.subtitle')}
    >
      <div className="flex flex-col gap-4 border-line border-t pt-4">
        <SegmentedChoice
          label={t('remoteImages.title')}
          value={kind}
          options={(Object.keys(scopeLabels) as ScopeKind[]).map((value) => ({
            value,
            label: t(`remoteImages.${scopeLabels[value]}`),
          }))}
          onChange={(next) => changeScope(setKind, next)}
          className="self-start"
        />
        {kind === 'current' &&
          (activeNote ? (
            <div>
              <p className="truncate font-medium">{activeNote.title || t('common.untitled')}</p>
              <p className="truncate text-sm text-tertiary">
                ID: {activeNote.id} · v{activeNote.version}
              </p>
            </div>
          ) : (
            <p className="text-tertiary">{t('remoteImages.noActiveNote')}</p>
          ))}
        {kind === 'selected' && (
          <NoteChoice
            notes={notes}
            notebooks={notebooks}
            selected={selected}
            onChange={(next) => changeScope(setSelected, next)}
          />
        )}
        {kind === 'notebook' && (
          <Field label={t('remoteImages.notebookScope')}>
            {(id) => (
              <Select
                id={id}
                value={notebookId}
                options={[
                  { value: '', label: t('remoteImages.chooseNotebook') },
                  ...notebooks.map(({ id: value, name }) => ({ value, label: name })),
                ]}
                onValueChange={(next) => changeScope(setChosenNotebookId, next)}
              />
            )}
          </Field>
        )}
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5">
          <Button
            variant="outline"
            busy={isBusy && !job}
            disabled={isBusy || isImageJobActive(job)}
            onClick={() => void localization.check(scope())}
          >
            {t('remoteImages.scan')}
          </Button>
          <p className="min-w-0 flex-1 basis-56 text-sm text-tertiary">{t('remoteImages.riskHint')}</p>
        </div>
        <ErrorLine text={error} />
        {scan && <ScanResult scan={scan} busy={isBusy} onStart={() => void localization.start(scope())} />}
        {job && <JobProgress localization={localization} />}
      </div>
    </Dialog>
  )
}

/**
 * The parent owns the selection. `onChange` receives a complete new set, not the difference.
 */
interface NoteChoiceProps {
  notes: readonly NoteListItem[]
  notebooks: readonly Notebook[]
  selected: ReadonlySet<string>
  onChange(selected: ReadonlySet<string>): void
}

/**
 * The search narrows the rows but not the selection: notes that were ticked before stay selected
 * while hidden, and the number at the bottom includes them.
 */
function NoteChoice({ notes, notebooks, selected, onChange }: NoteChoiceProps) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  const matches = useMemo(() => {
    // An empty or blank query becomes "", which every string includes, so all notes are shown.
    const text = query.trim().toLowerCase()
    // The line break keeps title and text apart: a title ending in "sun" and a text starting with
    // "day" don't match "sunday".
    return notes.filter(({ title, contentText }) => `${title}\n${contentText}`.toLowerCase().includes(text))
  }, [notes, query])

  // The rows look up their notebook's name by id. A note whose notebook is not in the list gets an
  // empty location.
  const notebookNames = useMemo(() => new Map(notebooks.map(({ id, name }) => [id, name])), [notebooks])
  // `every` is true for an empty list, so without the length check a search with no matches would
  // label the button "deselect".
  const areAllSelected = matches.length > 0 && matches.every(({ id }) => selected.has(id))
  // Serves single rows and the button for all matches. With 3 matches of which 1 is ticked,
  // `areAllSelected` is false and the button adds all 3; the next click removes these 3 and leaves
  // selected notes outside the search alone.
  const toggle = (ids: readonly string[], isSelected: boolean) => {
    // Works on a copy, since React skips the update if the state is still the same object. All ids
    // are applied before the one call of `onChange`: calls for single ids would each start from
    // the old set, and the last would win.
    const next = new Set(selected)
    for (const id of ids) {
      if (isSelected) next.add(id)
      else next.delete(id)
    }
    onChange(next)
  }
  return (
    <div className="flex flex-col gap-2">
      <div className="flex gap-2">
        <Input
          aria-label={t('remoteImages.searchNotes')}
          placeholder={t('remoteImages.searchNotes')}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <Button
          variant="outline"
          disabled={matches.length === 0}
          onClick={() =>
            toggle(
              matches.map(({ id }) => id),
              !areAllSelected,
            )
          }
        >
          {t(areAllSelected ? 'remoteImages.deselectVisible' : 'remoteImages.selectVisible')}
        </Button>
      </div>
      <ImportRows
        label={t('remoteImages.multiple')}
        emptyText={t('remoteImages.noNotes')}
        disabled={false}
        onToggle={({ id }) => toggle([id], !selected.has(id))}
        items={matches}
        rowOf={({ id, title, version, notebookId }) => ({
          name: title || t('common.untitled'),
          location: notebookNames.get(notebookId) ?? '',
          detail: `v${version}`,
          selected: selected.has(id),
        })}
      />
      <p className="text-sm text-tertiary">
        {t('remoteImages.selectedCount')}: {selected.size}
      </p>
    </div>
  )
}

/**
 * Shows the figures of a check and offers the start. The number of unique addresses decides both
 * whether the button is enabled and whether the "nothing to do" line appears, so the two agree.
 */
function ScanResult({ scan, busy, onStart }: { scan: ImageLocalizationScan; busy: boolean; onStart(): void }) {
  const { t } = useTranslation()
  const { noteCount, notesWithRemoteImages, remoteReferenceCount, uniqueRemoteUrlCount, skippedNoteCount } = scan
  return (
    <section aria-label={t('remoteImages.scanResult')} className="flex flex-col gap-3 border-line border-t pt-4">
      <header className="flex flex-wrap items-center gap-3">
        <div className="min-w-0 flex-1">
          <h3 className="font-semibold">{t('remoteImages.scanResult')}</h3>
          <p className="text-sm text-tertiary">
            {notesWithRemoteImages} / {noteCount} {t('remoteImages.notesContainImages')}
          </p>
        </div>
        <Button busy={busy} disabled={busy || uniqueRemoteUrlCount === 0} onClick={onStart}>
          {t('remoteImages.start')}
        </Button>
      </header>
      <ImportStatistics
        items={[
          [t('remoteImages.notes'), noteCount],
          [t('remoteImages.remoteRefs'), remoteReferenceCount],
          [t('remoteImages.uniqueUrls'), uniqueRemoteUrlCount],
          [t('remoteImages.skipped'), skippedNoteCount],
        ]}
      />
      {uniqueRemoteUrlCount === 0 && <p className="text-tertiary">{t('remoteImages.nothingToDo')}</p>}
    </section>
  )
}

/**
 * Shows a job while it runs and after it has ended. The cancel button is there as long as the job
 * is active; after a cancel request it stays, disabled and with another label, until the job's
 * status changes.
 */
function JobProgress({ localization }: { localization: ImageLocalization }) {
  const { t } = useTranslation()
  const { job, isBusy } = localization
  // Comes after the hook, as React needs the same hooks on each render. It also narrows the type
  // for the code below.
  if (!job) return null
  const { status, summary, failures } = job
  // Together with `isDone` this gives three looks: a spinner while active, a tick for "completed"
  // and a warning sign for whatever else the status is. A new status that is neither thus appears
  // as a warning.
  const isActive = isImageJobActive(job)
  const isDone = status === 'completed'
  // Computed once for the bar and the text below it, so both show the same figure.
  const percent = imageJobPercent(job)
  return (
    <section className="flex flex-col gap-3 border-line border-t pt-4">
      <header className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <p
            role="status"
            className={clsx(
              'flex items-center gap-2 font-semibold [&>svg]:size-4',
              isActive ? '[&>svg]:text-accent' : isDone ? '[&>svg]:text-success' : '[&>svg]:text-warning',
            )}
          >
            {isActive ? <Spinner className="size-4 text-accent" /> : isDone ? <CircleCheck /> : <TriangleAlert />}
            {status}
          </p>
          {isActive && (
            <p className="truncate text-sm text-tertiary">
              {[job.currentNoteTitle || t('remoteImages.waiting'), job.currentUrl].filter(Boolean).join(' · ')}
            </p>
          )}
        </div>
        {isActive && (
          <Button variant="outline" disabled={isBusy || job.cancelRequested} onClick={localization.cancel}>
            {t(job.cancelRequested ? 'remoteImages.cancelling' : 'remoteImages.cancel')}
          </Button>
        )}
        {canRetry(job) && (
          <Button variant="outline" disabled={isBusy} onClick={localization.retry}>
            {t('remoteImages.retry')}
          </Button>
        )}
      </header>
      <div>
        <ProgressBar label={t('remoteImages.title')} value={percent} />
        <p className="mt-1.5 text-secondary text-sm tabular-nums">
          {summary.processedNotes} / {summary.totalNotes} · {percent}%
        </p>
      </div>
      <ImportStatistics
        items={[
          [t('remoteImages.updatedNotes'), summary.updatedNotes],
          [t('remoteImages.localizedImages'), summary.localizedReferences],
          [t('remoteImages.deduplicated'), summary.deduplicatedAttachments],
          [t('remoteImages.failures'), summary.failedUrls],
        ]}
      />
      <p className="text-sm text-tertiary">
        {t('remoteImages.downloaded')}: {formatImageJobBytes(summary.downloadedBytes)} ·{' '}
        {t('remoteImages.reusedDownloads')}: {summary.reusedDownloads}
      </p>
      <ImportReport
        title={`${t('remoteImages.failureDetails')} (${failures.length})`}
        lines={failures.map(({ code, message, url }) => [code, message, url].filter(Boolean).join(' · '))}
      />
    </section>
  )
}
