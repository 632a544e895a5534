import clsx from 'clsx'
import { FileArchive, FolderOpen } from 'lucide-react'
import { useEffect, useState } from 'react'
import { inlineText, useInlineTexts } from '@/i18n/inlineTexts'
import { latest } from '@/lib/latest'
import { Button } from '@/ui/Button'
import { TextField } from '@/ui/Field'
import { comparePaths, formatImportFileSize, messageOf } from '../importRun'
import {
  FilePickerButton,
  ImportFigures,
  ImportPanel,
  ImportProgressLine,
  ImportReport,
  ImportRows,
  type ImportStatus,
  ImportStatusLine,
  useImportProgress,
  useReloadNotes,
} from '../parts'
import { importedText, importObsidianVault, type VaultImportResult, type VaultNoteFormat } from './importVault'
import { readVaultZip, scanVaultFolder, type VaultEntry, type VaultScan } from './scanVault'

const formatKey = 'sorna-import-format:obsidian'

const texts = {
  title: ['Obsidian Vault 导入', 'Import an Obsidian vault'],
  description: [
    '保留目录层级，并迁移图片、视频、音频、PDF 和其他本地附件。',
    'Keeps the folders, and brings pictures, videos, sounds, PDFs and other files along.',
  ],
  pickFolder: ['选择 Vault 文件夹', 'Choose the vault’s folder'],
  pickZip: ['选择 Vault ZIP', 'Choose a ZIP file'],
  scanningFolder: ['正在扫描 Obsidian Vault…', 'Looking through the vault…'],
  readingZip: ['正在读取 Obsidian ZIP…', 'Reading the ZIP file…'],
  back: ['返回重新选择', 'Choose again'],
  rootName: ['最外层笔记本名称', 'Name of the outermost folder'],
  format: ['导入后笔记格式', 'Notes become'],
  markdown: ['Markdown（推荐）', 'Markdown (recommended)'],
  richText: ['富文本', 'Rich text'],
  markdownHint: [
    '保留原始 Markdown、Frontmatter 和链接语法，附件地址会自动迁移。',
    'The text stays as it was written; only the addresses of files change.',
  ],
  richTextHint: [
    '转换为可视化编辑格式；部分 Obsidian 专有语法可能降级。',
    'For visual editing. Some of what only Obsidian knows becomes plain text.',
  ],
  notes: ['笔记', 'Notes'],
  folders: ['目录', 'Folders'],
  attachments: ['附件', 'Files'],
  images: ['图片', 'Pictures'],
  media: ['视频 / PDF', 'Videos / PDFs'],
  size: ['总大小', 'Size'],
  selectAll: ['全选笔记', 'Select all'],
  selectNone: ['取消全选', 'Select none'],
  empty: ['没有找到 Markdown 笔记', 'No Markdown notes were found'],
  importing: ['正在导入 Obsidian Vault…', 'Importing the vault…'],
  again: ['重新选择', 'Choose again'],
  busy: ['正在导入', 'Importing'],
  finished: ['导入完成', 'Imported'],
  failed: ['导入失败', 'The import failed'],
} as const

export function loadObsidianImportFormat(): VaultNoteFormat {
  try {
    return localStorage.getItem(formatKey) === 'tiptap-json' ? 'tiptap-json' : 'markdown'
  } catch {
    return 'markdown'
  }
}

