import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import { getCurrentWorkspace } from '@/api/session'
import { escapeHtmlText } from '@/content/escapeHtml'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { formatArchiveSize } from '@/lib/formatBytes'
import type { OnProgress } from '@/lib/transferProgress'
import { createYieldToMain } from '@/lib/yieldToMain'
import { findReferencedFiles, replaceReferences } from '../convert'
import {
  type CreatedNote,
  completeNote,
  confirmBeforeUnload,
  createNoteSender,
  createNoteStore,
  deleteIncompleteNote,
  hasFiles,
  type ImportedLink,
  importSummary,
  isRetryableError,
  missingFileLines,
  type PositionedNote,
  prefetchTexts,
  reserveNoteIds,
  safeUploadFileName,
} from '../importRun'
import { readVaultText, scanVaultFolder, type VaultEntry } from '../obsidian/scanVault'
import { buildAttachmentIndex } from '../obsidian/vaultLinks'
import {
  isYoudaoNote,
  stripFileExtension,
  type YoudaoScan,
  type YoudaoScanEntry,
  youdaoNotebookPath,
} from './scanYoudao'
import {
  bookmarksToMarkdown,
  cleanYoudaoHtml,
  convertDocxToHtml,
  documentPlainText,
  htmlTitleOf,
  htmlToDocumentJson,
  isBookmarkFile,
  markdownToDocumentJson,
  textToParagraphHtml,
} from './youdaoTexts'
import '../texts'

interface YoudaoImportOptions {
  rootName?: string
  onProgress?: OnProgress
  previous?: YoudaoImportResult
}

export interface YoudaoImportResult {
  noteCount: number
  attachmentCount: number
  errors: string[]
  /** Report lines for references to files that the export doesn't contain. */
  missingReferences: string[]
  /** Paths of the stored entries. A retry skips them. */
  storedPaths: string[]
}

const openXml = 'application/vnd.openxmlformats-officedocument'

const mimeTypes: Record<string, string> = {
  pdf: 'application/pdf',
  doc: 'application/msword',
  docx: `${openXml}.wordprocessingml.document`,
  xls: 'application/vnd.ms-excel',
  xlsx: `${openXml}.spreadsheetml.sheet`,
  ppt: 'application/vnd.ms-powerpoint',
  pptx: `${openXml}.presentationml.presentation`,
  zip: 'application/zip',
  rar: 'application/vnd.rar',
  '7z': 'application/x-7z-compressed',
  epub: 'application/epub+zip',
  xmind: 'application/vnd.xmind.workbook',
}

export const defaultYoudaoRoot = () => t('youdaoImport.youdaoNotes')

/** Imports each selected file as a note: with its text, or else with the file itself. */
export function importYoudaoExport(scan: YoudaoScan, options: YoudaoImportOptions): Promise<YoudaoImportResult> {
  return confirmBeforeUnload(() => runYoudaoImport(scan, options))
}

