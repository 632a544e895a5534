import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import { escapeHtmlText } from '@/content/escapeHtml'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { createPauses } from '@/lib/pauses'
import type { OnProgress } from '@/lib/transferProgress'
import { filesShownIn } from '../convert'
import {
  askBeforeLeaving,
  type CreatedNote,
  completeNote,
  createNoteSender,
  createNoteStore,
  dropUnfinished,
  formatImportFileSize,
  importedText,
  leftOut,
  type PlacedNote,
  readText,
  safeUploadFileName,
  textsInTurn,
} from '../importRun'
import { scanVaultFolder } from '../obsidian/scanVault'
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
  /** What the try before this one has told. */
  earlier?: YoudaoImportResult
}

export interface YoudaoImportResult {
  noteCount: number
  attachmentCount: number
  errors: string[]
  /** What notes show or lead to, and the export lacks. */
  missingReferences: string[]
  /** The paths of what has arrived: another try leaves it out. */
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

/** The outermost folder, unless people name another. */
export const defaultYoudaoRoot = () => t('youdaoImport.youdaoNotes')

/** Every selected file becomes a note: texts as such, all others as what the note holds. */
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
  const work = scan.entries
    .filter(({ selected, kind }) => selected && kind !== 'skipped')
    .map((entry, place) => ({ entry, place }))
  const notes = work.filter(({ entry }) => isYoudaoNote(entry))
  const files = work.filter(({ entry }) => !isYoudaoNote(entry))
  const total = work.length
  const store = createNoteStore(total)
  const report = (phase: string, current: number, message: string) => onProgress?.({ phase, current, total, message })

  const sender = createNoteSender<PlacedNote & { entry: YoudaoScanEntry }>(store, {
    stored({ entry }) {
      result.noteCount += 1
      stored.push(entry.relPath)
    },
    failed: ({ entry }, error) => errors.push(`${entry.relPath}: ${messageOf(error)}`),
  })
  const missingIn = missingFinder(scan)
  const missing = new Set(earlier?.missingReferences)
  const textOf = textsInTurn(
    notes.map(({ entry }) => entry),
    async ({ kind, file }) => (kind === 'note-docx' ? '' : readText(file)),
  )
  const pause = createPauses()
  if (notes.length > 0) report('reading', 0, t('youdaoImport.readingNotes'))
  for (const [at, { entry, place }] of notes.entries()) {
    try {
      const text = await textOf(at)
      await sender.add({ entry, place, note: { ...(await convert(entry, text)), ...folderOf(entry, root) } })
      for (const reference of missingIn(entry, text)) missing.add(reference)
    } catch (error) {
      errors.push(`${entry.relPath}: ${messageOf(error)}`)
    }
    report('reading', at + 1, `${t('youdaoImport.reading')} ${at + 1}/${total}`)
    await pause()
  }
  await sender.end()
  result.missingReferences.push(...missing)

  for (const [at, { entry, place }] of files.entries()) {
    const saying = `${t('youdaoImport.uploadingFile')} ${at + 1}/${files.length}: ${entry.fileName}`
    report('uploading', notes.length + at, saying)
    try {
      await bringFile(entry, place)
      result.noteCount += 1
      result.attachmentCount += 1
      stored.push(entry.relPath)
    } catch (error) {
      errors.push(`${entry.relPath}: ${messageOf(error)}`)
    }
  }

  /** A note that holds one file. Without the file, there is no note either. */
  async function bringFile(entry: YoudaoScanEntry, place: number): Promise<void> {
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
    `<p>${link} · ${formatImportFileSize(size)}</p>`,
    `<p><em>${t('youdaoImport.importedFromYoudao')}</em></p>`,
  ].join('')
}

/** Looks among all files of the export, whether they are selected or not. */
function missingFinder(scan: YoudaoScan): (entry: YoudaoScanEntry, text: string) => string[] {
  const { entries } = scanVaultFolder(scan.entries.map(({ file }) => file))
  const files = buildAttachmentIndex(
    entries,
    entries.filter(({ kind }) => kind === 'note'),
  )
  const paths = new Map(entries.map(({ file, vaultPath }) => [file, vaultPath]))
  return ({ kind, file, relPath }, text) => {
    if (kind !== 'note-md' && kind !== 'note-html') return []
    const source = kind === 'note-md' ? 'md' : 'html'
    const { missing } = filesShownIn({ files, name: paths.get(file) ?? '', source }, text)
    return missing.map((target) => leftOut.missing(relPath, target))
  }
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
