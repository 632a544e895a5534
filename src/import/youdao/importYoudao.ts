import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import { getCurrentWorkspace } from '@/api/session'
import { escapeHtmlText } from '@/content/escapeHtml'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { formatArchiveSize } from '@/lib/formatBytes'
import type { OnProgress } from '@/lib/transferProgress'
import { createYieldToMain } from '@/lib/yieldToMain'
import { filesShownIn, withAddresses } from '../convert'
import {
  askBeforeLeaving,
  type CreatedNote,
  completeNote,
  createNoteSender,
  createNoteStore,
  dropUnfinished,
  type ImportedLink,
  importedText,
  isRetryableError,
  leftOut,
  type PlacedNote,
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
  earlier?: YoudaoImportResult
}

export interface YoudaoImportResult {
  noteCount: number
  attachmentCount: number
  errors: string[]
  /** Report lines for references to files that the export doesn't contain. */
  missingReferences: string[]
  /** Paths of the stored entries. A retry skips them. */
  stored: string[]
}

const openXml = 'application/vnd.openxmlformats-officedocument'

const types: Record<string, string> = {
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

/** Default name of the root folder. */
export const defaultYoudaoRoot = () => t('youdaoImport.youdaoNotes')

/** Imports each selected file as a note. Notes of other file types contain the file. */
export function importYoudaoExport(scan: YoudaoScan, options: YoudaoImportOptions): Promise<YoudaoImportResult> {
  return askBeforeLeaving(() => run(scan, options))
}

async function run(
  scan: YoudaoScan,
  { rootName, onProgress, earlier }: YoudaoImportOptions,
): Promise<YoudaoImportResult> {
  const root = rootName?.trim() || defaultYoudaoRoot()
  const result: YoudaoImportResult = {
    noteCount: 0,
    attachmentCount: 0,
    errors: [],
    missingReferences: [],
    stored: [],
  }
  const { errors, stored } = result
  const before = new Set(earlier?.stored)
  const work = scan.entries
    .filter(({ selected, kind }) => selected && kind !== 'skipped')
    .map((entry, place) => ({ entry, place }))
  const notes = work.filter(({ entry }) => isYoudaoNote(entry))
  const files = work.filter(({ entry }) => !isYoudaoNote(entry))
  const total = work.length
  const store = createNoteStore(total)
  const report = (phase: string, current: number, message: string) => onProgress?.({ phase, current, total, message })

  const places = vaultEntriesOf(scan)
  const entryAt = new Map([...places].map(([entry, { vaultPath }]) => [vaultPath, entry]))
  const pathOf = (entry: YoudaoScanEntry) => places.get(entry)?.vaultPath ?? ''
  const linked = scan.entries.filter((entry) => isYoudaoNote(entry) && (entry.selected || before.has(entry.relPath)))
  const ids = reserveNoteIds(
    [getCurrentWorkspace(), root],
    linked.map((entry) => ({ path: pathOf(entry), size: entry.size })),
  )
  const noteAddresses = new Map(linked.map((entry) => [pathOf(entry), ids.addressOf(pathOf(entry))]))
  /** All files of the export, since notes may refer to files that aren't selected. */
  const index = buildAttachmentIndex(
    [...places.values()],
    [...places.values()].filter(({ kind }) => kind === 'note'),
  )
  const shown = new Set<YoudaoScanEntry>()
  /** Notes that are stored already, or may be stored by a retry. Links to them stay. */
  const awaited = new Set(linked.filter(({ relPath }) => before.has(relPath)).map(pathOf))

  const sender = createNoteSender<PlacedNote & { entry: YoudaoScanEntry; links: ImportedLink[] }>(store, {
    stored({ entry, links }, created) {
      result.noteCount += 1
      stored.push(entry.relPath)
      ids.arrive(pathOf(entry), created, links)
    },
    failed({ entry }, error) {
      errors.push(`${entry.relPath}: ${messageOf(error)}`)
      if (isRetryableError(error)) awaited.add(pathOf(entry))
    },
    incomplete({ entry }, error, file) {
      errors.push(`${(file && entryAt.get(file.vaultPath)?.relPath) ?? entry.relPath}: ${messageOf(error)}`)
    },
  })
  const missing = new Set(earlier?.missingReferences)
  const textOf = prefetchTexts(
    notes.map(({ entry }) => entry),
    async (entry) => (entry.kind === 'note-docx' ? '' : readVaultText(entry)),
  )
  const pause = createYieldToMain()
  if (notes.length > 0) report('reading', 0, t('youdaoImport.readingNotes'))
  for (const [at, { entry, place }] of notes.entries()) {
    try {
      await importText(entry, place, await textOf(at))
    } catch (error) {
      errors.push(`${entry.relPath}: ${messageOf(error)}`)
    }
    report('reading', at + 1, `${t('youdaoImport.reading')} ${at + 1}/${total}`)
    await pause()
  }
  await sender.end()
  for (const { path, written } of await ids.settleLinks((path) => awaited.has(path))) {
    missing.add(leftOut.missing(entryAt.get(path)?.relPath ?? path, written))
  }
  if (errors.length === 0) ids.release()
  result.missingReferences.push(...missing)

  const others = files.filter(({ entry }) => !shown.has(entry))
  for (const [at, { entry, place }] of others.entries()) {
    const saying = `${t('youdaoImport.uploadingFile')} ${at + 1}/${others.length}: ${entry.fileName}`
    report('uploading', notes.length + at, saying)
    try {
      await importFile(entry, place)
      result.noteCount += 1
      result.attachmentCount += 1
      stored.push(entry.relPath)
    } catch (error) {
      errors.push(`${entry.relPath}: ${messageOf(error)}`)
    }
  }

  /** Imports a text with the files that it refers to. These don't become notes. */
  async function importText(entry: YoudaoScanEntry, place: number, text: string): Promise<void> {
    const record = { files: index, name: pathOf(entry), source: sourceOf(entry) }
    const found = filesShownIn(record, text)
    for (const target of found.missing) missing.add(leftOut.missing(entry.relPath, target))
    const brought = found.files.filter(({ vaultPath }) => {
      const file = entryAt.get(vaultPath)
      return file && (file.selected || before.has(file.relPath))
    })
    const write = (whole: string, addresses: ReadonlyMap<string, string>) =>
      convert(entry, withAddresses(record, whole, addresses, 'tiptap-json'))
    const note = {
      ...(await write(text, noteAddresses)),
      ...folderOf(entry, root),
      id: ids.take(pathOf(entry)),
    }
    const sent = { entry, place, note, links: found.links }
    if (brought.length === 0) {
      await sender.add(sent)
      return
    }
    for (const { vaultPath } of brought) shown.add(entryAt.get(vaultPath) as YoudaoScanEntry)
    await sender.addWithFiles({
      sent,
      files: brought,
      text,
      write(whole, urls) {
        result.attachmentCount += urls.size
        for (const path of urls.keys()) stored.push(entryAt.get(path)?.relPath ?? '')
        return write(whole, new Map([...noteAddresses, ...urls]))
      },
    })
  }

  /** Imports a file as a note that contains it. Deletes the note if the upload fails. */
  async function importFile(entry: YoudaoScanEntry, place: number): Promise<void> {
    const { fileName, file } = entry
    const name = `<strong>${escapeHtmlText(fileName)}</strong>`
    const title = stripFileExtension(fileName) || fileName
    const [created] = await store([
      {
        place,
        note: {
          title,
          contentText: title,
          contentFormat: 'tiptap-json',
          ...folderOf(entry, root),
          content: htmlToDocumentJson(t('youdaoImport.pUploadingP', { name })),
        },
      },
    ])
    if (!created) return
    try {
      await fill(created, entry, file)
    } catch (error) {
      await dropUnfinished(created).catch(() => {
        errors.push(t('youdaoImport.unfinishedNoteStillThere', { relPath: entry.relPath, title }))
      })
      throw error
    }
  }

  if (errors.length > 0) report('error', total, t('youdaoImport.finishedFailed', { length: errors.length }))
  else report('done', total, importedText(result))
  return result
}

function folderOf({ relPath }: YoudaoScanEntry, root: string): Pick<ImportNote, 'notebookPath' | 'notebookName'> {
  const notebookPath = youdaoNotebookPath(relPath, root)
  return { notebookPath, notebookName: notebookPath.at(-1) }
}

async function fill(created: CreatedNote, { kind, fileName, size }: YoudaoScanEntry, file: File): Promise<void> {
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

/** The vault entry of each file, by which references are resolved. */
function vaultEntriesOf({ entries }: YoudaoScan): Map<YoudaoScanEntry, VaultEntry> {
  const scanned = scanVaultFolder(entries.map(({ file }) => file)).entries
  return new Map(
    entries.flatMap((entry, index) => {
      const place = scanned[index]
      return place ? [[entry, isYoudaoNote(entry) ? { ...place, kind: 'note' } : place]] : []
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
  function noteOf(content: string, name = title): ImportNote {
    return {
      title: name,
      content,
      contentText: documentPlainText(content),
      contentFormat: 'tiptap-json',
    }
  }
  if (kind === 'note-docx') {
    const empty = t('youdaoImport.emptyDocument')
    return noteOf(htmlToDocumentJson((await convertDocxToHtml(file)) || empty))
  }
  switch (kind) {
    case 'note-md':
      return noteOf(markdownToDocumentJson(text))
    case 'note-failure-notice': {
      const name = t('youdaoImport.notExported')
      return noteOf(htmlToDocumentJson(textToParagraphHtml(text)), name)
    }
    case 'note-html':
    case 'note-bookmark':
      if (isBookmarkFile(text)) {
        const empty = `# ${title}\n\n${t('youdaoImport.noBookmarks')}`
        return noteOf(markdownToDocumentJson(bookmarksToMarkdown(text) || empty))
      }
      return noteOf(htmlToDocumentJson(cleanYoudaoHtml(text)), htmlTitleOf(text, title))
    default:
      return noteOf(htmlToDocumentJson(textToParagraphHtml(text)))
  }
}

function youdaoMimeType(fileName: string): string {
  const ending = /\.([^.]*)$/.exec(fileName)?.[1]?.toLowerCase() ?? ''
  return Object.hasOwn(types, ending) ? (types[ending] as string) : 'application/octet-stream'
}
