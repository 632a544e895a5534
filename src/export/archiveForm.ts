import type { ContentFormat } from '@/api/records'
import { extensionForMime } from './fileTypes'

/* What an archive of notes holds beside them. Page and server write the same, and the import reads it back. */

/** A file that could not be taken along. */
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

/** Where a note of the archive lay: its file, and the names of its folders from the top. */
export interface ArchivedPlace {
  id: string
  title: string
  file: string
  folders: string[]
  /** How its links to the others were written: `LinkForm`, one letter for each. */
  links?: string
}

const about = { version: '1.0', app: 'sorna-note' }

/** A missing file as people find it again: by the note that shows it. */
export function describeMissingFile({ src, noteTitle }: Pick<ExportFailure, 'src' | 'noteTitle'>): string {
  const title = (noteTitle ?? '').length > 40 ? `${noteTitle?.slice(0, 40)}…` : noteTitle
  return title ? `“${title}” ${src}` : src
}

export const noImagesYet = (): ExportImageStats => ({ ok: 0, failed: 0, failures: [] })

interface ArchiveScope {
  scope: 'notebook' | 'workspace'
  rootNotebookId: string | null
  rootNotebookName: string | null
}

interface ExportMetadata extends ArchiveScope {
  totalNotes: number
  notebooks: { name: string; count: number }[]
  /** In their order. The archive's own folders lie side by side, and their names are cleaned. */
  places?: ArchivedPlace[]
  imageStats: { ok: number; failed: number }
  formatStats: { markdown: number; richText: number; html: number }
}

export function metadataFile({ imageStats, formatStats, ...archive }: ExportMetadata): string {
  const { scope, rootNotebookId, rootNotebookName, totalNotes, notebooks } = archive
  return indented({
    ...about,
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

export function warningsFile(
  { scope, rootNotebookId, rootNotebookName }: ArchiveScope,
  stats: ExportImageStats,
): string {
  return indented({
    ...about,
    generatedAt: new Date().toISOString(),
    scope,
    rootNotebookId,
    rootNotebookName,
    summary: { ok: stats.ok, failed: stats.failed },
    failures: stats.failures,
    hint: '请检查：原始附件是否仍在（/api/attachments/<id>）、网络是否可用。导入到其它实例时可能出现这些图加载失败。',
  })
}

const indented = (record: object) => JSON.stringify(record, null, 2)

export function formatCounter() {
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

/** The head of an exported note. Its text follows directly. */
export function buildFrontMatter({ title, contentFormat, createdAt, updatedAt }: DatedNote): string {
  const lines = [
    '---',
    `title: "${title.replaceAll('"', '\\"').replace(/\s*\n\s*/g, ' ')}"`,
    `contentFormat: "${contentFormat || 'tiptap-json'}"`,
    `created: ${createdAt}`,
    `updated: ${updatedAt}`,
    '---',
    '',
  ]
  return lines.join('\n')
}

/** Pictures, sound and films stand in the text, and are known by their number; documents keep the name they came with. */
export function assetName(file: { id: string; filename: string | null; mimeType: string }): string {
  const isMedia = /^(?:image|audio|video)\//.test(file.mimeType)
  if (file.filename && !isMedia) return file.filename
  const ending = /\.([a-z\d]{1,5})$/i.exec(file.filename ?? '')?.[1]?.toLowerCase()
  return `att-${file.id}.${extensionForMime(file.mimeType) || ending || 'bin'}`
}
