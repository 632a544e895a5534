/*
 * Lets a user save the tasks of a space as a file and, with write access, bring such a file back
 * in. A chosen file is first read into a preview, then imported on confirmation, and the result
 * view replaces both sections until the user starts over or reloads. Exports, reading and
 * importing all pass through one runner, which holds a shared busy state, so that one job blocks
 * the controls for the others, and which collects progress and errors for the foot of the dialog.
 * The modules for collecting, archiving and importing are loaded when a job first needs them.
 */
import clsx from 'clsx'
import { FileArchive, FileJson, FileSpreadsheet, FileUp } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextIn } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { formatBytes } from '@/lib/formatBytes'
import type { TransferProgress } from '@/lib/transferProgress'
import { pickFile } from '@/platform/pickFile'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine } from '@/ui/Field'
import { ProgressBar } from '@/ui/ProgressBar'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner } from '@/ui/Spinner'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import type { TaskImportPreview } from './archive'
import { readTaskTransferFile, saveBlobFile, saveTextFile } from './files'
import type { TaskImportOptions, TaskImportResult } from './import'
import './texts'

type ExportFormat = 'zip' | 'json' | 'csv'

/**
 * Lists extensions as well as MIME types, since systems differ in the type they report for a file,
 * above all for CSV. This goes to the file picker only; a dropped file reaches readFile without
 * this filter.
 */
const acceptedTypes = '.zip,.json,.csv,application/zip,application/json,text/csv'
/**
 * Used for the export cards and for the preview, so a new format needs an entry here to have an
 * icon in both places.
 */
const formatIcons = { zip: FileArchive, json: FileJson, csv: FileSpreadsheet }

