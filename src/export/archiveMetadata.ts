import type { ContentFormat } from '@/api/records'
import { extensionForMime } from './fileTypes'

/* Metadata files and front matter of exported archives, for client and server. `src/import` reads them. */

interface ExportFailure {
  src: string
  noteId?: string
  noteTitle?: string
  error: string
  phase: 'download' | 'inline'
}

export interface ExportImageStats {
  ok: number
  failed: number
  failures: ExportFailure[]
}

/** A note of the archive: the path of its file, and the names of its original folders from the top. */
export interface ArchivedNote {
  id: string
  title: string
  file: string
  folders: string[]
  /** The original syntax of its links to other notes: one `LinkForm` letter each. */
  links?: string
}

const appInfo = { version: '1.0', app: 'sorna-note' }

/** Names the note that contains the file, so that users can find it. */
export function describeMissingFile({ src, noteTitle }: Pick<ExportFailure, 'src' | 'noteTitle'>): string {
  const title = (noteTitle ?? '').length > 40 ? `${noteTitle?.slice(0, 40)}…` : noteTitle
  return title ? `“${title}” ${src}` : src
}

export const createImageStats = (): ExportImageStats => ({ ok: 0, failed: 0, failures: [] })

interface ArchiveScope {
  scope: 'notebook' | 'workspace'
  rootNotebookId: string | null
  rootNotebookName: string | null
}

interface ExportMetadata extends ArchiveScope {
  totalNotes: number
  notebooks: { name: string; count: number }[]
  /** In the order of the tree. Needed since the archive's folders aren't nested, and have sanitized names. */
  places?: ArchivedNote[]
  imageStats: { ok: number; failed: number }
  formatStats: { markdown: number; richText: number; html: number }
}

export function createMetadataFile({ imageStats, formatStats, ...archive }: ExportMetadata): string {
  const { scope, rootNotebookId, rootNotebookName, totalNotes, notebooks } = archive
  return toIndentedJson({
    ...appInfo,
    exportedAt: new Date().toISOString(),
    scope,
    rootNotebookId,
    rootNotebookName,
    totalNotes,
    notebooks,
    imageStats: { ok: imageStats.ok, failed: imageStats.failed },
    formatStats,
    places: archive.places,
  })
}

export function createWarningsFile(
  { scope, rootNotebookId, rootNotebookName }: ArchiveScope,
  stats: ExportImageStats,
): string {
  return toIndentedJson({
    ...appInfo,
    generatedAt: new Date().toISOString(),
    scope,
    rootNotebookId,
    rootNotebookName,
    summary: { ok: stats.ok, failed: stats.failed },
    failures: stats.failures,
    hint: '请检查：原始附件是否仍在（/api/attachments/<id>）、网络是否可用。导入到其它实例时可能出现这些图加载失败。',
  })
}

const toIndentedJson = (record: object) => JSON.stringify(record, null, 2)

export function createFormatCounter() {
  const stats = { markdown: 0, richText: 0, html: 0 }
  function count(format: ContentFormat | undefined): void {
    stats[format === 'markdown' || format === 'html' ? format : 'richText'] += 1
  }
  return { stats, count }
}

interface DatedNote {
  title: string
  contentFormat?: ContentFormat
  createdAt: string
  updatedAt: string
}

/** The YAML front matter of an exported note, with a line break at its end. */
export function buildFrontMatter({ title, contentFormat, createdAt, updatedAt }: DatedNote): string {
  const lines = [
    '---',
    `title: ${JSON.stringify(title.replace(/\s*\n\s*/g, ' '))}`,
    `contentFormat: "${contentFormat || 'tiptap-json'}"`,
    `created: ${createdAt}`,
    `updated: ${updatedAt}`,
    '---',
    '',
  ]
  return lines.join('\n')
}

/** Documents keep their names. Images, audio and video are shown in the text, and named after their id. */
export function assetName(file: { id: string; filename: string | null; mimeType: string }): string {
  const isMedia = /^(?:image|audio|video)\//.test(file.mimeType)
  if (file.filename && !isMedia) return file.filename
  const extension = /\.([a-z\d]{1,5})$/i.exec(file.filename ?? '')?.[1]?.toLowerCase()
  return `att-${file.id}.${extensionForMime(file.mimeType) || extension || 'bin'}`
}
