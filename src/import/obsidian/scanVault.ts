/*
 * Turns the files of a folder picker or a ZIP archive into a list of entries, each with its path
 * from the vault's root, a kind and a preset selection. Both sources go through the same
 * classification, which looks at paths and sizes alone; archived files are first given the shape
 * of picked ones, and those that lead outside are appended afterwards as skipped. Contents are
 * fetched later, entry by entry, as a blob or as text.
 */
import { t } from '@/i18n'
import { decodeText } from '@/lib/decodeText'
import type { ArchivedFile } from '@/lib/zipArchive'
import { openPickedArchive } from '../pickedArchive'
import {
  defaultVaultName,
  isSkippedVaultPath,
  normalizeVaultPath,
  sanitizeVaultFolderName,
  type VaultEntryKind,
  vaultBaseName,
  vaultDirName,
  vaultKindOf,
} from './vaultPaths'
import '../texts'

/** A picked file, or one in an archive, which is unpacked on demand. */
export type VaultFile = Pick<File, 'name' | 'size' | 'lastModified'> & {
  /** Set by folder pickers. */
  webkitRelativePath?: string
} & Partial<Pick<ArchivedFile, 'unpack' | 'read'>>

export interface VaultEntry {
  /** Path from the vault's root. Identifies the entry. */
  vaultPath: string
  fileName: string
  notebookPath: string[]
  size: number
  lastModified: number
  kind: VaultEntryKind
  selected: boolean
  /** The path leads out of the archive (`../`), so the file can't be imported. */
  isOutside?: boolean
  file: VaultFile
}

export interface VaultScan {
  rootFolderName: string
  /** The folder that contains all files of the archive, or '' if there is none. */
  topFolder?: string
  entries: VaultEntry[]
  /**
   * `attachments` also counts images, videos and PDFs. `folders` and `totalBytes` include skipped
   * files, but not those outside of the archive.
   */
  stats: Record<'notes' | 'attachments' | 'images' | 'videos' | 'pdfs' | 'folders' | 'totalBytes', number>
}

const maxFileSize = 250 * 2 ** 20
const maxFiles = 20_000

export const scanVaultFolder = (files: readonly VaultFile[]) => scanVaultFiles(files, defaultVaultName)

/** Classifies files by name and size, without reading them. */
export function scanVaultFiles(files: readonly VaultFile[], fallbackRoot: string): VaultScan {
  const paths = files.map((file) => normalizeVaultPath(file.webkitRelativePath || file.name))
  const root = commonRootFolder(paths)
  const folders = new Set<string>()
  const stats = { notes: 0, attachments: 0, images: 0, videos: 0, pdfs: 0, folders: 0, totalBytes: 0 }
  const entries = files.map((file, index): VaultEntry => {
    const path = paths[index] || normalizeVaultPath(file.name)
    // With root `V`, `V/img/p.png` becomes `img/p.png`. System files beside the root, such as
    // `.DS_Store`, lack the prefix and keep their path.
    const vaultPath = normalizeVaultPath(root && path.startsWith(`${root}/`) ? path.slice(root.length + 1) : path)
    const fileName = vaultBaseName(vaultPath) || file.name
    const isSkipped = isSkippedVaultPath(vaultPath) || file.size > maxFileSize
    const kind = isSkipped ? 'skipped' : vaultKindOf(fileName)
    const parentFolders = vaultDirName(vaultPath).split('/').filter(Boolean)
    // Adds each ancestor, since a folder may hold nothing but folders: `a/b/c.md` adds `a` and
    // `a/b`. The set counts each once.
    for (const depth of parentFolders.keys()) folders.add(parentFolders.slice(0, depth + 1).join('/'))
    stats.totalBytes += file.size
    if (kind === 'note') stats.notes += 1
    else if (kind !== 'skipped') stats.attachments += 1
    if (kind === 'image') stats.images += 1
    if (kind === 'video') stats.videos += 1
    if (kind === 'pdf') stats.pdfs += 1
    const { size, lastModified } = file
    const notebookPath = parentFolders.map(sanitizeVaultFolderName)
    return { vaultPath, fileName, notebookPath, size, lastModified, kind, selected: !isSkipped, file }
  })
  stats.folders = folders.size
  return { rootFolderName: sanitizeVaultFolderName(root || fallbackRoot), entries, stats }
}