/** Exports and imports the tasks of a space. An import shows a preview, and only writes after confirmation. */
export function TaskDataTransferDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const mayImport = useMayWriteInSpace()
  // Acts as the lock of the whole dialog: null means idle, and any other value disables the
  // buttons. An export stores its format rather than a general word, so that just the card that
  // was clicked shows a spinner.
  const [busy, setBusy] = useState<ExportFormat | 'import' | 'read' | null>(null)
  const [progress, setProgress] = useState<TransferProgress | null>(null)
  // Decides which part of the import section shows: the drop area while null, otherwise the
  // details of the file. The confirm button also stays disabled until this is set.
  const [preview, setPreview] = useState<TaskImportPreview | null>(null)
  // Starts with 'skip', so a repeated import adds second copies only if the user chooses 'append'.
  const [duplicateMode, setDuplicateMode] = useState<'skip' | 'append'>('skip')
  const [result, setResult] = useState<TaskImportResult | null>(null)
  const [error, setError] = useState('')
  const [isDraggedOver, setDraggedOver] = useState(false)

  // Closing the page would leave an incomplete import.
  useEffect(() => {
    // Exports and reading may be interrupted, so the listener exists only during an import. When
    // busy changes or the dialog unmounts, the cleanup removes it and the page can be left without
    // a question again.
    if (busy !== 'import') return
    // A page cannot forbid leaving; cancelling this event makes the browser ask the user for
    // confirmation.
    const preventLeaving = (event: BeforeUnloadEvent) => event.preventDefault()
    window.addEventListener('beforeunload', preventLeaving)
    return () => window.removeEventListener('beforeunload', preventLeaving)
  }, [busy])

  // Wraps each job in the same sequence: take the lock, clear what the last job left, run, then
  // release. A failed action is caught here and turned into an error text, so callers can ignore
  // the promise. The errorKey is the part after 'taskTransfer.', so 'readFailed' becomes
  // 'taskTransfer.readFailed'.
  const run = async (kind: NonNullable<typeof busy>, action: () => Promise<void>, errorKey: TextIn<'taskTransfer'>) => {
    // Set before the action starts, so the controls are already blocked while its modules are
    // still loading.
    setBusy(kind)
    setError('')
    setProgress(null)
    try {
      await action()
    } catch (error) {
      console.error('[tasks] moving tasks failed:', error)
      // The translated text is passed along with the error, so the user gets a message that fits
      // the job that failed.
      setError(messageOf(error, t(`taskTransfer.${errorKey}`)))
    }
    // Reached after success and failure alike, because the catch block does not rethrow. Without
    // this the dialog would stay locked, as its close buttons are disabled while busy.
    setBusy(null)
    setProgress(null)
  }

  // Builds the file in one of two ways: a zip comes complete with its name from the archive
  // module, while JSON and CSV are two notations of the same collected backup. The return
  // statements end only the inner action, so run still releases the lock afterwards.
  const exportAs = (kind: ExportFormat) =>
    run(
      kind,
      async () => {
        // Loaded for all three formats, since JSON and CSV take their file name from this module
        // too.
        const { buildTaskArchive, fileNameWithTime } = await import('./archive')
        if (kind === 'zip') {
          const { blob, filename } = await buildTaskArchive(setProgress)
          return saveBlobFile(blob, filename)
        }
        // Reached for JSON and CSV only, as the zip branch has returned by now.
        const backup = await (await import('./collect')).collectTaskBackupV2(setProgress)
        const name = fileNameWithTime('sorna-tasks-', kind)
        if (kind === 'json') {
          return saveTextFile(JSON.stringify(backup, null, 2), name, 'application/json;charset=utf-8')
        }
        const { taskBackupToCsv } = await import('./csv')
        return saveTextFile(taskBackupToCsv(backup), name, 'text/csv;charset=utf-8')
      },
      'exportFailed',
    )

  const readFile = async (file: File | null | undefined) => {
    // The drop area is not disabled during a job, so a file dropped while an export runs is turned
    // away here. A drop without files, such as dragged text, arrives as undefined and ends here as
    // well.
    if (!file || busy) return
    // Result and preview are cleared before reading, so if the new file can't be read, no earlier
    // one is left to be confirmed by mistake.
    setResult(null)
    setPreview(null)
    await run('read', async () => setPreview(await readTaskTransferFile(file)), 'readFailed')
  }

  // Takes the preview as an argument, so it is known to be non-null here. On failure the preview
  // stays in place and the user can try again or pick another file.
  const startImport = (opened: TaskImportPreview) =>
    run(
      'import',
      async () => {
        // The duplicate mode is fixed at the start; the choice is disabled while the import runs.
        const options: TaskImportOptions = { duplicateMode, onProgress: setProgress }
        // The presence of an archive selects the importer, not the format name. An archive import
        // receives the whole preview, the other one just the package inside it.
        const imported = opened.archive
          ? await (await import('./archive')).importTaskArchive(opened, options)
          : await (await import('./import')).importTaskBackupV2(opened.pkg, options)
        // Switches the dialog to the result view. The preview is kept underneath until startOver
        // clears it.
        setResult(imported)
      },
      'importFailed',
    )

  // Returns to the empty drop area. The duplicate mode is reset too, so 'append' chosen for one
  // file does not silently apply to the next.
  const startOver = () => {
    setPreview(null)
    setResult(null)
    setError('')
    setDuplicateMode('skip')
  }

  // The const assertion keeps 'zip', 'json' and 'csv' as literal types; as plain strings they
  // could neither index formatIcons nor be passed to exportAs.
  const exportFormats = [
    ['zip', t('taskTransfer.zip'), t('taskTransfer.zipText')],
    ['json', t('taskTransfer.json'), t('taskTransfer.jsonText')],
    ['csv', t('taskTransfer.csv'), t('taskTransfer.csvText')],
  ] as const
  // The fallback merely keeps the lookup valid while there is no preview; the icon is drawn only
  // once there is one.
  const PreviewIcon = formatIcons[preview?.format ?? 'zip']
  return (
    <Dialog
      open
      size="lg"
      data-swipe-blocker="task-data-transfer"
      dismissible={!busy || busy === 'read'}
      onOpenChange={onClose}
      title={t(mayImport ? 'taskTransfer.title' : 'taskTransfer.readerTitle')}
      description={t('taskTransfer.intro')}
      footer={
        result ? (
          <>
            <Button variant="ghost" onClick={startOver}>
              {t('taskTransfer.more')}
            </Button>
            <Button onClick={() => location.reload()}>{t('taskTransfer.finish')}</Button>
          </>
        ) : !mayImport ? (
          <Button variant="ghost" disabled={busy !== null} onClick={onClose}>
            {t('common.close')}
          </Button>
        ) : (
          <>
            <span className="mr-auto self-center text-sm text-tertiary max-md:hidden">{t('taskTransfer.safety')}</span>
            <Button variant="ghost" disabled={busy !== null} onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button
              busy={busy === 'import'}
              disabled={!preview || busy !== null}
              onClick={() => void (preview && startImport(preview))}
            >
              {t(busy === 'import' ? 'taskTransfer.importing' : 'taskTransfer.confirm')}
            </Button>
          </>
        )
      }
    >
      {result ? (
        <TaskImportResultView result={result} />
      ) : (
        <div className="space-y-6">
          <Section
            title={t('taskTransfer.exportTitle')}
            description={t('taskTransfer.exportText')}
            badge={t('taskTransfer.local')}
          >
            <div className="grid gap-2 md:grid-cols-3">
              {exportFormats.map(([kind, label, description]) => {
                const Icon = formatIcons[kind]
                return (
                  <button
                    key={kind}
                    type="button"
                    disabled={busy !== null}
                    onClick={() => void exportAs(kind)}
                    className="flex flex-col rounded-card border border-line p-3 text-left hover:border-line-strong hover:bg-hover disabled:opacity-50"
                  >
                    <span className="flex items-center gap-2 font-medium">
                      {busy === kind ? <Spinner /> : <Icon aria-hidden className="size-4 text-tertiary" />}
                      {label}
                      {kind === 'zip' && <Badge tone="accent">{t('taskTransfer.recommended')}</Badge>}
                    </span>
                    <span className="mt-1 block text-sm text-tertiary">{description}</span>
                  </button>
                )
              })}
            </div>
          </Section>
          {mayImport && (
            <Section title={t('taskTransfer.importTitle')} description={t('taskTransfer.importText')}>
              {!preview ? (
                <button
                  type="button"
                  onClick={async () => readFile(await pickFile(acceptedTypes))}
                  onDragOver={(event) => {
                    // Browsers refuse drops by default, so without this call the drop event would
                    // not fire on the button.
                    event.preventDefault()
                    setDraggedOver(true)
                  }}
                  onDragLeave={() => setDraggedOver(false)}
                  onDrop={(event) => {
                    // Otherwise the browser may open the dropped file itself and navigate away
                    // from the app.
                    event.preventDefault()
                    setDraggedOver(false)
                    // Of several dropped files only the first is read.
                    void readFile(event.dataTransfer.files[0])
                  }}
                  className={clsx(
                    'flex w-full flex-col items-center gap-1 rounded-card border border-dashed px-4 py-8 text-center',
                    isDraggedOver ? 'border-accent bg-accent-muted' : 'border-line-strong hover:bg-hover',
                  )}
                >
                  {busy === 'read' ? <Spinner /> : <FileUp className="size-6 text-faint" />}
                  <span className="font-medium">{t('taskTransfer.drop')}</span>
                  <span className="text-sm text-tertiary">{t('taskTransfer.dropText')}</span>
                </button>
              ) : (
                <div className="space-y-4 rounded-card border border-line p-4">
                  <div className="flex items-center gap-3">
                    <PreviewIcon aria-hidden className="size-5 shrink-0 text-tertiary" />
                    <div className="min-w-0 flex-1">
                      <p title={preview.fileName} className="truncate font-medium">
                        {preview.fileName}
                      </p>
                      <p className="text-sm text-tertiary">{`${preview.format.toUpperCase()} · ${t('taskTransfer.checked')}`}</p>
                    </div>
                    <Button size="sm" variant="outline" disabled={busy !== null} onClick={startOver}>
                      {t('taskTransfer.again')}
                    </Button>
                  </div>
                  <CountList
                    counts={[
                      ...(['projects', 'tasks', 'subtasks', 'completed', 'dependencies', 'reminders'] as const).map(
                        (name) => [t(`taskTransfer.${name}`), preview[name]] as const,
                      ),
                      ...(preview.archive ? [[t('taskTransfer.pictures'), preview.attachments ?? 0] as const] : []),
                    ]}
                  />
                  {preview.archive && (preview.attachments ?? 0) > 0 && (
                    <p className="text-sm text-tertiary">{`${t('taskTransfer.pictures')}: ${formatBytes(preview.attachmentBytes)}`}</p>
                  )}
                  <fieldset>
                    <legend className="pb-1.5 text-secondary">{t('taskTransfer.duplicates')}</legend>
                    <SegmentedChoice
                      label={t('taskTransfer.duplicates')}
                      value={duplicateMode}
                      options={(['skip', 'append'] as const).map((value) => ({
                        value,
                        label: t(`taskTransfer.${value}`),
                      }))}
                      disabled={busy !== null}
                      onChange={setDuplicateMode}
                      className="w-fit"
                    />
                    {preview.archive && duplicateMode === 'skip' && (
                      <p className="pt-1.5 text-sm text-tertiary">{t('taskTransfer.skipPictures')}</p>
                    )}
                  </fieldset>
                  {preview.warnings.length > 0 && (
                    <ul className="space-y-0.5 text-sm text-warning">
                      {preview.warnings.map((warning) => (
                        <li key={warning}>{`• ${warning}`}</li>
                      ))}
                    </ul>
                  )}
                </div>
              )}
            </Section>
          )}
        </div>
      )}
      <TransferProgressBar progress={progress} />
      <ErrorLine text={error} className="mt-4" />
    </Dialog>
  )
}

