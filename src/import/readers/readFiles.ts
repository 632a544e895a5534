import { escapeHtmlAttribute, escapeHtmlText } from '@/content/escapeHtml'
import { t } from '@/i18n'
import {
  includeSkippedEntry,
  openVaultFile,
  readVaultText,
  readVaultZip,
  scanVaultFolder,
  type VaultEntry,
} from '../obsidian/scanVault'
import {
  type ArchivedNote,
  buildAttachmentIndex,
  collectVaultReferences,
  type VaultAttachmentIndex,
} from '../obsidian/vaultLinks'
import { cleanFolderName, normalizeVaultPath, vaultDirName } from '../obsidian/vaultPaths'
import {
  type ExportMetadata,
  type ImportFileRecord,
  isImportable,
  PdfImportError,
  removeExtension,
  type ZipImportResult,
} from '../records'
import { readPdfText } from './pdf'
import { detectSavedPageSource, titleFromHtml } from './savedPage'
import '../texts'

export const DEFAULT_IMPORT_NOTEBOOK_NAME = 'importedNotes.notebook' // a text key
/** Files in our own archives that are no notes. */
const archiveMetadataFiles = new Set(['metadata.json', 'README.txt'])
const assetFolders = new Set(['assets', 'images'])

/** Reads picked files or a folder: notes, with the files that they refer to. */
export async function readMarkdownFiles(picked: readonly File[]): Promise<ImportFileRecord[]> {
  // Single files are imported even if their names look like system files.
  const entries = scanVaultFolder(picked).entries.map((entry) =>
    entry.file.webkitRelativePath || !isImportable(entry.fileName) ? entry : includeSkippedEntry(entry),
  )
  const others = entries.filter(({ fileName }) => !isImportable(fileName))
  const notes = entries.filter(({ fileName, kind }) => kind !== 'skipped' && isImportable(fileName))
  const files = buildAttachmentIndex(others, notes)
  const records: ImportFileRecord[] = []
  // Throws here if a file can't be read, while the picked files are still shown.
  for (const entry of notes) records.push({ ...(await createRecord(entry)), files })
  return records
}

async function createRecord(entry: VaultEntry): Promise<ImportFileRecord> {
  const { fileName, vaultPath, size, lastModified } = entry
  const base = { name: vaultPath, title: removeExtension(fileName), size, lastModified, selected: true }
  const read = () => readVaultText(entry)
  if (/\.pdf$/i.test(fileName)) {
    const text = await readPdfText(await openVaultFile(entry), fileName)
    return { ...base, source: 'pdf', read: async () => text }
  }
  if (/\.html?$/i.test(fileName)) {
    const page = await read()
    return { ...base, title: titleFromHtml(page, base.title), source: detectSavedPageSource(page), read }
  }
  return { ...base, source: /\.txt$/i.test(fileName) ? 'txt' : 'md', read }
}

/** Reads an archive of notes. A package of our own format becomes a single record. */
export async function readMarkdownFromZipWithMeta(file: File): Promise<ZipImportResult> {
  const { entries, topFolder = '' } = await readVaultZip(file)
  const find = (name: string) => entries.find(({ vaultPath }) => vaultPath === name)
  const manifest = await readJson(find('manifest.json'))
  if (isOwnPackage(manifest)) {
    const title = file.name.replace(/(?:\.sorna)?\.zip$/i, '') || t('importedNotes.sornaPackage')
    const record: ImportFileRecord = {
      name: file.name,
      title,
      size: file.size,
      selected: true,
      source: 'sorna-package',
      read: async () => '',
      __sornaRoundTripPackage: file,
    }
    return { files: [record], meta: { version: String(manifest.formatVersion), app: 'sorna-note' } }
  }
  const metadata = (await readJson(find('metadata.json'))) as ExportMetadata | null
  const meta = metadata?.app === 'sorna-note' ? metadata : null
  const rootName = cleanFolderName(file.name.replace(/\.zip$/i, '')) || t(DEFAULT_IMPORT_NOTEBOOK_NAME)
  const archived = readArchivedNotes(meta)
  const includedEntries = meta
    ? entries.filter(({ vaultPath }) => !archiveMetadataFiles.has(vaultPath)).map(includeOwnFiles(archived))
    : entries
  const referencedPaths = await findReferencedPaths(includedEntries, buildAttachmentIndex(includedEntries))
  const notes = includedEntries.filter(
    ({ fileName, vaultPath, kind }) => kind !== 'skipped' && isImportable(fileName) && !referencedPaths.has(vaultPath),
  )
  const noteSet = new Set(notes)
  // PDF files become notes that also contain the file.
  const files = includedEntries.filter((entry) => !noteSet.has(entry) || entry.kind === 'pdf')
  const index = { ...buildAttachmentIndex(files, notes), archivedNotes: archived }
  const order = new Map([...archived.keys()].map((path, index) => [path, index]))
  const newIds = new Map<string, string>()
  const orderOf = ({ name }: ImportFileRecord) => order.get(name) ?? order.size
  const records: ImportFileRecord[] = []
  for (const entry of notes) {
    const { vaultPath } = entry
    const archivedNote = archived.get(vaultPath)
    const { id, folders: notebookPath = notebookPathOf(`${topFolder}/${vaultPath}`, rootName) } = archivedNote ?? {}
    const record = await createArchivedRecord(entry)
    if (archivedNote?.title) record.title = String(archivedNote.title)
    const archiveIds = id ? { id: String(id).toLowerCase(), newIds } : undefined
    records.push({ ...record, notebookPath, notebookName: notebookPath.at(-1), files: index, archiveIds })
  }
  return { files: records.sort((a, b) => orderOf(a) - orderOf(b)), meta }
}

