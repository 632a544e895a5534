import { cleanFolderName } from '../obsidian/vaultPaths'

type YoudaoEntryKind =
  | 'note-md'
  | 'note-txt'
  | 'note-html'
  | 'note-bookmark'
  | 'note-docx'
  | 'note-failure-notice'
  | 'image'
  | 'attachment'
  | 'skipped'

export interface YoudaoScanEntry {
  /** Path from the folder picker. Identifies the entry. */
  relPath: string
  fileName: string
  notebookPath: string[]
  size: number
  kind: YoudaoEntryKind
  selected: boolean
  file: File
}

export interface YoudaoScan {
  entries: YoudaoScanEntry[]
  stats: { notes: number; attachments: number; totalBytes: number }
}

const kindsByExtension: Record<string, YoudaoEntryKind> = {
  ...Object.fromEntries(['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp'].map((extension) => [extension, 'image'])),
  txt: 'note-txt',
  md: 'note-md',
  markdown: 'note-md',
  docx: 'note-docx',
}

export const isYoudaoNote = ({ kind }: Pick<YoudaoScanEntry, 'kind'>) => kind.startsWith('note-')

/** Classifies the files of an export by name, without reading them. */
export function scanYoudaoExport(files: readonly File[]): YoudaoScan {
  const root = files[0]?.webkitRelativePath ? (segmentsOf(files[0].webkitRelativePath)[0] ?? '') : 'youdao-import'
  const stats = { notes: 0, attachments: 0, totalBytes: 0 }
  const entries = files.map((file): YoudaoScanEntry => {
    const relPath = (file.webkitRelativePath || file.name).normalize('NFC')
    const fileName = relPath.split(/[\\/]/).at(-1) || file.name
    const kind = kindOf(fileName)
    const entry = { relPath, fileName, size: file.size, kind, file }
    if (kind === 'skipped') return { ...entry, notebookPath: [], selected: false }
    stats.totalBytes += file.size
    if (isYoudaoNote(entry)) stats.notes += 1
    else stats.attachments += 1
    return { ...entry, notebookPath: youdaoNotebookPath(relPath, root), selected: true }
  })
  return { entries, stats }
}

function kindOf(name: string): YoudaoEntryKind {
  if (/^(?:\.ds_store|thumbs\.db|__macosx)$/i.test(name) || name.startsWith('._')) return 'skipped'
  if (/^导出失败文档解决方案.*\.txt$/is.test(name)) return 'note-failure-notice'
  const extension = /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? ''
  if (extension === 'html' || extension === 'htm') return /bookmark/i.test(name) ? 'note-bookmark' : 'note-html'
  return Object.hasOwn(kindsByExtension, extension) ? (kindsByExtension[extension] as YoudaoEntryKind) : 'attachment'
}

const segmentsOf = (path: string) => path.split(/[\\/]+/).filter(Boolean)

/** The folder names of a note. `rootName` replaces the first. */
export function youdaoNotebookPath(relPath: string, rootName: string): string[] {
  const segments = segmentsOf(relPath)
  if (segments.length === 0) return []
  const inner = segments.slice(1, -1).map(cleanFolderName).filter(Boolean)
  return [cleanFolderName(rootName) || rootName.trim(), ...inner]
}

export const stripFileExtension = (name: string) => name.replace(/(?!^)\.[^.]*$/, '')
