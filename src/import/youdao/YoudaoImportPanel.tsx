import { FolderOpen } from 'lucide-react'
import { inlineText, useInlineTexts } from '@/i18n/inlineTexts'
import { FolderImport } from '../FolderImport'
import { formatImportFileSize } from '../importRun'
import { FilePickerButton } from '../parts'
import { defaultYoudaoRoot, importYoudaoExport, type YoudaoImportResult } from './importYoudao'
import { scanYoudaoExport, type YoudaoScan, type YoudaoScanEntry } from './scanYoudao'

const texts = {
  title: ['有道云笔记目录导入', 'Import a Youdao export'],
  description: [
    '选择有道云笔记批量导出的完整文件夹。',
    'Choose the whole folder that Youdao’s “batch export” has made.',
  ],
  pick: ['选择有道导出目录', 'Choose the exported folder'],
  scanning: ['正在扫描有道云笔记导出目录…', 'Looking through the folder…'],
  notes: ['笔记', 'Notes'],
  attachments: ['附件', 'Files'],
  size: ['总大小', 'Size'],
  top: ['根目录', 'At the top'],
  empty: ['没有可导入的文件', 'There is nothing to import'],
  importing: ['正在导入有道云笔记…', 'Importing the notes…'],
} as const

export function YoudaoImportPanel() {
  const { text } = useInlineTexts(texts)
  return (
    <FolderImport<YoudaoScanEntry, YoudaoScan, YoudaoImportResult>
      title={text('title')}
      description={text('description')}
      pickers={(read) => (
        <FilePickerButton
          label={text('pick')}
          icon={<FolderOpen />}
          onPick={(files) => read(text('scanning'), () => scanYoudaoExport(files))}
        />
      )}
      pathOf={({ relPath }) => relPath}
      isListed={({ kind }) => kind !== 'skipped'}
      placeOf={({ notebookPath }) => notebookPath.join(' / ') || text('top')}
      rootNameOf={defaultYoudaoRoot}
      foundText={({ stats: { notes, attachments } }) =>
        inlineText([`扫描完成：${notes} 篇笔记、${attachments} 个附件`, `Found notes: ${notes}, files: ${attachments}`])
      }
      figuresOf={({ stats }) => [
        [text('notes'), stats.notes],
        [text('attachments'), stats.attachments],
        [text('size'), formatImportFileSize(stats.totalBytes)],
      ]}
      empty={text('empty')}
      importing={text('importing')}
      startText={(count) => inlineText([`导入 ${count} 项`, count === 1 ? 'Import 1 file' : `Import ${count} files`])}
      run={importYoudaoExport}
      reportOf={({ errors }) => errors}
    />
  )
}