export function ObsidianImportPanel() {
  const { text } = useInlineTexts(texts)
  const reload = useReloadNotes()
  const [ask] = useState(latest)
  const [status, setStatus] = useState<ImportStatus>('idle')
  const [scan, setScan] = useState<VaultScan | null>(null)
  const [rootName, setRootName] = useState('')
  const [message, setMessage] = useState('')
  const [progress, setProgress] = useImportProgress()
  const [result, setResult] = useState<VaultImportResult | null>(null)
  const [format, setFormat] = useState(loadObsidianImportFormat)

  useEffect(() => {
    try {
      localStorage.setItem(formatKey, format)
    } catch {
      // The choice holds for this page only.
    }
  }, [format])

  const read = async (saying: string, look: () => VaultScan | Promise<VaultScan>) => {
    const isLatest = ask()
    setStatus('scanning')
    setMessage(saying)
    try {
      // The page shows that it works before thousands of names keep it busy.
      await new Promise((resolve) => setTimeout(resolve))
      const found = await look()
      if (!isLatest()) return
      const { notes, folders, attachments } = found.stats
      setScan({ ...found, entries: found.entries.sort((a, b) => comparePaths(a.vaultPath, b.vaultPath)) })
      setRootName(found.rootFolderName)
      setResult(null)
      setStatus('ready')
      setMessage(
        inlineText([
          `扫描完成：${notes} 篇笔记、${folders} 个目录、${attachments} 个附件`,
          `Found notes: ${notes}, folders: ${folders}, files: ${attachments}`,
        ]),
      )
    } catch (error) {
      if (!isLatest()) return
      setStatus('error')
      setMessage(messageOf(error))
    }
  }

  const reset = () => {
    ask()
    setStatus('idle')
    setScan(null)
    setRootName('')
    setMessage('')
    setProgress(null)
    setResult(null)
  }

  const select = (choose: (entry: VaultEntry) => boolean) =>
    setScan(
      (current) =>
        current && {
          ...current,
          entries: current.entries.map((entry) =>
            entry.kind === 'note' && entry.selected !== choose(entry) ? { ...entry, selected: !entry.selected } : entry,
          ),
        },
    )

  const start = async (chosen: VaultScan) => {
    setStatus('importing')
    setResult(null)
    setProgress(null)
    setMessage(text('importing'))
    try {
      const earlier = result ?? undefined
      const options = { rootName, contentFormat: format, onProgress: setProgress, earlier }
      const imported = await importObsidianVault(chosen, options)
      const { noteCount, errors } = imported
      setResult(imported)
      setStatus(errors.length > 0 ? 'error' : 'done')
      setMessage(
        errors.length > 0
          ? inlineText([
              `已导入 ${noteCount} 篇，存在 ${errors.length} 条错误`,
              `Notes imported: ${noteCount}, errors: ${errors.length}`,
            ])
          : importedText(imported),
      )
      if (errors.length > 0) {
        // Another try sends only what is missing.
        const stored = new Set(imported.stored)
        select((entry) => entry.selected && !stored.has(entry.vaultPath))
      }
      await reload()
    } catch (error) {
      setStatus('error')
      setMessage(messageOf(error) || text('failed'))
    }
  }

  return (
    <ImportPanel title={text('title')} text={text('description')}>
      {status === 'idle' && (
        <div className="flex flex-wrap gap-2">
          <FilePickerButton
            label={text('pickFolder')}
            icon={<FolderOpen />}
            onPick={(files) => read(text('scanningFolder'), () => scanVaultFolder(files))}
          />
          <FilePickerButton
            label={text('pickZip')}
            icon={<FileArchive />}
            accept=".zip,application/zip"
            variant="outline"
            onPick={([file]) => read(text('readingZip'), () => readVaultZip(file))}
          />
        </div>
      )}
      {status === 'scanning' && <ImportStatusLine busy text={message} />}
      {status === 'error' && !scan && (
        <>
          <ImportStatusLine failed text={message} />
          <Button variant="ghost" className="self-start" onClick={reset}>
            {text('back')}
          </Button>
        </>
      )}
      {status !== 'idle' && status !== 'scanning' && scan && editor(scan)}
    </ImportPanel>
  )

  function editor(chosen: VaultScan) {
    const isBusy = status === 'importing'
    const notes = chosen.entries.filter(({ kind }) => kind === 'note')
    const count = notes.filter(({ selected }) => selected).length
    const isAll = count === notes.length
    const { stats } = chosen
    const { errors = [], warnings = [], missingReferences = [], ambiguousReferences = [] } = result ?? {}
    const lines = [...errors, ...warnings, ...missingReferences, ...ambiguousReferences]
    return (
      <>
        <TextField label={text('rootName')} value={rootName} disabled={isBusy} onChange={setRootName} />
        <FormatChoice value={format} disabled={isBusy} onChange={setFormat} />
        <ImportFigures
          items={[
            [text('notes'), stats.notes],
            [text('folders'), stats.folders],
            [text('attachments'), stats.attachments],
            [text('images'), stats.images],
            [text('media'), stats.videos + stats.pdfs],
            [text('size'), formatImportFileSize(stats.totalBytes)],
          ]}
        />
        <div>
          <div className="mb-1.5 flex items-center justify-between gap-3">
            <Button variant="ghost" size="sm" className="-ml-2" onClick={() => select(() => !isAll)}>
              {text(isAll ? 'selectNone' : 'selectAll')}
            </Button>
            <span className="text-sm text-tertiary tabular-nums">
              {count} / {notes.length}
            </span>
          </div>
          <ImportRows
            label={text('notes')}
            empty={text('empty')}
            disabled={isBusy}
            onToggle={(path) => select((entry) => entry.selected !== (entry.vaultPath === path))}
            rows={notes.map((entry) => ({
              ...{ id: entry.vaultPath, name: entry.fileName, place: entry.vaultPath },
              ...{ size: formatImportFileSize(entry.size), selected: entry.selected },
            }))}
          />
        </div>
        {isBusy && progress && <ImportProgressLine progress={progress} />}
        {message && (
          <ImportStatusLine text={message} busy={isBusy} done={status === 'done'} failed={status === 'error'} />
        )}
        <ImportReport title={inlineText([`导入报告（${lines.length}）`, `Report (${lines.length})`])} lines={lines} />
        <div className="flex flex-wrap justify-end gap-2">
          <Button variant="outline" disabled={isBusy} onClick={reset}>
            {text('again')}
          </Button>
          <Button busy={isBusy} disabled={count === 0 || status === 'done'} onClick={() => start(chosen)}>
            {isBusy
              ? text('busy')
              : status === 'done'
                ? text('finished')
                : inlineText([`导入 ${count} 篇`, count === 1 ? 'Import 1 note' : `Import ${count} notes`])}
          </Button>
        </div>
      </>
    )
  }
}

interface FormatChoiceProps {
  value: VaultNoteFormat
  disabled: boolean
  onChange(value: VaultNoteFormat): void
}

function FormatChoice({ value, disabled, onChange }: FormatChoiceProps) {
  const { text } = useInlineTexts(texts)
  return (
    <div>
      <p className="mb-1 text-secondary">{text('format')}</p>
      <div className="inline-flex gap-0.5 rounded-card border border-line bg-surface p-0.5">
        {(['markdown', 'tiptap-json'] as const).map((one) => (
          <button
            key={one}
            type="button"
            aria-pressed={one === value}
            disabled={disabled}
            onClick={() => onChange(one)}
            className={clsx(
              'h-7 whitespace-nowrap rounded-button px-3 text-tertiary enabled:hover:text-primary disabled:opacity-60',
              'aria-pressed:bg-active aria-pressed:font-medium aria-pressed:text-accent-strong',
            )}
          >
            {text(one === 'markdown' ? 'markdown' : 'richText')}
          </button>
        ))}
      </div>
      <p className="mt-1.5 text-sm text-tertiary">{text(value === 'markdown' ? 'markdownHint' : 'richTextHint')}</p>
    </div>
  )
}
