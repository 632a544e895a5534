import '../texts'
import clsx from 'clsx'
import { FileText, Upload, X } from 'lucide-react'
import { type DragEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { SiyuanImportAnswer } from '@/api/routes/transfer'
import { getCurrentWorkspace } from '@/api/session'
import {
  type ImportFileRecord,
  importNotes,
  MAX_PDF_SIZE,
  PDF_NO_TEXT_LAYER_FLAG,
  PDF_TOO_LARGE_FLAG,
  readMarkdownFiles,
  readMarkdownFromZipWithMeta,
} from '@/import/importService'
import { ImportProgressLine, ImportReport, useEndTold, useReloadNotes } from '@/import/parts'
import type { PdfImportError } from '@/import/records'
import { SiyuanProgressCard } from '@/import/siyuan/SiyuanProgressCard'
import { checkPickedZip } from '@/import/siyuan/siyuanProgress'
import { latest } from '@/lib/latest'
import type { TransferProgress } from '@/lib/transferProgress'
import { useAppValue } from '@/shell/store'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { IconButton } from '@/ui/IconButton'
import { Select } from '@/ui/Select'
import { switchWorkspace } from '@/workspace/workspaces'
import type { ScopeTarget } from '../dataScope'
import { formatDataSize } from '../formatDataSize'
import { type Message, Notice } from '../parts'
import { type ImportFormat, loadImportFormatPref, saveImportFormatPref } from './importMethods'
import { summarizeUnsupportedNodes } from './siyuanReport'

const accepted = '.md,.txt,.markdown,.html,.htm,.pdf,.zip,.png,.jpg,.jpeg,.gif,.webp,.svg,.bmp'

const sources = {
  'siyuan-sy': 'importSourceSiyuanSy',
  siyuan: 'importSourceSiyuanMarkdown',
  md: 'importSourceMarkdown',
  html: 'importSourceHtml',
  pdf: 'importSourcePdf',
  txt: 'importSourceTxt',
} as const

interface FileImportPanelProps {
  method: 'siyuan' | 'generic'
  target: ScopeTarget
}

/** Pick or drop files, see what was read, say where it goes, and import it. */
export function FileImportPanel({ method, target }: FileImportPanelProps) {
  const { t } = useTranslation()
  const notebooks = useAppValue((state) => state.notebooks)
  const reload = useReloadNotes()
  const tellEnd = useEndTold()
  const picker = useRef<HTMLInputElement>(null)
  const duplicateName = useId()
  const [format, setFormat] = useState(() => loadImportFormatPref(method))
  const [files, setFiles] = useState<ImportFileRecord[]>([])
  const [packageFile, setPackageFile] = useState<File | null>(null)
  const [isZip, setZip] = useState(false)
  const [match, setMatch] = useState('')
  const [report, setReport] = useState<readonly string[]>([])
  /** What did not come, or only in part. */
  const [lost, setLost] = useState<readonly string[]>([])
  const [failure, setFailure] = useState('')
  const [reading, setReading] = useState(false)
  const [isOver, setOver] = useState(false)
  const [notebookId, setNotebookId] = useState('')
  const [perFile, setPerFile] = useState(false)
  const [duplicates, setDuplicates] = useState<'merge' | 'unique'>('merge')
  const [progress, setProgress] = useState<TransferProgress | null>(null)
  const [importing, setImporting] = useState(false)
  const [done, setDone] = useState<number | null>(null)
  const [newest] = useState(latest)

  const isHere = target.workspaceId === getCurrentWorkspace()
  const selected = files.filter((file) => file.selected).length
  const isMarkdown = files.every((file) => !file.selected || /^(?:|md|markdown|siyuan)$/i.test(file.source))
  const hasFormat = method === 'siyuan' || (selected > 0 && isMarkdown)
  const isOff = target.isImportOff || target.workspaceId === ''

  const chooseFormat = (next: ImportFormat) => {
    setFormat(next)
    saveImportFormatPref(method, next)
  }

  const clear = () => {
    newest()
    setFiles([])
    setPackageFile(null)
    setZip(false)
    setMatch('')
    setReport([])
    setLost([])
    setFailure('')
    setProgress(null)
  }

  const list = (records: ImportFileRecord[]) => {
    setFiles(records)
    if (records.length === 0) {
      setFailure(t('fileImport.thereNoNotesTo'))
    }
  }

  const read = async (picked: readonly File[]) => {
    clear()
    const isNewest = newest()
    setReading(true)
    try {
      const found = picked.find((file) => /\.zip$/i.test(file.name))
      const zip = found && (await checkPickedZip(found, method === 'siyuan'))
      if (!isNewest()) return
      if (zip && method === 'siyuan' && /\.sy\.zip$/i.test(zip.name)) {
        chooseFormat('tiptap-json')
        setPackageFile(zip)
        const title = zip.name.replace(/\.zip$/i, '')
        setFiles([{ name: zip.name, title, size: zip.size, selected: true, source: 'siyuan-sy', read: async () => '' }])
        setReport([
          t('dataManager.siyuanServerImportReady', { size: Math.round(zip.size / 2 ** 20) }),
          t('dataManager.siyuanServerImportHint'),
        ])
      } else if (zip) {
        const { files: records, meta } = await readMarkdownFromZipWithMeta(zip)
        if (!isNewest()) return
        const known = isHere && notebooks.find(({ id }) => id === meta?.rootNotebookId)
        if (known) setNotebookId(known.id)
        if (known) setMatch(`✓ ${known.name}`)
        list(records)
        setPerFile(false)
      } else {
        const records = await readMarkdownFiles(picked)
        if (!isNewest()) return
        list(records)
        setPerFile(true)
      }
      setZip(zip !== undefined)
      const others = zip ? picked.length - 1 : 0
      if (zip && others > 0) {
        setFailure(t('fileImport.archiveReadByItself', { name: zip.name, others }))
      }
    } catch (error) {
      if (isNewest()) setFailure(reasonOf(error as PdfImportError))
    }
    if (isNewest()) setReading(false)
  }

  const reasonOf = ({ flag, fileName: file = '', message }: PdfImportError) => {
    if (flag === PDF_TOO_LARGE_FLAG)
      return t('dataManager.pdfTooLarge', { file, limit: Math.round(MAX_PDF_SIZE / 2 ** 20) })
    if (flag === PDF_NO_TEXT_LAYER_FLAG) return t('dataManager.pdfNoTextLayer', { file })
    return t('dataManager.importReadFailed', { error: message })
  }

  const show = (next: TransferProgress) => {
    setProgress(next)
    tellEnd(next.phase, next.message)
  }

  const importPackage = async (file: File): Promise<number> => {
    show({ phase: 'uploading', current: 0, total: 1, message: t('dataManager.uploadingProgress') })
    const answer: SiyuanImportAnswer = await api.importSiyuanPackage(file, {
      targetNotebookId: (isHere && notebookId) || undefined,
      workspaceId: target.workspaceId,
      contentFormat: format,
    })
    const { count, warnings = [], stats } = answer
    const nodes = summarizeUnsupportedNodes(stats?.unsupportedNodes)
    setReport([])
    setLost([
      ...warnings,
      ...(nodes
        ? [t('dataManager.siyuanUnsupportedNodesReport', { nodes }), t('dataManager.siyuanUnsupportedNodesHint')]
        : []),
    ])
    show({
      phase: 'done',
      current: count,
      total: count,
      message: t('dataManager.importSuccessCount', { count }),
    })
    return count
  }

  const start = async () => {
    setImporting(true)
    setProgress(null)
    setFailure('')
    setLost([])
    setDone(null)
    let count: number | null = null
    try {
      if (packageFile) count = await importPackage(packageFile)
      else {
        const into = isHere ? notebookId : ''
        const result = await importNotes(files, into || undefined, show, {
          perFileNotebook: perFile && into === '',
          duplicateStrategy: duplicates,
          workspaceId: target.workspaceId,
          targetContentFormat: hasFormat ? format : 'tiptap-json',
        })
        setLost(result.lost)
        // What is stored is not sent again by another try.
        if (!result.success) {
          const stored = new Set(result.stored)
          setFiles((list) => list.map((file) => (stored.has(file) ? { ...file, selected: false } : file)))
          if (stored.size > 0 && isHere) await reload()
        }
        count = result.success ? result.count : null
      }
    } catch (error) {
      const message = t('dataManager.importFailed', { error: (error as Error).message })
      show({ phase: 'error', current: 0, total: 1, message })
    }
    setImporting(false)
    if (count === null) return
    setDone(count)
    setFiles([])
    setPackageFile(null)
    if (isHere) await reload()
  }

  const toggle = (file: ImportFileRecord) =>
    setFiles(files.map((one) => (one === file ? { ...one, selected: !one.selected } : one)))
  const drop = (event: DragEvent) => {
    event.preventDefault()
    setOver(false)
    if (!isOff) void read([...event.dataTransfer.files])
  }
  const name = method === 'siyuan' ? 'siyuanImportPanel' : 'genericImportPanel'
  const result: Message | null =
    done === null
      ? null
      : {
          kind: 'ok',
          text: `${t('dataManager.importDoneTitle', { count: done })}\n${t('dataManager.importDoneTargetLabel')}${target.name}`,
        }

  return (
    <section className="flex flex-col gap-4">
      <header>
        <h4 className="font-semibold">{t(`dataManager.${name}Title`)}</h4>
        <p className="mt-0.5 text-sm text-tertiary">{t(`dataManager.${name}Desc`)}</p>
      </header>
      {hasFormat && (
        <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
          <span className="text-secondary">{t('dataManager.siyuanImportFormatLabel')}</span>
          {(['markdown', 'tiptap-json'] as const).map((one) => (
            <label key={one} className="flex items-center gap-1.5">
              <input
                type="radio"
                name={`${duplicateName}-format`}
                checked={format === one}
                onChange={() => chooseFormat(one)}
                className="accent-accent"
              />
              {t(`dataManager.siyuanImportFormat${one === 'markdown' ? 'Markdown' : 'RichText'}`)}
            </label>
          ))}
          <p className="w-full text-sm text-tertiary">
            {t(`dataManager.siyuanImportFormat${format === 'markdown' ? 'Markdown' : 'RichText'}Hint`)}
          </p>
        </div>
      )}
      {files.length === 0 && (
        <button
          type="button"
          disabled={isOff || reading}
          onClick={() => picker.current?.click()}
          onDragOver={(event) => {
            event.preventDefault()
            setOver(true)
          }}
          onDragLeave={() => setOver(false)}
          onDrop={drop}
          className={clsx(
            'flex flex-col items-center gap-1 rounded-card border border-strong border-dashed px-4 py-8 text-center hover:bg-hover disabled:opacity-50',
            isOver && 'border-accent bg-active',
          )}
        >
          <Upload aria-hidden className="mb-1 size-5 text-tertiary" />
          <span className="font-medium">
            {t(`dataManager.${method === 'siyuan' ? 'chooseSiyuanExport' : 'dropFilesHere'}`)}
          </span>
          <span className="text-sm text-tertiary">
            {t(`dataManager.${method === 'siyuan' ? 'siyuanImportSupportedHint' : 'supportedFiles'}`)}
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
          if (picked.length > 0) void read(picked)
        }}
      />
      {failure && <Notice message={{ kind: 'error', text: failure }} />}
      {report.length > 0 && (
        <Notice message={{ kind: 'info', text: [t('dataManager.siyuanImportReportTitle'), ...report].join('\n') }} />
      )}
      {files.length > 0 && (
        <>
          <div className="flex items-center gap-3">
            <Checkbox
              checked={selected === files.length ? true : selected > 0 ? 'indeterminate' : false}
              onCheckedChange={() => setFiles(files.map((file) => ({ ...file, selected: selected !== files.length })))}
              label={t(`dataManager.${selected === files.length ? 'deselectAll' : 'selectAll'}`)}
            />
            <span className="flex-1 text-sm text-tertiary tabular-nums">
              {t('dataManager.selectedCount', { selected, total: files.length })}
            </span>
            <IconButton label={t('common.cancel')} disabled={importing} onClick={clear}>
              <X />
            </IconButton>
          </div>
          <ul className="max-h-64 divide-y divide-line overflow-y-auto rounded-card border border-line">
            {files.slice(0, 500).map((file) => (
              <li key={file.name} className="flex items-center gap-3 px-3 py-1.5">
                <Checkbox aria-label={file.title} checked={file.selected} onCheckedChange={() => toggle(file)} />
                <FileText aria-hidden className="size-4 shrink-0 text-tertiary" />
                <span className="min-w-0 flex-1">
                  <span className="block truncate">{file.title}</span>
                  {file.notebookPath && (
                    <span className="block truncate text-tertiary text-xs">{file.notebookPath.join(' / ')}</span>
                  )}
                </span>
                <Badge>
                  {t(`dataManager.${sources[file.source as keyof typeof sources] ?? 'importSourceGeneric'}`)}
                </Badge>
                <span className="w-16 text-right text-sm text-tertiary tabular-nums">{formatDataSize(file.size)}</span>
              </li>
            ))}
          </ul>
          {files.length > 500 && <p className="text-sm text-tertiary">+{files.length - 500}</p>}
          <div className="flex flex-wrap items-center gap-3">
            <span className="text-secondary">{t('dataManager.importToNotebook')}</span>
            <Select
              aria-label={t('dataManager.importToNotebook')}
              value={isHere ? notebookId : ''}
              disabled={!isHere}
              onValueChange={setNotebookId}
              options={[
                { value: '', label: t('dataManager.autoCreateNotebook') },
                ...(isHere ? notebooks.map(({ id, name: title }) => ({ value: id, label: title })) : []),
              ]}
              className="max-w-72"
            />
            {match && <span className="text-sm text-success">{match}</span>}
          </div>
          {!isZip && notebookId === '' && (
            <div>
              <Checkbox checked={perFile} onCheckedChange={setPerFile} label={t('dataManager.perFileNotebook')} />
              {perFile && (
                <div className="mt-2 flex flex-wrap gap-4 pl-6">
                  {(['merge', 'unique'] as const).map((one) => (
                    <label key={one} className="flex items-center gap-1.5 text-secondary">
                      <input
                        type="radio"
                        name={duplicateName}
                        checked={duplicates === one}
                        onChange={() => setDuplicates(one)}
                        className="accent-accent"
                      />
                      {t(`dataManager.${one === 'merge' ? 'duplicateMerge' : 'duplicateUnique'}`)}
                    </label>
                  ))}
                </div>
              )}
            </div>
          )}
          <Button busy={importing} disabled={selected === 0 || isOff} onClick={start} className="self-start">
            {importing ? t('dataManager.importing') : t('dataManager.importButton', { count: selected })}
          </Button>
        </>
      )}
      {progress && progress.phase === 'uploading' && <ImportProgressLine progress={progress} />}
      {progress?.phase === 'error' && <Notice message={{ kind: 'error', text: progress.message }} />}
      {result && (
        <div className="flex items-start gap-2">
          <div className="min-w-0 flex-1">
            <Notice message={result} />
          </div>
          {!isHere && (
            <Button variant="outline" onClick={() => void switchWorkspace(target.workspaceId)}>
              {t('dataManager.importDoneSwitch')}
            </Button>
          )}
          <IconButton label={t('common.close')} onClick={() => setDone(null)}>
            <X />
          </IconButton>
        </div>
      )}
      <ImportReport lines={lost} />
      <SiyuanProgressCard />
    </section>
  )
}
