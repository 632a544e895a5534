import clsx from 'clsx'
import { Upload, X } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getCurrentWorkspace } from '@/api/session'
import { type ImportProgress, ImportProgressLine, ImportReport } from '@/import/parts'
import { SiyuanProgressCard } from '@/import/siyuan/SiyuanProgressCard'
import { useObservableValue } from '@/lib/observableValue'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { Radio } from '@/ui/Radio'
import { switchWorkspace } from '@/workspace/workspaces'
import type { ScopeTarget } from '../dataScope'
import { Notice } from '../parts'
import { type ImportFormat, loadImportFormatPref, saveImportFormatPref } from './importMethods'
import { ImportPlace, PickedFilesList } from './PickedFilesList'
import { useFileImport } from './useFileImport'
import { usePickedFiles } from './usePickedFiles'
import '../texts'

interface FileImportPanelProps {
  method: 'siyuan' | 'generic'
  target: ScopeTarget
}

const accepted = '.md,.txt,.markdown,.html,.htm,.pdf,.zip,.png,.jpg,.jpeg,.gif,.webp,.svg,.bmp'

export function FileImportPanel({ method, target }: FileImportPanelProps) {
  const { t } = useTranslation()
  const [format, setFormat] = useState(() => loadImportFormatPref(method))
  const [duplicates, setDuplicates] = useState<'merge' | 'unique'>('merge')
  const isHere = target.workspaceId === getCurrentWorkspace()
  const isOff = target.isImportOff || target.workspaceId === ''

  const chooseFormat = (next: ImportFormat) => {
    setFormat(next)
    saveImportFormatPref(method, next)
  }

  const picked = usePickedFiles({ method, isHere, onFormat: chooseFormat })
  const { files, report, error } = picked
  const chosen = files.filter(({ selected }) => selected)
  const isMarkdown = chosen.every(({ source }) => /^(?:|md|markdown|siyuan)$/i.test(source))
  const hasFormat = method === 'siyuan' || (chosen.length > 0 && isMarkdown)
  const run = useFileImport({
    picked,
    target,
    isHere,
    format: hasFormat ? format : 'tiptap-json',
    duplicateStrategy: duplicates,
  })
  const { progress, isImporting } = run

  const read = (list: readonly File[]) => {
    run.clear()
    void picked.read(list)
  }

  const clear = () => {
    run.clear()
    picked.clear()
  }

  /** Shown above the button that was pressed, since the space below it may be out of view. */
  const outcome = (
    <>
      <ImportState progress={progress} />
      {run.done !== null && <ImportDone count={run.done} target={target} isHere={isHere} onClose={run.dismiss} />}
      <ImportReport lines={run.lost} />
    </>
  )

  const name = method === 'siyuan' ? 'siyuanImportPanel' : 'genericImportPanel'
  return (
    <section className="flex flex-col gap-4">
      <header>
        <h4 className="font-semibold">{t(`dataManager.${name}Title`)}</h4>
        <p className="mt-0.5 text-sm text-tertiary">{t(`dataManager.${name}Desc`)}</p>
      </header>
      {hasFormat && <FormatChoice format={format} onChange={chooseFormat} />}
      {error && <Notice message={{ kind: 'error', text: error }} />}
      {files.length === 0 && outcome}
      <FilePicker
        method={method}
        isShown={files.length === 0}
        isOff={isOff}
        isReading={picked.isReading}
        onFiles={read}
      />
      {report.length > 0 && (
        <Notice message={{ kind: 'info', text: [t('dataManager.siyuanImportReportTitle'), ...report].join('\n') }} />
      )}
      {files.length > 0 && (
        <>
          <PickedFilesList files={files} isImporting={isImporting} onChange={picked.setFiles} onClear={clear} />
          <ImportPlace picked={picked} isHere={isHere} duplicates={duplicates} onDuplicates={setDuplicates} />
          {outcome}
          <Button busy={isImporting} disabled={chosen.length === 0 || isOff} onClick={run.start} className="self-start">
            {isImporting ? t('dataManager.importing') : t('dataManager.importButton', { count: chosen.length })}
          </Button>
        </>
      )}
      <SiyuanProgressCard />
    </section>
  )
}

