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
import { latest } from '@/lib/latest'
import { useAppValue } from '@/shell/store'
import type { ImportFormat } from './importMethods'
import '../texts'

export type PickedFiles = ReturnType<typeof usePickedFiles>

/** The exported folder of an archive. `isKnown`: the folder exists in this space. */
interface ArchiveOrigin {
  isKnown: boolean
  name: string
}

interface PickedFilesOptions {
  method: 'siyuan' | 'generic'
  /** The target is the current space, whose folders are loaded. */
  isHere: boolean
  onFormat(format: ImportFormat): void
}

/** Reads the picked files, and suggests a target folder. */
export function usePickedFiles({ method, isHere, onFormat }: PickedFilesOptions) {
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
  const [ask] = useState(latest)

  const chooseNotebook = (id: string) => {
    setNotebookId(id)
    setSuggested(false)
  }

  const clear = () => {
    ask()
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
    if (!isHere || !rootNotebookId) return
    const known = notebooks.find(({ id }) => id === rootNotebookId)
    setOrigin({ isKnown: known !== undefined, name: known?.name ?? rootNotebookName ?? '' })
    if (!known) return
    setNotebookId(known.id)
    setSuggested(true)
  }

  const list = (records: readonly ImportFileRecord[]) => {
    setFiles(records)
    if (records.length === 0) setError(t('fileImport.nothingToImport'))
  }

  /** Packages of our own format are read by the server. */
  const takePackage = (zip: File) => {
    onFormat('tiptap-json')
    setPackageFile(zip)
    const title = zip.name.replace(/\.zip$/i, '')
    setFiles([{ name: zip.name, title, size: zip.size, selected: true, source: 'siyuan-sy', read: async () => '' }])
    setReport([
      t('dataManager.siyuanServerImportReady', { size: Math.round(zip.size / 2 ** 20) }),
      t('dataManager.siyuanServerImportHint'),
    ])
  }

  const readArchive = async (zip: File, isLatest: () => boolean) => {
    const { files: records, meta } = await readMarkdownFromZipWithMeta(zip)
    if (!isLatest()) return
    if (meta) suggestNotebook(meta)
    list(records)
    setPerFile(false)
  }

  const readSingle = async (picked: readonly File[], isLatest: () => boolean) => {
    const records = await readMarkdownFiles(picked)
    if (!isLatest()) return
    list(records)
    setPerFile(true)
  }

  const read = async (picked: readonly File[]) => {
    clear()
    const isLatest = ask()
    setReading(true)
    try {
      const found = picked.find((file) => /\.zip$/i.test(file.name))
      const zip = found && (await checkPickedZip(found, method === 'siyuan'))
      if (!isLatest()) return
      if (zip && method === 'siyuan' && /\.sy\.zip$/i.test(zip.name)) takePackage(zip)
      else {
        await (zip ? readArchive(zip, isLatest) : readSingle(picked, isLatest))
        if (isLatest() && method === 'siyuan') onFormat('markdown')
      }
      if (!isLatest()) return
      setZip(zip !== undefined)
      const others = zip ? picked.length - 1 : 0
      if (zip && others > 0) setError(t('fileImport.archiveAlone', { name: zip.name, others }))
    } catch (error) {
      if (isLatest()) setError(reasonOf(error as PdfImportError))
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
      if (packageFile) setReport([])
    },
  }
}

function reasonOf({ flag, fileName: file = '', message }: PdfImportError): string {
  if (flag === PDF_TOO_LARGE_FLAG) {
    return t('dataManager.pdfTooLarge', { file, limit: Math.round(MAX_PDF_SIZE / 2 ** 20) })
  }
  if (flag === PDF_NO_TEXT_LAYER_FLAG) return t('dataManager.pdfNoTextLayer', { file })
  return t('dataManager.importReadFailed', { error: message })
}
