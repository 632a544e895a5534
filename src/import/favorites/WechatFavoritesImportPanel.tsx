/*
 * Takes a ZIP archive of favorites, shows what it contains and imports it with the chosen options.
 * Picking a file resets the options and starts scan, whose report is kept as the preview. Options
 * edits the shared config on the basis of that preview, and run sends the same file again with
 * this config and keeps the final report for Result. The phase and the presence of file, preview
 * and report decide what is shown: the import can start only with a file and a preview, without a
 * report and while nothing is running.
 */
import clsx from 'clsx'
import { FileArchive } from 'lucide-react'
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  importWechatFavoritesPackage,
  type WechatImportConfig,
  type WechatImportItem,
  type WechatImportReport,
} from '@/api/favoritesImport'
import { messageOf } from '@/lib/errors'
import { formatArchiveSize } from '@/lib/formatBytes'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { TextField, WarningLine } from '@/ui/Field'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { HelpBox, HelpSteps } from '../HelpBox'
import {
  FilePickerButton,
  ImportPanel,
  ImportProgressLine,
  ImportReport,
  ImportStatistics,
  ImportStatusLine,
  useEndNotification,
  useImportProgress,
  useReloadNotes,
} from '../importPanelParts'
import { confirmBeforeUnload } from '../importRun'
import { typeTexts } from './texts'
import './texts'

/**
 * The values are also the ends of text keys, so a new strategy needs a text under the same name.
 */
const strategies = ['skip', 'update', 'duplicate'] as const
/**
 * Maps boolean fields of the config to the ends of their text keys: the box for groupByYear is
 * labelled by favoritesImport.byYear.
 */
const switches = { groupByYear: 'byYear', preserveTags: 'tags', continueOnMissingMedia: 'missingMedia' } as const