/** Selects a skipped file. Files outside of the archive and those that are too large stay skipped. */
export function includeSkippedEntry(entry: VaultEntry): VaultEntry {
  if (entry.kind !== 'skipped' || entry.isOutside || entry.size > maxFileSize) return entry
  return { ...entry, kind: vaultKindOf(entry.fileName), selected: true }
}

/** The folder that contains all files of the user. '' if there is none. */
function commonRootFolder(paths: readonly string[]): string {
  // Hidden and system files beside the vault, such as `__MACOSX`, would otherwise leave the paths
  // without a shared root.
  const userPaths = paths.filter((path) => !isSkippedVaultPath(path))
  // The user may have picked a hidden folder.
  const splitPaths = (userPaths.length > 0 ? userPaths : paths).filter(Boolean).map((path) => path.split('/'))
  const [root = ''] = splitPaths[0] ?? []
  // One file at the top level is enough to rule out a root: `V/a.md` and `V/b/c.md` give `V`, but
  // with `x.md` added the result is ''.
  return splitPaths.every((segments) => segments.length > 1 && segments[0] === root) ? root : ''
}

/** Only reads the archive's directory. Files are unpacked on demand. */
export async function readVaultZip(file: File | null | undefined): Promise<VaultScan> {
  if (!file || !/\.zip$/i.test(file.name)) throw new Error(t('vaultImport.chooseZip'))
  const archived = await openPickedArchive(file)
  if (archived.length > maxFiles) {
    throw new Error(t('vaultImport.tooManyFiles', { length: archived.length, mostFiles: maxFiles }))
  }
  const insideFiles = archived.filter(({ path }) => !isOutsidePath(path))
  if (archived.length > 0 && insideFiles.length === 0) throw new Error(t('pickedArchive.foreign'))
  const root = commonRootFolder(insideFiles.map(({ path }) => normalizeVaultPath(path)))
  const fallback = sanitizeVaultFolderName(root || file.name.replace(/\.zip$/i, ''))
  // Without a shared folder, the archive's own name serves as one: `a.md` in `trip.zip` is passed
  // on as `trip/a.md`, and the scan strips `trip` again.
  const toFile = ({ path, size, modified, unpack, read }: ArchivedFile): VaultFile => ({
    name: vaultBaseName(path) || 'file',
    size,
    lastModified: modified || file.lastModified || Date.now(),
    webkitRelativePath: root ? path : `${fallback}/${path}`,
    unpack,
    read,
  })
  const scan = scanVaultFiles(insideFiles.filter(({ path }) => normalizeVaultPath(path)).map(toFile), fallback)
  // These are added after the scan so that they don't enter its stats. They keep their path as
  // written in the archive.
  for (const archivedFile of archived) {
    const { path, size } = archivedFile
    if (!isOutsidePath(path)) continue
    const entryFields = { vaultPath: path, fileName: vaultBaseName(path), notebookPath: [], size, lastModified: 0 }
    scan.entries.push({
      ...entryFields,
      kind: 'skipped',
      selected: false,
      isOutside: true,
      file: toFile(archivedFile),
    })
  }
  return { ...scan, topFolder: root }
}

/**
 * Matches absolute paths, drive letters, NUL characters and `..` as a whole segment: `a/../b`
 * matches even though it ends up inside, `a..b` doesn't.
 */
const isOutsidePath = (path: string) => /^(?:[\\/]|[a-z]:)|(?:^|[\\/])\.\.(?:[\\/]|$)|\0/i.test(path)

export async function openVaultFile({ file }: Pick<VaultEntry, 'file'>): Promise<Blob> {
  // Entries without `unpack` must hold a real `File`, as the cast isn't checked at run time.
  return file.unpack ? file.unpack() : (file as File)
}

export async function readVaultText({ file }: Pick<VaultEntry, 'file'>): Promise<string> {
  const bytes = file.read ? await file.read() : await (await openVaultFile({ file })).arrayBuffer()
  // A byte order mark left in the text would stand before front matter or a heading on the first
  // line.
  return decodeText(bytes).replace(/^\ufeff/, '')
}