function ImportState({ progress }: { progress: ImportProgress }) {
  const now = useObservableValue(progress)
  if (now?.phase === 'uploading') return <ImportProgressLine progress={progress} />
  return now?.phase === 'error' ? <Notice message={{ kind: 'error', text: now.message }} /> : null
}

function FormatChoice({ format, onChange }: { format: ImportFormat; onChange(format: ImportFormat): void }) {
  const { t } = useTranslation()
  const radioName = useId()
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
      <span className="text-secondary">{t('dataManager.siyuanImportFormatLabel')}</span>
      {(['markdown', 'tiptap-json'] as const).map((one) => (
        <Radio
          key={one}
          name={radioName}
          checked={format === one}
          onChoose={() => onChange(one)}
          label={t(
            one === 'markdown' ? 'dataManager.siyuanImportFormatMarkdown' : 'dataManager.siyuanImportFormatRichText',
          )}
        />
      ))}
      <p className="w-full text-sm text-tertiary">
        {t(
          format === 'markdown'
            ? 'dataManager.siyuanImportFormatMarkdownHint'
            : 'dataManager.siyuanImportFormatRichTextHint',
        )}
      </p>
    </div>
  )
}

interface FilePickerProps {
  method: FileImportPanelProps['method']
  isShown: boolean
  isOff: boolean
  isReading: boolean
  onFiles(files: readonly File[]): void
}

function FilePicker({ method, isShown, isOff, isReading, onFiles }: FilePickerProps) {
  const { t } = useTranslation()
  const picker = useRef<HTMLInputElement>(null)
  const [isOver, setOver] = useState(false)
  const isSiyuan = method === 'siyuan'
  return (
    <>
      {isShown && (
        <button
          type="button"
          disabled={isOff || isReading}
          onClick={() => picker.current?.click()}
          onDragOver={(event) => {
            event.preventDefault()
            setOver(true)
          }}
          onDragLeave={() => setOver(false)}
          onDrop={(event) => {
            event.preventDefault()
            setOver(false)
            if (!isOff) onFiles([...event.dataTransfer.files])
          }}
          className={clsx(
            'flex flex-col items-center gap-1 rounded-card border border-strong border-dashed px-4 py-8 text-center hover:bg-hover disabled:opacity-50',
            isOver && 'border-accent bg-active',
          )}
        >
          <Upload className="mb-1 size-5 text-tertiary" />
          <span className="font-medium">
            {t(isSiyuan ? 'dataManager.chooseSiyuanExport' : 'dataManager.dropFilesHere')}
          </span>
          <span className="text-sm text-tertiary">
            {t(isSiyuan ? 'dataManager.siyuanImportSupportedHint' : 'dataManager.supportedFiles')}
          </span>
        </button>
      )}
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        accept={accepted}
        onChange={(event) => {
          const picked = [...(event.target.files ?? [])]
          event.target.value = ''
          if (picked.length > 0) onFiles(picked)
        }}
      />
    </>
  )
}

interface ImportDoneProps {
  count: number
  target: ScopeTarget
  isHere: boolean
  onClose(): void
}

function ImportDone({ count, target, isHere, onClose }: ImportDoneProps) {
  const { t } = useTranslation()
  const text = `${t('dataManager.importDoneTitle', { count })}\n${t('dataManager.importDoneTargetLabel')}${target.name}`
  return (
    <div className="flex items-start gap-2">
      <div className="min-w-0 flex-1">
        <Notice message={{ kind: 'success', text }} />
      </div>
      {!isHere && (
        <Button variant="outline" onClick={() => void switchWorkspace(target.workspaceId)}>
          {t('dataManager.importDoneSwitch')}
        </Button>
      )}
      <IconButton label={t('common.close')} onClick={onClose}>
        <X />
      </IconButton>
    </div>
  )
}
