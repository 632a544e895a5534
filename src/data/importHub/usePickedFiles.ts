/*
 * Turns the files a user picks for an import into records, messages and a suggested target folder.
 * `read` is the entry: it clears the last result, looks for an archive among the files, and then
 * hands a `.sy.zip` package on for the server, reads another archive into records, or reads loose
 * files. After each await it checks that its pick is still the latest, so a slow read can't
 * overwrite the result of a newer one. `clear` and `finish` end a pick from outside.
 */
import { useState } from 'react'
import { t } from '@/i18n'
import {
  type ImportFileRecord,
  MAX_PDF_SIZE,
  PDF_NO_TEXT_LAYER_FLAG,
  PDF_TOO_LARGE_FLAG,
  readMarkdownFiles,
  readMarkdownFromZipWithMeta,
} from '@/import/importService'
import type { ExportMetadata, PdfImportError } from '@/import/records'
import { checkPickedZip } from '@/import/siyuan/siyuanProgress'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useAppValue } from '@/shell/store'
import type { ImportFormat } from './importMethods'
import '../texts'

export type PickedFiles = ReturnType<typeof usePickedFiles>

/** The exported folder of an archive. `isKnown`: the folder exists in this space. */
interface ArchiveOrigin {
  /**
   * If false, `name` comes from the archive instead of a loaded folder, and may be empty.
   */
  isKnown: boolean
  name: string
}

interface PickedFilesOptions {
  method: 'siyuan' | 'generic'
  /** The target is the current space, whose folders are loaded. */
  isCurrentWorkspace: boolean
  onFormat(format: ImportFormat): void
}

/** Reads the picked files, and suggests a target folder. */
export function usePickedFiles({ method, isCurrentWorkspace, onFormat }: PickedFilesOptions) {
  const notebooks = useAppValue(({ notebooks }) => notebooks)
  const [files, setFiles] = useState<readonly ImportFileRecord[]>([])
  const [packageFile, setPackageFile] = useState<File | null>(null)
  const [isZip, setZip] = useState(false)
  const [origin, setOrigin] = useState<ArchiveOrigin | null>(null)
  const [report, setReport] = useState<readonly string[]>([])
  const [error, setError] = useState('')
  const [isReading, setReading] = useState(false)
  const [notebookId, setNotebookId] = useState('')
  /** The selected folder is the suggestion of an archive, not the user's choice. */
  const [isSuggested, setSuggested] = useState(false)
  const [isPerFile, setPerFile] = useState(false)
  // `useState` calls the function once, so `clear` and `read` share one tracker over all renders.
  const [startReading] = useState(trackLatestRequest)

  const chooseNotebook = (id: string) => {
    setNotebookId(id)
    setSuggested(false)
  }

  const clear = () => {
    // Starting a request and ignoring its check is enough to outdate a read that still runs: its
    // results are then dropped.
    startReading()
    setFiles([])
    setPackageFile(null)
    setZip(false)
    setOrigin(null)
    setReport([])
    setError('')
    // The suggestion only applies to its archive.
    if (isSuggested) chooseNotebook('')
  }

  /** Selects the original folder of an archive. */
  const suggestNotebook = ({ rootNotebookId, rootNotebookName }: ExportMetadata) => {
    // Without the folders of the target space, the id can't be looked up, so `origin` stays null.
    if (!isCurrentWorkspace || !rootNotebookId) return
    const notebook = notebooks.find(({ id }) => id === rootNotebookId)
    setOrigin({ isKnown: notebook !== undefined, name: notebook?.name ?? rootNotebookName ?? '' })
    if (!notebook) return
    // Set directly, because `chooseNotebook` would mark the folder as the user's own choice.
    setNotebookId(notebook.id)
    setSuggested(true)
  }

  const showFiles = (records: readonly ImportFileRecord[]) => {
    setFiles(records)
    if (records.length === 0) setError(t('fileImport.nothingToImport'))
  }

  /** For `.sy.zip` packages, which the server reads. */
  const selectPackage = (zip: File) => {
    onFormat('tiptap-json')
    setPackageFile(zip)
    // Only the last ending goes: `notes.sy.zip` becomes `notes.sy`.
    const title = zip.name.replace(/\.zip$/i, '')
    setFiles([{ name: zip.name, title, size: zip.size, selected: true, source: 'siyuan-sy', read: async () => '' }])
    // The size is in whole MiB: 7,864,320 bytes / 1,048,576 = 7.5, shown as 8.
    setReport([
      t('dataManager.siyuanServerImportReady', { size: Math.round(zip.size / 2 ** 20) }),
      t('dataManager.siyuanServerImportHint'),
    ])
  }

  const readArchive = async (zip: File, isLatest: () => boolean) => {
    const { files: records, meta } = await readMarkdownFromZipWithMeta(zip)
    if (!isLatest()) return
    if (meta) suggestNotebook(meta)
    showFiles(records)
    setPerFile(false)
  }

  const readFiles = async (picked: readonly File[], isLatest: () => boolean) => {
    const records = await readMarkdownFiles(picked)
    if (!isLatest()) return
    showFiles(records)
    setPerFile(true)
  }

  const read = async (picked: readonly File[]) => {
    // Must come before `startReading` below. `clear` starts a request itself, so in the other
    // order it would outdate this read at once.
    clear()
    const isLatest = startReading()
    setReading(true)
    try {
      const firstZip = picked.find((file) => /\.zip$/i.test(file.name))
      const zip = firstZip && (await checkPickedZip(firstZip, method === 'siyuan'))
      if (!isLatest()) return
      if (zip && method === 'siyuan' && /\.sy\.zip$/i.test(zip.name)) selectPackage(zip)
      else {
        await (zip ? readArchive(zip, isLatest) : readFiles(picked, isLatest))
        if (isLatest() && method === 'siyuan') onFormat('markdown')
      }
      if (!isLatest()) return
      setZip(zip !== undefined)
      // One archive is read alone. Of 3 picked files with a zip among them, 2 are left out, and
      // the message says so. It replaces an earlier "nothing to import".
      const others = zip ? picked.length - 1 : 0
      if (zip && others > 0) setError(t('fileImport.archiveAlone', { name: zip.name, others }))
    } catch (error) {
      if (isLatest()) setError(describeError(error as PdfImportError))
    }
    if (isLatest()) setReading(false)
  }

  return {
    files,
    setFiles,
    packageFile,
    isZip,
    origin,
    report,
    error,
    setError,
    isReading,
    notebookId,
    chooseNotebook,
    isPerFile,
    setPerFile,
    read,
    clear,
    /** Call after a complete import. */
    finish: () => {
      setFiles([])
      setPackageFile(null)
      // `packageFile` still has the value of this render, although its state was just set to null.
      if (packageFile) setReport([])
    },
  }
}

/**
 * Errors without one of the two PDF flags show their own message.
 */
function describeError({ flag, fileName: file = '', message }: PdfImportError): string {
  if (flag === PDF_TOO_LARGE_FLAG) {
    return t('dataManager.pdfTooLarge', { file, limit: Math.round(MAX_PDF_SIZE / 2 ** 20) })
  }
  if (flag === PDF_NO_TEXT_LAYER_FLAG) return t('dataManager.pdfNoTextLayer', { file })
  return t('dataManager.importReadFailed', { error: message })
}
