import { FolderOpen } from 'lucide-react'
import { useState } from 'react'
import { inlineText, useInlineTexts } from '@/i18n/inlineTexts'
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
import { defaultYoudaoRoot, importedText, importYoudaoExport } from './importYoudao'
import { scanYoudaoExport, type YoudaoScan, type YoudaoScanEntry } from './scanYoudao'

const texts = {
  title: ['有道云笔记目录导入', 'Import a Youdao export'],
  description: [
    '选择有道云笔记批量导出的完整文件夹。',
    'Choose the whole folder that Youdao’s “batch export” has made.',
  ],
  pick: ['选择有道导出目录', 'Choose the exported folder'],
  scanning: ['正在扫描有道云笔记导出目录…', 'Looking through the folder…'],
  back: ['返回重新选择', 'Choose again'],
  rootName: ['最外层笔记本名称', 'Name of the outermost folder'],
  notes: ['笔记', 'Notes'],
  attachments: ['附件', 'Files'],
  size: ['总大小', 'Size'],
  top: ['根目录', 'At the top'],
  empty: ['没有可导入的文件', 'There is nothing to import'],
  importing: ['正在导入有道云笔记…', 'Importing the notes…'],
  again: ['重新选择', 'Choose again'],
  busy: ['正在导入', 'Importing'],
  finished: ['导入完成', 'Imported'],
  failed: ['导入失败', 'The import failed'],
} as const

export function YoudaoImportPanel() {
  const { text } = useInlineTexts(texts)
  const reload = useReloadNotes()
  const [status, setStatus] = useState<ImportStatus>('idle')
  const [scan, setScan] = useState<YoudaoScan | null>(null)
  const [rootName, setRootName] = useState(defaultYoudaoRoot)
  const [message, setMessage] = useState('')
  const [progress, setProgress] = useImportProgress()
  const [errors, setErrors] = useState<readonly string[]>([])

  const read = (files: readonly File[]) => {
    setStatus('scanning')
    setMessage(text('scanning'))
    // The page shows that it works before thousands of names keep it busy.
    setTimeout(() => {
      try {
        const found = scanYoudaoExport(files)
        const { notes, attachments } = found.stats
        setScan({ ...found, entries: found.entries.sort((a, b) => comparePaths(a.relPath, b.relPath)) })
        setStatus('ready')
        setMessage(
          inlineText([
            `扫描完成：${notes} 篇笔记、${attachments} 个附件`,
            `Found notes: ${notes}, files: ${attachments}`,
          ]),
        )
      } catch (error) {
        setStatus('error')
        setMessage(messageOf(error))
      }
    })
  }

  const reset = () => {
    setStatus('idle')
    setScan(null)
    setRootName(defaultYoudaoRoot())
    setMessage('')
    setProgress(null)
    setErrors([])
  }

  const select = (choose: (entry: YoudaoScanEntry) => boolean) =>
    setScan(
      (current) =>
        current && {
          ...current,
          entries: current.entries.map((entry) =>
            entry.kind !== 'skipped' && entry.selected !== choose(entry)
              ? { ...entry, selected: !entry.selected }
              : entry,
          ),
        },
    )

  const start = async (chosen: YoudaoScan) => {
    setStatus('importing')
    setErrors([])
    setProgress(null)
    setMessage(text('importing'))
    try {
      const imported = await importYoudaoExport(chosen, { rootName, onProgress: setProgress })
      const count = imported.errors.length
      setErrors(imported.errors)
      setStatus(count > 0 ? 'error' : 'done')
      setMessage(
        count > 0
          ? inlineText([
              `已导入 ${imported.noteCount} 篇，存在 ${count} 条错误`,
              `Notes imported: ${imported.noteCount}, errors: ${count}`,
            ])
          : importedText(imported),
      )
      if (count > 0) {
        // Another try sends only what is missing.
        const stored = new Set(imported.stored)
        select((entry) => entry.selected && !stored.has(entry.relPath))
      }
      await reload()
    } catch (error) {
      setStatus('error')
      setMessage(messageOf(error) || text('failed'))
    }
  }

  const isBusy = status === 'importing'
  const entries = scan?.entries.filter(({ kind }) => kind !== 'skipped') ?? []
  const count = entries.filter(({ selected }) => selected).length
  return (
    <ImportPanel title={text('title')} text={text('description')}>
      {status === 'idle' && (
        <div>
          <FilePickerButton label={text('pick')} icon={<FolderOpen />} onPick={read} />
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
      {status !== 'idle' && status !== 'scanning' && scan && (
        <>
          <TextField label={text('rootName')} value={rootName} onChange={setRootName} />
          <ImportFigures
            items={[
              [text('notes'), scan.stats.notes],
              [text('attachments'), scan.stats.attachments],
              [text('size'), formatImportFileSize(scan.stats.totalBytes)],
            ]}
          />
          <ImportRows
            label={text('notes')}
            empty={text('empty')}
            disabled={isBusy}
            onToggle={(path) => select((entry) => entry.selected !== (entry.relPath === path))}
            rows={entries.map((entry) => ({
              ...{ id: entry.relPath, name: entry.fileName, selected: entry.selected },
              place: entry.notebookPath.join(' / ') || text('top'),
              size: formatImportFileSize(entry.size),
            }))}
          />
          {isBusy && progress && <ImportProgressLine progress={progress} />}
          {message && (
            <ImportStatusLine text={message} busy={isBusy} done={status === 'done'} failed={status === 'error'} />
          )}
          <ImportReport title={inlineText([`错误（${errors.length}）`, `Errors (${errors.length})`])} lines={errors} />
          <div className="flex flex-wrap justify-end gap-2">
            <Button variant="outline" disabled={isBusy} onClick={reset}>
              {text('again')}
            </Button>
            <Button busy={isBusy} disabled={count === 0 || status === 'done'} onClick={() => start(scan)}>
              {isBusy
                ? text('busy')
                : status === 'done'
                  ? text('finished')
                  : inlineText([`导入 ${count} 项`, count === 1 ? 'Import 1 file' : `Import ${count} files`])}
            </Button>
          </div>
        </>
      )}
    </ImportPanel>
  )
}