async function runYoudaoImport(
  scan: YoudaoScan,
  { rootName, onProgress, previous }: YoudaoImportOptions,
): Promise<YoudaoImportResult> {
  const root = rootName?.trim() || defaultYoudaoRoot()
  const result: YoudaoImportResult = {
    noteCount: 0,
    attachmentCount: 0,
    errors: [],
    missingReferences: [],
    storedPaths: [],
  }
  const { errors, storedPaths } = result
  const previousPaths = new Set(previous?.storedPaths)
  /** Notes that are stored without some of their files. A retry may complete them. */
  const incompletePaths = new Set<string>()
  const selectedEntries = scan.entries
    .filter(({ selected, kind }) => selected && kind !== 'skipped')
    .map((entry, position) => ({ entry, position }))
  const notes = selectedEntries.filter(({ entry }) => isYoudaoNote(entry))
  const files = selectedEntries.filter(({ entry }) => !isYoudaoNote(entry))
  const total = selectedEntries.length
  const store = createNoteStore(total)
  const report = (phase: string, current: number, message: string) => onProgress?.({ phase, current, total, message })

  const vaultEntries = vaultEntriesOf(scan)
  const entriesByVaultPath = new Map([...vaultEntries].map(([entry, { vaultPath }]) => [vaultPath, entry]))
  const pathOf = (entry: YoudaoScanEntry) => vaultEntries.get(entry)?.vaultPath ?? ''
  const linkableNotes = scan.entries.filter(
    (entry) => isYoudaoNote(entry) && (entry.selected || previousPaths.has(entry.relPath)),
  )
  const ids = await reserveNoteIds(
    { workspaceId: getCurrentWorkspace(), folder: root, format: 'tiptap-json' },
    [...linkableNotes, ...files.map(({ entry }) => entry)].map((entry) => {
      const { size, lastModified } = entry.file
      return { path: pathOf(entry), size, lastModified }
    }),
  )
  const noteUrls = new Map(linkableNotes.map((entry) => [pathOf(entry), ids.urlOf(pathOf(entry))]))
  /** All files of the export, since notes may refer to files that aren't selected. */
  const index = buildAttachmentIndex(
    [...vaultEntries.values()],
    [...vaultEntries.values()].filter(({ kind }) => kind === 'note'),
  )
  const referencedFiles = new Set<YoudaoScanEntry>()
  /** Notes that are stored already, or may be stored by a retry. Links to them stay. */
  const expectedPaths = new Set(linkableNotes.filter(({ relPath }) => previousPaths.has(relPath)).map(pathOf))

  const sender = createNoteSender<PositionedNote & { entry: YoudaoScanEntry; links: ImportedLink[] }>(store, {
    onStored({ entry, links }, created) {
      result.noteCount += 1
      storedPaths.push(entry.relPath)
      ids.addStored(pathOf(entry), created, links)
    },
    onFailed({ entry }, error) {
      errors.push(`${entry.relPath}: ${messageOf(error)}`)
      if (isRetryableError(error)) expectedPaths.add(pathOf(entry))
    },
    onIncomplete({ entry }, error, file) {
      incompletePaths.add(entry.relPath)
      errors.push(`${(file && entriesByVaultPath.get(file.vaultPath)?.relPath) ?? entry.relPath}: ${messageOf(error)}`)
    },
  })
  const missingLines = new Set(previous?.missingReferences)
  const textOf = prefetchTexts(
    notes.map(({ entry }) => entry),
    async (entry) => (entry.kind === 'note-docx' ? '' : readVaultText(entry)),
  )
  const pause = createYieldToMain()
  if (notes.length > 0) report('reading', 0, t('youdaoImport.readingNotes'))
  for (const [entryIndex, { entry, position }] of notes.entries()) {
    try {
      await importTextNote(entry, position, await textOf(entryIndex))
    } catch (error) {
      errors.push(`${entry.relPath}: ${messageOf(error)}`)
    }
    report('reading', entryIndex + 1, `${t('youdaoImport.reading')} ${entryIndex + 1}/${total}`)
    await pause()
  }
  await sender.end()
  for (const { path, originalTarget } of await ids.completeLinks((path) => expectedPaths.has(path))) {
    missingLines.add(missingFileLines.missing(entriesByVaultPath.get(path)?.relPath ?? path, originalTarget))
  }
  result.missingReferences.push(...missingLines)

  const unreferencedFiles = files.filter(({ entry }) => !referencedFiles.has(entry))
  for (const [entryIndex, { entry, position }] of unreferencedFiles.entries()) {
    const message = `${t('youdaoImport.uploadingFile')} ${entryIndex + 1}/${unreferencedFiles.length}: ${entry.fileName}`
    report('uploading', notes.length + entryIndex, message)
    try {
      await importFileNote(entry, position)
      result.noteCount += 1
      result.attachmentCount += 1
      storedPaths.push(entry.relPath)
    } catch (error) {
      errors.push(`${entry.relPath}: ${messageOf(error)}`)
    }
  }

  const finishedPaths = new Set(storedPaths.filter((path) => !incompletePaths.has(path)))
  const finishedEntries = scan.entries.filter(({ relPath }) => finishedPaths.has(relPath))
  await ids.releaseIds(errors.length > 0 ? finishedEntries.map(pathOf) : undefined)

  /** Imports a text with the files that it refers to. These don't become notes. */
  async function importTextNote(entry: YoudaoScanEntry, position: number, text: string): Promise<void> {
    const record = { files: index, name: pathOf(entry), source: sourceOf(entry) }
    const references = findReferencedFiles(record, text)
    for (const target of references.missing) missingLines.add(missingFileLines.missing(entry.relPath, target))
    const filesToUpload = references.files.filter(({ vaultPath }) => {
      const file = entriesByVaultPath.get(vaultPath)
      return file && (file.selected || previousPaths.has(file.relPath))
    })
    const convertText = (urls: ReadonlyMap<string, string>) =>
      convert(entry, replaceReferences(record, text, urls, 'tiptap-json'))
    const note = {
      ...(await convertText(noteUrls)),
      ...folderOf(entry, root),
      id: ids.takeId(pathOf(entry)),
    }
    const sent = { entry, place: position, note, links: references.links }
    if (filesToUpload.length === 0) {
      await sender.add(sent)
      return
    }
    for (const { vaultPath } of filesToUpload) referencedFiles.add(entriesByVaultPath.get(vaultPath) as YoudaoScanEntry)
    await sender.addWithFiles({
      sent,
      files: filesToUpload,
      convertText(urls) {
        result.attachmentCount += urls.size
        for (const path of urls.keys()) storedPaths.push(entriesByVaultPath.get(path)?.relPath ?? '')
        return convertText(new Map([...noteUrls, ...urls]))
      },
    })
  }

  /** Imports a file as a note that contains it. Deletes the note if the upload fails. */
  async function importFileNote(entry: YoudaoScanEntry, position: number): Promise<void> {
    const { fileName, file } = entry
    const name = `<strong>${escapeHtmlText(fileName)}</strong>`
    const title = stripFileExtension(fileName) || fileName
    const [created] = await store([
      {
        place: position,
        note: {
          id: ids.takeId(pathOf(entry)),
          title,
          contentText: title,
          contentFormat: 'tiptap-json',
          ...folderOf(entry, root),
          content: htmlToDocumentJson(t('youdaoImport.pUploadingP', { name })),
        },
      },
    ])
    if (!created || (await hasFiles(created))) return
    try {
      await attachFile(created, entry, file)
    } catch (error) {
      await deleteIncompleteNote(created).catch(() => {
        errors.push(t('youdaoImport.unfinishedNoteStillThere', { relPath: entry.relPath, title }))
      })
      throw error
    }
  }

  if (errors.length > 0) report('error', total, t('youdaoImport.finishedFailed', { length: errors.length }))
  else report('done', total, importSummary(result))
  return result
}

