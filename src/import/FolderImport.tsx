/*
 * Runs a folder import in one panel, with everything specific to the source program passed in as
 * props. A picker calls `read`, which scans the folder and keeps the sorted result in `scan`; the
 * user changes the selection there, and `runImport` hands that scan to `importEntries`. `status`
 * decides what is shown, going from idle through scanning to ready, then through importing to done
 * or failed. After an import with errors the same scan stays, reduced to what is missing, and
 * `result` goes into the next run.
 */
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '@/lib/errors'
import { formatArchiveSize } from '@/lib/formatBytes'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import type { OnProgress } from '@/lib/transferProgress'
import { wait } from '@/lib/wait'
import { Button } from '@/ui/Button'
import { TextField } from '@/ui/Field'
import {
  ImportPanel,
  ImportProgressLine,
  ImportReport,
  ImportRows,
  ImportStatistics,
  type ImportStatus,
  ImportStatusLine,
  useEndNotification,
  useImportProgress,
  useReloadNotes,
} from './importPanelParts'
import { comparePaths, importSummary } from './importRun'
import './texts'

interface SelectableEntry {
  fileName: string
  size: number
  selected: boolean
}

interface FolderImportResult {
  noteCount: number
  attachmentCount: number
  errors: string[]
  /** Paths of the stored entries. A retry skips them. */
  storedPaths: string[]
}

/**
 * `scanFolder` may return its scan directly or as a promise. What it throws becomes the status
 * message, so the picker gets no result and no error back.
 */
type ReadFolder<T> = (busyMessage: string, scanFolder: () => T | Promise<T>) => void

interface FolderImportProps<
  ScannedEntry extends SelectableEntry,
  Scan extends { entries: readonly ScannedEntry[] },
  Outcome extends FolderImportResult,
> {
  title: string
  description: string
  /**
   * Shown only while the panel is idle, so a new folder can be picked only after a reset.
   */
  renderPickers(read: ReadFolder<Scan>): ReactNode
  /** Unique among the entries. */
  pathOf(entry: ScannedEntry): string
  /** Whether the entry is shown in the list, where the user can deselect it. */
  isListed(entry: ScannedEntry): boolean
  locationOf(entry: ScannedEntry): string
  rootNameOf(scan: Scan): string
  foundText(scan: Scan): string
  statisticsOf(scan: Scan): readonly (readonly [label: string, value: ReactNode])[]
  /** Further options, below the name of the root folder. */
  renderOptions?(isBusy: boolean): ReactNode
  hasSelectAll?: boolean
  emptyText: string
  importingText: string
  startText(count: number): string
  /**
   * Gets the scan whole, with deselected and unlisted entries, so it has to look at `selected`
   * itself. Failures of single entries belong in the `errors` of the outcome; a rejection ends the
   * run without a report.
   */
  importEntries(scan: Scan, options: { rootName: string; onProgress: OnProgress; previous?: Outcome }): Promise<Outcome>
  reportOf(result: Outcome): readonly string[]
}

/** The panel for imports from a folder of another program, from picking the folder to the report. */
export function FolderImport<
  ScannedEntry extends SelectableEntry,
  Scan extends { entries: ScannedEntry[] },
  Outcome extends FolderImportResult,