/** Uploads the package twice: first for a preview, then for the import. */
export function WechatFavoritesImportPanel() {
  const { t } = useTranslation()
  const reload = useReloadNotes()
  const notifyEnd = useEndNotification()
  const [phase, setPhase] = useState<'idle' | 'scanning' | 'ready' | 'importing' | 'done' | 'failed'>('idle')
  const [message, setMessage] = useState('')
  const [file, setFile] = useState<File | null>(null)
  // The initializer runs once, so the default name keeps the language of the first render until a
  // file is picked.
  const [config, setConfig] = useState(() => createDefaultConfig(t('favoritesImport.rootDefault')))
  const [preview, setPreview] = useState<WechatImportReport | null>(null)
  const [report, setReport] = useState<WechatImportReport | null>(null)
  const [progress, setProgress] = useImportProgress()

  // Changes phase and message together and tells the notification hook, so that the three don't
  // drift apart.
  const showStatus = (next: typeof phase, text: string) => {
    setPhase(next)
    setMessage(text)
    notifyEnd(next, text)
  }

  // Takes the config as a parameter because pick calls this right after setConfig, when the config
  // of this render is still the old one.
  const scan = async (picked: File, scanConfig: WechatImportConfig) => {
    showStatus('scanning', t('favoritesImport.scanning'))
    // Without this, the report of an earlier import would stay visible and keep the options
    // disabled.
    setReport(null)
    try {
      const next = await importWechatFavoritesPackage(picked, scanConfig, true)
      const { total } = next.counts
      const { types = {}, mediaAvailable: available, mediaReferences: references } = next.stats
      setPreview(next)
      // An empty selection means that nothing has been chosen yet, so the types found are all
      // selected: with { a: 5, b: 2 } it becomes ['a', 'b']. A later scan keeps a selection that
      // isn't empty, and fills it again if the user has cleared it.
      if (scanConfig.selectedTypes.length === 0) setConfig({ ...scanConfig, selectedTypes: Object.keys(types) })
      showStatus('ready', t('favoritesImport.found', { total, available, references }))
    } catch (error) {
      // Without a preview the options and the start button disappear. The file stays, so the user
      // can still start over.
      setPreview(null)
      showStatus('failed', messageOf(error))
    }
  }

  const pick = (picked: File) => {
    // One object serves both the state and the scan, so the scan uses exactly the options that are
    // shown. Choices made for an earlier file aren't carried over.
    const defaultConfig = createDefaultConfig(t('favoritesImport.rootDefault'))
    setFile(picked)
    setConfig(defaultConfig)
    setPreview(null)
    void scan(picked, defaultConfig)
  }

  const run = async (picked: File) => {
    showStatus('importing', t('favoritesImport.importing'))
    setReport(null)
    try {
      // The third argument is false here and true in scan, which makes this the call that really
      // imports. Progress is reported only for this one.
      const next = await confirmBeforeUnload(() => importWechatFavoritesPackage(picked, config, false, setProgress))
      const { failed = 0, partial = 0 } = next.counts
      setReport(next)
      // Items that failed make the phase 'failed', while partial ones change just the text. With
      // failed = 0 and partial = 2 the phase is 'done' with the text for a partial import; with
      // failed = 1 the same text appears as a failure.
      showStatus(
        failed > 0 ? 'failed' : 'done',
        t(failed + partial > 0 ? 'favoritesImport.doneInPart' : 'favoritesImport.done'),
      )
      // Also runs if some items failed, since others may have been stored.
      await reload()
    } catch (error) {
      // No report is set in this case, so the preview and the start button come back and the
      // import can be tried again with the same options.
      showStatus('failed', messageOf(error))
    }
    // Stands after the try block so that the progress is cleared after success and failure alike;
    // otherwise the next import would begin with the old value.
    setProgress(null)
  }

  // Leaves the config alone, because pick replaces it. The phase 'idle' brings back the guide and
  // the file picker.
  const startOver = () => {
    setFile(null)
    setPreview(null)
    setReport(null)
    showStatus('idle', '')
  }

  // While this is true, the buttons to start over, scan again and import are hidden, so no second
  // request can be started from them and the file can't be cleared under a running one.
  const isBusy = phase === 'scanning' || phase === 'importing'
  return (
    <ImportPanel title={t('favoritesImport.title')} text={t('favoritesImport.description')}>
      <Badge className="self-start">{t('favoritesImport.scope')}</Badge>
      {phase === 'idle' && (
        <>
          <HelpBox title={t('favoritesImport.guide')} open>
            <HelpSteps
              title={t('favoritesImport.guideText')}
              steps={[
                t('favoritesImport.step1'),
                t('favoritesImport.step2'),
                t('favoritesImport.step3'),
                t('favoritesImport.step4'),
              ]}
            />
            <p className="text-warning">{t('favoritesImport.notice')}</p>
          </HelpBox>
          <div>
            <FilePickerButton
              label={t('favoritesImport.pick')}
              icon={<FileArchive />}
              accept=".zip,application/zip"
              onPick={([picked]) => picked && pick(picked)}
            />
          </div>
        </>
      )}
      {file && (
        <p className="flex items-center gap-3">
          <span className="min-w-0 flex-1 truncate">
            {file.name} <span className="text-tertiary">{formatArchiveSize(file.size)}</span>
          </span>
          {!isBusy && (
            <Button size="sm" variant="outline" onClick={startOver}>
              {t('favoritesImport.startOver')}
            </Button>
          )}
        </p>
      )}
      {preview && phase !== 'scanning' && (
        <Options preview={preview} config={config} onChange={setConfig} disabled={phase === 'importing' || !!report} />
      )}
      {message && <ImportStatusLine text={message} busy={isBusy} done={phase === 'done'} failed={phase === 'failed'} />}
      {phase === 'importing' && <ImportProgressLine progress={progress} />}
      {file && preview && !report && !isBusy && (
        <div className="flex gap-2">
          <Button variant="outline" onClick={() => void scan(file, config)}>
            {t('favoritesImport.scanAgain')}
          </Button>
          <Button disabled={config.selectedTypes.length === 0} onClick={() => void run(file)}>
            {t('favoritesImport.start')}
          </Button>
        </div>
      )}
      {report && <Result report={report} />}
    </ImportPanel>
  )
}

/**
 * The name is passed in because it is translated. The empty selectedTypes makes the first scan
 * select the types that it finds.
 */
function createDefaultConfig(rootNotebookName: string): WechatImportConfig {
  return {
    rootNotebookName,
    groupByYear: true,
    preserveTags: true,
    continueOnMissingMedia: true,
    duplicateStrategy: 'skip',
    selectedTypes: [],
  }
}

interface OptionsProps {
  preview: WechatImportReport
  config: WechatImportConfig
  /**
   * Receives the complete config, not just the changed fields.
   */
  onChange(config: WechatImportConfig): void
  disabled: boolean
}

/**
 * Shows the figures of the preview and the controls for the config. It keeps no state of its own:
 * each control hands a new config to the parent, which passes it back down.
 */
