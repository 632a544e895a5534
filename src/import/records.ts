import type { ArchivedNote, VaultAttachmentIndex } from './obsidian/vaultLinks'

export interface ImportFileRecord {
  /** The file's name, or its path in a folder or an archive. */
  name: string
  title: string
  size: number
  /** Milliseconds. */
  lastModified?: number
  selected: boolean
  /** "md", "txt", "html", "pdf", the service of a saved page, or "sorna-package". */
  source: string
  notebookName?: string
  notebookPath?: string[]
  createdAt?: string
  updatedAt?: string
  /** Not cached, to save memory. */
  read(): Promise<string>
  /** Files and notes from the same folder or archive, to which the text may refer. */
  files?: VaultAttachmentIndex
  /** The note's id in its archive, and the new ids of all stored notes by their old ones. */
  archiveIds?: { id: string; newIds: Map<string, string> }
  /** Set if the record is a whole package. */
  __sornaRoundTripPackage?: File
}

export interface ExportMetadata {
  version: string
  app: string
  rootNotebookId?: string | null
  rootNotebookName?: string | null
  /** The notes in their order, with their folders. Missing in older archives. */
  places?: ArchivedNote[]
}

export interface ZipImportResult {
  files: ImportFileRecord[]
  meta: ExportMetadata | null
}

export const MAX_PDF_SIZE = 50 * 2 ** 20
export const PDF_TOO_LARGE_FLAG = '__PDF_TOO_LARGE__'
export const PDF_NO_TEXT_LAYER_FLAG = '__PDF_NO_TEXT_LAYER__'
const importableExtension = /\.(?:md|txt|markdown|html?|pdf)$/i

/** `flag`: one of the `PDF_…` constants above. */
export class PdfImportError extends Error {
  constructor(
    readonly fileName: string,
    readonly flag?: string,
  ) {
    super(flag ? `${flag}:${fileName}` : `PDF 解析失败：${fileName}`)
  }
}

export const isImportable = (name: string) => importableExtension.test(name)

export const removeExtension = (name: string) => name.replace(importableExtension, '')