interface SectionProps {
  title: string
  description: string
  /**
   * Hidden on narrow screens, so it should not carry information that is missing elsewhere.
   */
  badge?: string
  children: ReactNode
}

function Section({ title, description, badge, children }: SectionProps) {
  return (
    <section>
      <h3 className="flex items-center gap-2 font-medium">
        {title}
        {badge && <Badge className="max-md:hidden">{badge}</Badge>}
      </h3>
      <p className="pb-3 text-sm text-tertiary">{description}</p>
      {children}
    </section>
  )
}

/**
 * The label serves as the key, so labels within one list have to differ. The reversed column shows
 * the number above its label, while the markup keeps the term before its value, as a description
 * list requires.
 */
function CountList({ counts }: { counts: readonly (readonly [label: string, value: number])[] }) {
  return (
    <dl className="flex flex-wrap gap-x-7 gap-y-2">
      {counts.map(([label, value]) => (
        <div key={label} className="flex flex-col-reverse">
          <dt className="text-sm text-tertiary">{label}</dt>
          <dd className="font-semibold text-lg tabular-nums">{value}</dd>
        </div>
      ))}
    </dl>
  )
}

/**
 * Renders nothing between jobs or before the first report. A total of 0 hides the figures but
 * keeps the message and the bar; with current 3 and total 12 it shows "3/12". The polite live
 * region lets screen readers announce changes without interrupting.
 */