function folderOf({ relPath }: YoudaoScanEntry, root: string): Pick<ImportNote, 'notebookPath' | 'notebookName'> {
  const notebookPath = youdaoNotebookPath(relPath, root)
  return { notebookPath, notebookName: notebookPath.at(-1) }
}

async function attachFile(created: CreatedNote, { kind, fileName, size }: YoudaoScanEntry, file: File): Promise<void> {
  const type = file.type || youdaoMimeType(fileName)
  const { url } = await api.attachments.upload(created.id, new File([file], safeUploadFileName(fileName), { type }))
  if (!url) throw new Error(t('youdaoImport.serverGaveNoAddress'))
  const html =
    kind === 'image'
      ? `<p><img src="${escapeHtmlText(url)}" alt="${escapeHtmlText(fileName)}"></p>`
      : attachmentCardHtml(fileName, url, size)
  const content = htmlToDocumentJson(html)
  await completeNote(created, { content, contentText: fileName, contentFormat: 'tiptap-json' })
}

function attachmentCardHtml(fileName: string, url: string, size: number): string {
  const link = `<a href="${escapeHtmlText(url)}" target="_blank" rel="noopener">${t('youdaoImport.download')}</a>`
  return [
    `<p>📎 <strong>${escapeHtmlText(fileName)}</strong></p>`,
    `<p>${link} · ${formatArchiveSize(size)}</p>`,
    `<p><em>${t('youdaoImport.importedFromYoudao')}</em></p>`,
  ].join('')
}

function vaultEntriesOf({ entries }: YoudaoScan): Map<YoudaoScanEntry, VaultEntry> {
  const scanned = scanVaultFolder(entries.map(({ file }) => file)).entries
  return new Map(
    entries.flatMap((entry, index) => {
      const vaultEntry = scanned[index]
      return vaultEntry ? [[entry, isYoudaoNote(entry) ? { ...vaultEntry, kind: 'note' } : vaultEntry]] : []
    }),
  )
}

/** The syntax of the references in its text. */
function sourceOf({ kind }: YoudaoScanEntry): 'md' | 'html' | 'txt' {
  if (kind === 'note-md') return 'md'
  return kind === 'note-html' ? 'html' : 'txt'
}

async function convert({ kind, fileName, file }: YoudaoScanEntry, text: string): Promise<ImportNote> {
  const title = stripFileExtension(fileName)
  function createNote(content: string, name = title): ImportNote {
    return {
      title: name,
      content,
      contentText: documentPlainText(content),
      contentFormat: 'tiptap-json',
    }
  }
  if (kind === 'note-docx') {
    const empty = t('youdaoImport.emptyDocument')
    return createNote(htmlToDocumentJson((await convertDocxToHtml(file)) || empty))
  }
  switch (kind) {
    case 'note-md':
      return createNote(markdownToDocumentJson(text))
    case 'note-failure-notice': {
      const name = t('youdaoImport.notExported')
      return createNote(htmlToDocumentJson(textToParagraphHtml(text)), name)
    }
    case 'note-html':
    case 'note-bookmark':
      if (isBookmarkFile(text)) {
        const empty = `# ${title}\n\n${t('youdaoImport.noBookmarks')}`
        return createNote(markdownToDocumentJson(bookmarksToMarkdown(text) || empty))
      }
      return createNote(htmlToDocumentJson(cleanYoudaoHtml(text)), htmlTitleOf(text, title))
    default:
      return createNote(htmlToDocumentJson(textToParagraphHtml(text)))
  }
}

function youdaoMimeType(fileName: string): string {
  const extension = /\.([^.]*)$/.exec(fileName)?.[1]?.toLowerCase() ?? ''
  return Object.hasOwn(mimeTypes, extension) ? (mimeTypes[extension] as string) : 'application/octet-stream'
}
