import clsx from 'clsx'
import { FileArchive, FolderOpen } from 'lucide-react'
import { useState } from 'react'
import { inlineText, useInlineTexts } from '@/i18n/inlineTexts'
import { readChoice, writeChoice } from '@/lib/choices'
import { FolderImport } from '../FolderImport'
import { formatImportFileSize } from '../importRun'
import { FilePickerButton } from '../parts'
import { importObsidianVault, type VaultImportResult, type VaultNoteFormat } from './importVault'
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
  empty: ['没有找到 Markdown 笔记', 'No Markdown notes were found'],
  importing: ['正在导入 Obsidian Vault…', 'Importing the vault…'],
} as const

export const loadObsidianImportFormat = (): VaultNoteFormat =>
  readChoice(formatKey) === 'tiptap-json' ? 'tiptap-json' : 'markdown'

export function ObsidianImportPanel() {
  const { text } = useInlineTexts(texts)
  const [format, setFormat] = useState(loadObsidianImportFormat)
  const chooseFormat = (next: VaultNoteFormat) => {
    setFormat(next)
    writeChoice(formatKey, next)
  }
  return (
    <FolderImport<VaultEntry, VaultScan, VaultImportResult>
      title={text('title')}
      description={text('description')}
      pickers={(read) => (
        <>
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
        </>
      )}
      pathOf={({ vaultPath }) => vaultPath}
      isListed={({ kind }) => kind === 'note'}
      placeOf={({ vaultPath }) => vaultPath}
      rootNameOf={({ rootFolderName }) => rootFolderName}
      foundText={({ stats: { notes, folders, attachments } }) =>
        inlineText([
          `扫描完成：${notes} 篇笔记、${folders} 个目录、${attachments} 个附件`,
          `Found notes: ${notes}, folders: ${folders}, files: ${attachments}`,
        ])
      }
      figuresOf={({ stats }) => [
        [text('notes'), stats.notes],
        [text('folders'), stats.folders],
        [text('attachments'), stats.attachments],
        [text('images'), stats.images],
        [text('media'), stats.videos + stats.pdfs],
        [text('size'), formatImportFileSize(stats.totalBytes)],
      ]}
      choices={(isBusy) => <FormatChoice value={format} disabled={isBusy} onChange={chooseFormat} />}
      hasSelectAll
      empty={text('empty')}
      importing={text('importing')}
      startText={(count) => inlineText([`导入 ${count} 篇`, count === 1 ? 'Import 1 note' : `Import ${count} notes`])}
      run={(scan, options) => importObsidianVault(scan, { ...options, contentFormat: format })}
      reportOf={({ errors, warnings, missingReferences, ambiguousReferences, leftOut }) => [
        ...errors,
        ...warnings,
        ...missingReferences,
        ...ambiguousReferences,
        ...leftOut,
      ]}
    />
  )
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
