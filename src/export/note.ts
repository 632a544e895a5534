/*
 * Exports one note in one of three ways: as Markdown with its images inlined, as a plain Markdown
 * file, or as an archive if the text has embedded images or relative attachment links. The server
 * is asked for the archive first, and the device builds it if that fails other than by a
 * rejection. Each way resolves to whether the file was saved, and exportSingleNote turns false
 * into "cancelled" and errors into a progress report. Lost images don't fail the export: they are
 * reported as an error phase, which the done phase follows.
 */
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { Note } from '@/api/records'
import type { ExportNoteRecord } from '@/api/routes/transfer'
import { saveBlob } from '@/files/download'
import { t } from '@/i18n'
import type { OnProgress } from '@/lib/transferProgress'
import { buildFrontMatter, createImageStats, createWarningsFile } from './archiveMetadata'
import { createArchiveFolder, sanitizeFileName } from './archiveNames'
import { createArchiveWriter } from './archiveWriter'
import { removeServerOrigin } from './assets'
import { findAttachments, isRelativeUrl } from './attachmentUrls'
import { type MarkdownOptions, packNote, toMarkdownWithImages } from './folder'
import { waitForMarkdownExportJob } from './job'
import { noteToExportMarkdown } from './noteText'
import { describeMissingImages, reportExportFailure } from './progress'
import './texts'

interface NoteExportOptions extends MarkdownOptions {
  onProgress?: OnProgress
}

/** Exports a Markdown file, or a ZIP archive with the note's files. "cancelled": in the phone's save dialog. */
export async function exportSingleNote(
  noteOrId: Note | string,
  { inlineImages, onProgress = () => {} }: NoteExportOptions = {},
): Promise<boolean | 'cancelled'> {
  let isSaved: boolean
  try {
    const note = typeof noteOrId === 'string' ? await api.getNote(noteOrId) : noteOrId
    const fallbackName = note.contentFormat === 'markdown' ? '未命名' : t('common.untitledNote')
    const name = sanitizeFileName(note.title, fallbackName)
    // Only the inlining branch fills these counts. A local archive keeps its own and reports them
    // itself, so the check after saving can't report them twice.
    const stats = createImageStats()
    if (inlineImages) {
      isSaved = await saveText(name, note, await toMarkdownWithImages(note, stats))
      if (stats.failed > 0) {
        console.warn('[exportSingleNote]', stats.failed, 'image(s) failed to inline; src normalized to relative path.')
      }
    } else {
      const { markdown, images: embeddedImages } = noteToExportMarkdown(note, createArchiveFolder(name))
      const text = removeServerOrigin(markdown)
      // One embedded image or one relative attachment link is enough for an archive. Otherwise the
      // file gets the text from before removeServerOrigin, so its links stay as they were.
      if (embeddedImages.length === 0 && !findAttachments(text).some(isRelativeUrl)) {
        isSaved = await saveText(name, note, markdown)
      } else isSaved = await saveWithFiles(name, note, { markdown: text, inlineAssets: embeddedImages }, onProgress)
    }
    // Comes before the progress calls below, so a cancelled save reports neither missing images
    // nor completion.
    if (!isSaved) return 'cancelled'
    if (stats.failed > 0) {
      onProgress({
        phase: 'error',
        current: stats.failed,
        total: stats.failed,
        message: describeMissingImages(stats),
      })
    }
    onProgress({ phase: 'done', current: 1, total: 1, message: t('export.exportComplete') })
    return true
  } catch (error) {
    console.error('[export] failed:', error)
    return reportExportFailure(error, onProgress)
  }
}

function saveText(name: string, note: Note, markdown: string): Promise<boolean> {
  const file = new Blob([buildFrontMatter(note), markdown], { type: 'text/markdown;charset=utf-8' })
  return saveBlob(file, createArchiveFolder('').addNote(name))
}

type ConvertedText = Pick<ExportNoteRecord, 'markdown' | 'inlineAssets'>

/** Lets the server create the archive. If it is unreachable, creates it here with the files on this device. */
async function saveWithFiles(name: string, note: Note, text: ConvertedText, onProgress: OnProgress): Promise<boolean> {
  const { id, title, createdAt, updatedAt, contentFormat } = note
  const record = { id, title, notebookName: null, createdAt, updatedAt, contentFormat, ...text }
  try {
    const { job } = await api.createMarkdownExportJob([record], { layout: 'flat', filenameBase: name })
    const { downloadToken, filename, warnings, message } = await waitForMarkdownExportJob(job)
    await api.downloadMarkdownExport(downloadToken, filename)
    if (!warnings) return true
    console.warn(`[exportSingleNote] ${message}`)
    // The archive has been downloaded by now, so warnings still count as success: the caller sends
    // the done phase after this one.
    onProgress({ phase: 'error', current: warnings, total: warnings, message: message ?? '' })
    return true
  } catch (error) {
    // A rejection goes on to the catch of exportSingleNote. Any other failure, even while waiting
    // for the job or downloading, starts over with a local archive.
    if (classifyFailure(error) === 'rejected') throw error
    return saveLocalArchive(name, note, onProgress)
  }
}

async function saveLocalArchive(name: string, note: Note, onProgress: OnProgress): Promise<boolean> {
  const archive = createArchiveWriter()
  const stats = createImageStats()
  const folder = createArchiveFolder('')
  await packNote(archive, { folder, path: folder.addNote(name) }, note, stats, {})
  // Must run after packNote, which gets the counts to fill, and before finish, so that the list
  // becomes part of the archive.
  if (stats.failed > 0) {
    const scope = { scope: 'notebook', rootNotebookId: null, rootNotebookName: null } as const
    await archive.add('export-warnings.json', createWarningsFile(scope, stats))
  }
  const isSaved = await saveBlob(await archive.finish(), `${name}.zip`)
  if (!isSaved || stats.failed === 0) return isSaved
  onProgress({
    phase: 'error',
    current: stats.failed,
    total: stats.failed,
    message: describeMissingImages(stats),
  })
  return true
}