>({
  title,
  description,
  renderPickers,
  pathOf,
  isListed,
  locationOf,
  rootNameOf,
  foundText,
  statisticsOf,
  renderOptions,
  hasSelectAll,
  emptyText,
  importingText,
  startText,
  importEntries,
  reportOf,
}: FolderImportProps<ScannedEntry, Scan, Outcome>) {
  const { t } = useTranslation()
  const reload = useReloadNotes()
  const notifyEnd = useEndNotification()
  // `useState` gets the function itself as initializer, so the panel keeps one tracker across
  // renders.
  const [beginRequest] = useState(trackLatestRequest)
  const [status, setStatus] = useState<ImportStatus>('idle')
  // null until a scan succeeds. It also holds the selection, as each entry carries its own
  // `selected`.
  const [scan, setScan] = useState<Scan | null>(null)
  const [rootName, setRootName] = useState('')
  const [message, setMessage] = useState('')
  const [progress, setProgress] = useImportProgress()
  const [result, setResult] = useState<Outcome | null>(null)

  const showStatus = (next: ImportStatus, text: string) => {
    setStatus(next)
    setMessage(text)
  }

  const read: ReadFolder<Scan> = async (busyMessage, scanFolder) => {
    // A reset or a later read outdates this scan, whose result or error is then dropped below.
    const isLatest = beginRequest()
    showStatus('scanning', busyMessage)
    try {
      // Lets the page show the message before it is busy with thousands of files.
      await wait()
      const found = await scanFolder()
      if (!isLatest()) return
      // `sort` reorders the scan's own array in place, so the list and the importer see the
      // entries in the same path order.
      setScan({ ...found, entries: found.entries.sort((a, b) => comparePaths(pathOf(a), pathOf(b))) })
      setRootName(rootNameOf(found))
      showStatus('ready', foundText(found))
    } catch (error) {
      if (isLatest()) showStatus('failed', messageOf(error))
    }
  }

  const reset = () => {
    // Begins a request that leads to nothing, just to outdate a scan that is still running.
    beginRequest()
    showStatus('idle', '')
    setScan(null)
    setProgress(null)
    setResult(null)
  }

  // Selects the listed entries for which `shouldSelect` holds and deselects the other listed ones;
  // unlisted entries keep their state. To toggle one entry, the list passes `entry.selected !==
  // (entry === toggled)`: for the toggled entry true becomes false and false becomes true, while
  // for the others the comparison with false gives their old value.
  const selectWhere = (shouldSelect: (entry: ScannedEntry) => boolean) =>
    setScan(
      (before) =>
        before && {
          ...before,
          entries: before.entries.map((entry) =>
            isListed(entry) && entry.selected !== shouldSelect(entry) ? { ...entry, selected: !entry.selected } : entry,
          ),
        },
    )

  const runImport = async (currentScan: Scan) => {
    showStatus('importing', importingText)
    // Clears the old report on screen only. This call still sees the `result` of the render it
    // started from, so `previous` below gets the outcome of the last run.
    setResult(null)
    setProgress(null)
    const finish = (next: 'done' | 'failed', text: string) => {
      showStatus(next, text)
      notifyEnd(next, text)
    }
    try {
      const imported = await importEntries(currentScan, {
        rootName,
        onProgress: setProgress,
        previous: result ?? undefined,
      })
      const { noteCount, errors } = imported
      setResult(imported)
      if (errors.length === 0) finish('done', importSummary(imported))
      else {
        finish('failed', t('folderImport.notesImportedErrors', { noteCount, length: errors.length }))
        // A retry only sends what is missing.
        const stored = new Set(imported.storedPaths)
        // With 10 listed entries selected and 8 of them stored, 2 stay selected and the start
        // button is labelled for 2. `storedPaths` must be spelled as `pathOf` spells them, or
        // stored entries would stay selected.
        selectWhere((entry) => entry.selected && !stored.has(pathOf(entry)))
      }
      // Needed after errors too, since some of the notes may have been stored.
      await reload()
    } catch (error) {
      finish('failed', messageOf(error, t('folderImport.failed')))
    }
  }
  // A failed scan leaves `scan` null and offers only the way back. A failed import keeps it, so
  // the options, the list and the start button stay for another try.
  return (
    <ImportPanel title={title} text={description}>
      {status === 'idle' && <div className="flex flex-wrap gap-2">{renderPickers(read)}</div>}
      {status === 'scanning' && <ImportStatusLine busy text={message} />}
      {status === 'failed' && !scan && (
        <>
          <ImportStatusLine failed text={message} />
          <Button variant="ghost" onClick={reset} className="self-start">
            {t('folderImport.back')}
          </Button>
        </>
      )}
      {status !== 'idle' && status !== 'scanning' && scan && renderOptionsAndList(scan)}
    </ImportPanel>
  )

  function renderOptionsAndList(currentScan: Scan) {
    const isBusy = status === 'importing'
    const listedEntries = currentScan.entries.filter(isListed)
    const count = listedEntries.filter(({ selected }) => selected).length
    // Also true for an empty list, as 0 equals 0; the start button is then disabled by `count`.
    const areAllSelected = count === listedEntries.length
    const lines = result ? reportOf(result) : []
    return (
      <>
        <TextField label={t('folderImport.rootName')} value={rootName} disabled={isBusy} onChange={setRootName} />
        {renderOptions?.(isBusy)}
        <ImportStatistics items={statisticsOf(currentScan)} />
        <div>
          {hasSelectAll && (
            <div className="mb-1.5 flex items-center justify-between gap-3">
              <Button size="sm" variant="ghost" onClick={() => selectWhere(() => !areAllSelected)} className="-ml-2">
                {t(areAllSelected ? 'folderImport.selectNone' : 'folderImport.selectAll')}
              </Button>
              <span className="text-sm text-tertiary tabular-nums">
                {count} / {listedEntries.length}
              </span>
            </div>
          )}
          <ImportRows
            label={t('folderImport.notes')}
            emptyText={emptyText}
            disabled={isBusy}
            onToggle={(toggled) => selectWhere((entry) => entry.selected !== (entry === toggled))}
            items={listedEntries}
            rowOf={(entry) => ({
              name: entry.fileName,
              location: locationOf(entry),
              detail: formatArchiveSize(entry.size),
              selected: entry.selected,
            })}
          />
        </div>
        {isBusy && <ImportProgressLine progress={progress} />}
        {message && (
          <ImportStatusLine text={message} busy={isBusy} done={status === 'done'} failed={status === 'failed'} />
        )}
        <ImportReport lines={lines} />
        <div className="flex flex-wrap justify-end gap-2">
          <Button variant="outline" disabled={isBusy} onClick={reset}>
            {t('folderImport.again')}
          </Button>
          <Button busy={isBusy} disabled={count === 0 || status === 'done'} onClick={() => void runImport(currentScan)}>
            {isBusy ? t('folderImport.busy') : status === 'done' ? t('folderImport.finished') : startText(count)}
          </Button>
        </div>
      </>
    )
  }
}
