import type { ArchivedNote, VaultAttachmentIndex } from './obsidian/vaultLinks'

/** One file on its way to be a note. */
export interface ImportFileRecord {
  /** Its path, where it came in a folder or an archive. */
  name: string
  title: string
  size: number
  selected: boolean
  /** "md", "txt", "html", "pdf", the maker of a saved page, or "sorna-package". */
  source: string
  notebookName?: string
  notebookPath?: string[]
  createdAt?: string
  updatedAt?: string
  /** Read when its turn comes, and let go. */
  read(): Promise<string>
  /** The files that came with it, and may be shown in it. */
  files?: VaultAttachmentIndex
  /** The id that links know it by, and what the notes of its archive are called here as soon as they are stored. */
  linkedAs?: { id: string; newIds: Map<string, string> }
  /** The package itself. */
  __sornaRoundTripPackage?: File
}

/** What an export says about itself. */
export interface ExportMetadata {
  version: string
  app: string
  rootNotebookId?: string | null
  rootNotebookName?: string | null
  /** The notes in their order, and where they lay. Older archives don't say. */
  places?: ArchivedNote[]
}

export interface ZipImportResult {
  files: ImportFileRecord[]
  meta: ExportMetadata | null
}

export const MAX_PDF_SIZE = 50 * 2 ** 20
export const PDF_TOO_LARGE_FLAG = '__PDF_TOO_LARGE__'
export const PDF_NO_TEXT_LAYER_FLAG = '__PDF_NO_TEXT_LAYER__'
const importable = /\.(?:md|txt|markdown|html?|pdf)$/i

/** A PDF that can't be read, and why. */
export class PdfImportError extends Error {
  constructor(
    readonly fileName: string,
    readonly flag?: string,
  ) {
    super(flag ? `${flag}:${fileName}` : `PDF 解析失败：${fileName}`)
  }
}

export const isImportable = (name: string) => importable.test(name)

export const withoutEnding = (name: string) => name.replace(importable, '')