function Options({ preview: { counts, stats, warnings }, config, onChange, disabled }: OptionsProps) {
  const { t } = useTranslation()
  // A prefix for the ids of the checkboxes, so that labels find their boxes even if the panel is
  // on the page twice.
  const id = useId()
  // Copies the config instead of changing it, so React sees a new object and the other fields
  // survive.
  const change = (fields: Partial<WechatImportConfig>) => onChange({ ...config, ...fields })
  // The most frequent type comes first: { a: 2, b: 5 } is shown as b, a.
  const types = Object.entries(stats.types ?? {}).sort(([, one], [, other]) => other - one)
  // A type without a text of its own is shown under its raw name, so it can still be selected.
  const typeLabelOf = (type: string) => (type in typeTexts ? t(typeTexts[type as keyof typeof typeTexts]) : type)
  const { selectedTypes } = config
  return (
    <>
      <ImportStatistics
        items={[
          [t('favoritesImport.favorites'), counts.total ?? 0],
          [t('favoritesImport.localMedia'), `${stats.mediaAvailable ?? 0}/${stats.mediaReferences ?? 0}`],
          [t('favoritesImport.existing'), counts.duplicateExisting ?? 0],
          [t('favoritesImport.mediaSize'), formatArchiveSize(stats.mediaBytes ?? 0)],
        ]}
      />
      <div className="grid gap-4 sm:grid-cols-2">
        <TextField
          label={t('favoritesImport.rootName')}
          value={config.rootNotebookName}
          maxLength={60}
          disabled={disabled}
          onChange={(rootNotebookName) => change({ rootNotebookName })}
        />
        <div>
          <p className="mb-1 text-secondary">{t('favoritesImport.duplicates')}</p>
          <SegmentedChoice
            label={t('favoritesImport.duplicates')}
            value={config.duplicateStrategy}
            options={strategies.map((value) => ({ value, label: t(`favoritesImport.${value}`) }))}
            disabled={disabled}
            onChange={(duplicateStrategy) => change({ duplicateStrategy })}
            className="w-fit"
          />
        </div>
      </div>
      <div className="flex flex-col gap-2">
        {(Object.keys(switches) as (keyof typeof switches)[]).map((name) => (
          <label key={name} htmlFor={`${id}-${name}`} className="flex items-center gap-2">
            <Checkbox
              id={`${id}-${name}`}
              checked={config[name]}
              disabled={disabled}
              onCheckedChange={(isOn) => change({ [name]: !!isOn })}
            />
            {t(`favoritesImport.${switches[name]}`)}
          </label>
        ))}
      </div>
      {types.length > 0 && (
        <fieldset disabled={disabled}>
          <legend className="mb-1.5 text-secondary">{t('favoritesImport.types')}</legend>
          <div className="flex flex-wrap gap-1.5">
            {types.map(([type, count]) => {
              const isChosen = selectedTypes.includes(type)
              // A click removes a chosen type or adds a missing one at the end. If the last one is
              // removed, the list is empty and the parent disables the start button.
              const next = isChosen ? selectedTypes.filter((one) => one !== type) : [...selectedTypes, type]
              return (
                <button
                  key={type}
                  type="button"
                  aria-pressed={isChosen}
                  onClick={() => change({ selectedTypes: next })}
                  className={clsx(
                    'h-7 rounded-full border px-3 text-sm disabled:opacity-50',
                    isChosen
                      ? 'border-accent bg-active text-accent-strong'
                      : 'border-line text-tertiary hover:bg-hover',
                  )}
                >
                  {isChosen && '✓ '}
                  {typeLabelOf(type)} {count}
                </button>
              )
            })}
          </div>
        </fieldset>
      )}
      {(warnings.length > 0 || (stats.mediaMissing ?? 0) > 0) && (
        <WarningLine>
          <p>{t('favoritesImport.missing', { missing: stats.mediaMissing })}</p>
          {warnings.slice(0, 3).map((warning) => (
            <p key={warning}>• {warning}</p>
          ))}
        </WarningLine>
      )}
    </>
  )
}

/**
 * Shows the counts of the finished import, with 0 for those the report lacks. Below them come the
 * general warnings, then the lines of single items that had problems.
 */
function Result({ report: { counts, warnings, items } }: { report: WechatImportReport }) {
  const { t } = useTranslation()
  return (
    <section aria-label={t('favoritesImport.report')} className="flex flex-col gap-3">
      <h4 className="font-semibold">{t('favoritesImport.report')}</h4>
      <ImportStatistics
        items={[
          [t('favoritesImport.created'), counts.imported ?? 0],
          [t('favoritesImport.updated'), counts.updated ?? 0],
          [t('favoritesImport.skipped'), counts.skipped ?? 0],
          [t('favoritesImport.partial'), counts.partial ?? 0],
          [t('favoritesImport.failed'), counts.failed ?? 0],
          [t('favoritesImport.files'), counts.attachments ?? 0],
        ]}
      />
      <ImportReport lines={[...warnings, ...items.flatMap(reportLinesOf)]} />
    </section>
  )
}

/**
 * Returns a list so that flatMap can drop items without problems, which give an empty one. An item
 * A without an error but with the warnings x and y gives the single line 'A · x · y'; the filter
 * removes a missing title or error, so no separator is left over.
 */
function reportLinesOf({ title, error, warnings = [] }: WechatImportItem): string[] {
  return error || warnings.length > 0 ? [[title, error, ...warnings].filter(Boolean).join(' · ')] : []
}
