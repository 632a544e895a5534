import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '@/lib/errors'
import { formatArchiveSize } from '@/lib/formatBytes'
import { latest } from '@/lib/latest'
import type { OnProgress } from '@/lib/transferProgress'
import { wait } from '@/lib/wait'
import { Button } from '@/ui/Button'
import { TextField } from '@/ui/Field'
import { comparePaths, importedText } from './importRun'
import {
  ImportFigures,
  ImportPanel,
  ImportProgressLine,
  ImportReport,
  ImportRows,
  type ImportStatus,
  ImportStatusLine,
  useEndNotification,
  useImportProgress,
  useReloadNotes,
} from './parts'
import './texts'

interface Entry {
  fileName: string
  size: number
  selected: boolean
}

interface Result {
  noteCount: number
  attachmentCount: number
  errors: string[]
  /** Paths of the stored entries. A retry skips them. */
  stored: string[]
}

/** Runs `look` and shows its result. `saying`: the message until then. */
type ReadFolder<T> = (saying: string, look: () => T | Promise<T>) => void

interface FolderImportProps<One extends Entry, Scan extends { entries: readonly One[] }, Outcome extends Result> {
  title: string
  description: string
  pickers(read: ReadFolder<Scan>): ReactNode
  /** Unique among the entries. */
  pathOf(entry: One): string
  /** Whether the entry is shown in the list, where the user can deselect it. */
  isListed(entry: One): boolean
  placeOf(entry: One): string
  rootNameOf(scan: Scan): string
  foundText(scan: Scan): string
  figuresOf(scan: Scan): readonly (readonly [label: string, value: ReactNode])[]
  /** Further options, below the name of the root folder. */
  choices?(isBusy: boolean): ReactNode
  hasSelectAll?: boolean
  empty: string
  importing: string
  startText(count: number): string
  /** `earlier`: the result of the previous attempt. */
  run(scan: Scan, options: { rootName: string; onProgress: OnProgress; earlier?: Outcome }): Promise<Outcome>
  reportOf(result: Outcome): readonly string[]
}

/** The panel for imports from a folder of another program, from picking the folder to the report. */
export function FolderImport<One extends Entry, Scan extends { entries: One[] }, Outcome extends Result>({
  title,
  description,
  pickers,
  pathOf,
  isListed,
  placeOf,
  rootNameOf,
  foundText,
  figuresOf,
  choices,
  hasSelectAll,
  empty,
  importing,
  startText,
  run,
  reportOf,
}: FolderImportProps<One, Scan, Outcome>) {
  const { t } = useTranslation()
  const reload = useReloadNotes()
  const tellEnd = useEndNotification()
  const [ask] = useState(latest)
  const [status, setStatus] = useState<ImportStatus>('idle')
  const [scan, setScan] = useState<Scan | null>(null)
  const [rootName, setRootName] = useState('')
  const [message, setMessage] = useState('')
  const [progress, setProgress] = useImportProgress()
  const [result, setResult] = useState<Outcome | null>(null)

  const say = (next: ImportStatus, text: string) => {
    setStatus(next)
    setMessage(text)
  }

  const read: ReadFolder<Scan> = async (saying, look) => {
    const isLatest = ask()
    say('scanning', saying)
    try {
      // Lets the page show the message before it is busy with thousands of files.
      await wait()
      const found = await look()
      if (!isLatest()) return
      setScan({ ...found, entries: found.entries.sort((a, b) => comparePaths(pathOf(a), pathOf(b))) })
      setRootName(rootNameOf(found))
      say('ready', foundText(found))
    } catch (error) {
      if (isLatest()) say('failed', messageOf(error))
    }
  }

  const reset = () => {
    ask()
    say('idle', '')
    setScan(null)
    setProgress(null)
    setResult(null)
  }

  const select = (choose: (entry: One) => boolean) =>
    setScan(
      (before) =>
        before && {
          ...before,
          entries: before.entries.map((entry) =>
            isListed(entry) && entry.selected !== choose(entry) ? { ...entry, selected: !entry.selected } : entry,
          ),
        },
    )

  const start = async (chosen: Scan) => {
    say('importing', importing)
    setResult(null)
    setProgress(null)
    const end = (next: 'done' | 'failed', text: string) => {
      say(next, text)
      tellEnd(next, text)
    }
    try {
      const imported = await run(chosen, { rootName, onProgress: setProgress, earlier: result ?? undefined })
      const { noteCount, errors } = imported
      setResult(imported)
      if (errors.length === 0) end('done', importedText(imported))
      else {
        end('failed', t('folderImport.notesImportedErrors', { noteCount, length: errors.length }))
        // A retry only sends what is missing.
        const stored = new Set(imported.stored)
        select((entry) => entry.selected && !stored.has(pathOf(entry)))
      }
      await reload()
    } catch (error) {
      end('failed', messageOf(error, t('folderImport.failed')))
    }
  }
  return (
    <ImportPanel title={title} text={description}>
      {status === 'idle' && <div className="flex flex-wrap gap-2">{pickers(read)}</div>}
      {status === 'scanning' && <ImportStatusLine busy text={message} />}
      {status === 'failed' && !scan && (
        <>
          <ImportStatusLine failed text={message} />
          <Button variant="ghost" onClick={reset} className="self-start">
            {t('folderImport.back')}
          </Button>
        </>
      )}
      {status !== 'idle' && status !== 'scanning' && scan && editor(scan)}
    </ImportPanel>
  )

  function editor(chosen: Scan) {
    const isBusy = status === 'importing'
    const listed = chosen.entries.filter(isListed)
    const count = listed.filter(({ selected }) => selected).length
    const isAll = count === listed.length
    const lines = result ? reportOf(result) : []
    return (
      <>
        <TextField label={t('folderImport.rootName')} value={rootName} disabled={isBusy} onChange={setRootName} />
        {choices?.(isBusy)}
        <ImportFigures items={figuresOf(chosen)} />
        <div>
          {hasSelectAll && (
            <div className="mb-1.5 flex items-center justify-between gap-3">
              <Button size="sm" variant="ghost" onClick={() => select(() => !isAll)} className="-ml-2">
                {t(isAll ? 'folderImport.selectNone' : 'folderImport.selectAll')}
              </Button>
              <span className="text-sm text-tertiary tabular-nums">
                {count} / {listed.length}
              </span>
            </div>
          )}
          <ImportRows
            label={t('folderImport.notes')}
            empty={empty}
            disabled={isBusy}
            onToggle={(toggled) => select((entry) => entry.selected !== (entry === toggled))}
            items={listed}
            rowOf={(entry) => ({
              name: entry.fileName,
              place: placeOf(entry),
              size: formatArchiveSize(entry.size),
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
          <Button busy={isBusy} disabled={count === 0 || status === 'done'} onClick={() => void start(chosen)}>
            {isBusy ? t('folderImport.busy') : status === 'done' ? t('folderImport.finished') : startText(count)}
          </Button>
        </div>
      </>
    )
  }
}