/** The original folders of the notes, by path. Our own archives contain all folders side by side. */
function readArchivedNotes(meta: ExportMetadata | null): Map<string, ArchivedNote> {
  const places = Array.isArray(meta?.places) ? meta.places : []
  const isName = (name: unknown) => typeof name === 'string' && name.trim() !== ''
  const readable = places.filter((place) => Array.isArray(place?.folders) && place.folders.every(isName))
  return new Map(readable.map((place) => [normalizeVaultPath(String(place.file)), place]))
}

/** Includes notes of our own archives and their files even if their names look like system files. */
function includeOwnFiles(archived: ReadonlyMap<string, ArchivedNote>): (entry: VaultEntry) => VaultEntry {
  const folderPaths = new Set(
    [...archived.keys()].map((path) => [vaultDirName(path), 'assets'].filter(Boolean).join('/')),
  )
  return (entry) => {
    const { vaultPath } = entry
    return archived.has(vaultPath) || folderPaths.has(vaultDirName(vaultPath)) ? includeSkippedEntry(entry) : entry
  }
}

/** The note of a PDF contains its text and a link to the file, which also has images and scanned pages. */
async function createArchivedRecord(entry: VaultEntry): Promise<ImportFileRecord> {
  if (!/\.pdf$/i.test(entry.fileName)) return createRecord(entry)
  const { vaultPath: name, fileName, size, lastModified } = entry
  const url = `/${name.split('/').map(encodeURIComponent).join('/')}`
  const link = `<p><a href="${escapeHtmlAttribute(url)}">${escapeHtmlText(fileName)}</a></p>`
  async function read(): Promise<string> {
    const text = await readPdfText(await openVaultFile(entry), fileName).catch((error: unknown) => {
      if (error instanceof PdfImportError) return ''
      throw error
    })
    return link + text
  }
  return { name, title: removeExtension(fileName), size, lastModified, selected: true, source: 'pdf', read }
}

/** Paths of the files that notes refer to. They don't become notes. */
async function findReferencedPaths(entries: readonly VaultEntry[], index: VaultAttachmentIndex): Promise<Set<string>> {
  const referencedPaths = new Set<string>()
  const candidates = entries.filter(({ fileName, kind }) => kind !== 'note' && isImportable(fileName))
  if (candidates.length === 0) return referencedPaths
  for (const entry of entries) {
    if (entry.kind !== 'note') continue
    // Errors are reported when the file is imported.
    const text = await readVaultText(entry).catch(() => '')
    for (const { resolution } of collectVaultReferences(text, entry.vaultPath, index)) {
      if (resolution.entry) referencedPaths.add(resolution.entry.vaultPath)
    }
  }
  return referencedPaths
}

async function readJson(entry: VaultEntry | undefined): Promise<Record<string, unknown> | null> {
  if (!entry) return null
  try {
    return JSON.parse(await readVaultText(entry)) as Record<string, unknown>
  } catch (error) {
    console.warn(`[import] ${entry.fileName} is no JSON:`, error)
    return null
  }
}

function isOwnPackage(manifest: Record<string, unknown> | null): manifest is Record<string, unknown> {
  const version = Number(manifest?.formatVersion)
  return manifest?.format === 'sorna-package' && manifest.app === 'sorna-note' && (version === 1 || version === 2)
}

/** Folder names from the top. The first is `rootName`, the name of the archive. */
export function notebookPathOf(path: string, rootName: string): string[] {
  const folders = path
    .split('/')
    .slice(0, -1)
    .filter((name) => !assetFolders.has(name.toLowerCase()))
    .map(cleanFolderName)
    .filter(Boolean)
  return folders[0] === rootName ? folders : [rootName, ...folders]
}

export function deriveNotebookNameFromFile(name: string | null | undefined): string | null {
  return cleanFolderName(removeExtension((name ?? '').split(/[\\/]/).at(-1) ?? '')) || null
}