function TransferProgressBar({ progress }: { progress: TransferProgress | null }) {
  if (!progress) return null
  const { current, total, message } = progress
  return (
    <div aria-live="polite" className="mt-4">
      <p className="flex justify-between gap-3 text-sm text-tertiary">
        <span>{message}</span>
        {total > 0 && <span className="tabular-nums">{`${current}/${total}`}</span>}
      </p>
      <ProgressBar label={message} value={current} max={total} className="mt-1" />
    </div>
  )
}

/**
 * Sums up a finished import in one sentence, followed by the separate counts. At most ten warnings
 * are listed, with no note about further ones, and their text is the key, so it is expected to be
 * unique.
 */
function TaskImportResultView({ result }: { result: TaskImportResult }) {
  const { t } = useTranslation()
  // Adds up different kinds of records: 5 tasks, 1 project, 2 dependencies and 0 reminders give 8.
  const created = result.createdTasks + result.createdProjects + result.createdDependencies + result.createdReminders
  // Reused projects are left out of this sum and appear only in the list below.
  const skipped = result.skippedTasks + result.skippedDependencies + result.skippedReminders
  // Compares with undefined rather than testing for a truthy value, so an import that reports 0
  // restored pictures still shows its picture rows.
  const isArchive = result.importedAttachments !== undefined
  const summary = t('taskTransfer.newThereAlreadyAnd', {
    created,
    skipped,
    value: isArchive ? t('taskTransfer.picturesRestored', { count: result.importedAttachments }) : '',
  })
  return (
    <div className="space-y-4">
      <div>
        <h3 className="font-semibold text-md">{t('taskTransfer.done')}</h3>
        <p className="text-tertiary">{summary}</p>
      </div>
      <CountList
        counts={[
          [t('taskTransfer.newTasks'), result.createdTasks],
          [t('taskTransfer.skippedTasks'), result.skippedTasks],
          [t('taskTransfer.newProjects'), result.createdProjects],
          [t('taskTransfer.reusedProjects'), result.reusedProjects],
          [t('taskTransfer.newDependencies'), result.createdDependencies],
          [t('taskTransfer.skippedDependencies'), result.skippedDependencies],
          [t('taskTransfer.newReminders'), result.createdReminders],
          [t('taskTransfer.skippedReminders'), result.skippedReminders],
          ...(isArchive
            ? ([
                [t('taskTransfer.restoredPictures'), result.importedAttachments ?? 0],
                [t('taskTransfer.skippedPictures'), result.skippedAttachments ?? 0],
              ] as const)
            : []),
        ]}
      />
      {result.warnings.length > 0 && (
        <div className="rounded-card border border-line px-3 py-2">
          <h4 className="font-medium">{t('taskTransfer.hints')}</h4>
          <ul className="text-sm text-tertiary">
            {result.warnings.slice(0, 10).map((warning) => (
              <li key={warning}>{warning}</li>
            ))}
          </ul>
        </div>
      )}
    </div>
  )
}
