import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { Note } from '@/api/records'
import type { ExportNoteRecord } from '@/api/routes/transfer'
import { saveBlob } from '@/files/download'
import { t } from '@/i18n'
import type { OnProgress } from '@/lib/transferProgress'
import { buildFrontMatter, noImagesYet, warningsFile } from './archiveForm'
import { createArchiveFolder, sanitizeFileName } from './archiveNames'
import { withBareAddresses } from './assets'
import { findAttachments, isBareAddress } from './attachmentAddresses'
import { type MarkdownOptions, packNote, withPicturesInside } from './folder'
import { waitForMarkdownExportJob } from './job'
import { noteToExportMarkdown } from './noteText'
import { createPageArchive } from './pageArchive'
import { describeMissingImages, reportExportFailure } from './progress'
import './texts'

interface NoteExportOptions extends MarkdownOptions {
  onProgress?: OnProgress
}

/**
 * Exports a note as a Markdown file, or with its files as a ZIP archive. "cancelled": the user has closed the phone's
 * save dialog.
 */
export async function exportSingleNote(
  noteOrId: Note | string,
  { inlineImages, onProgress = () => {} }: NoteExportOptions = {},
): Promise<boolean | 'cancelled'> {
  let isSaved: boolean
  try {
    const note = typeof noteOrId === 'string' ? await api.getNote(noteOrId) : noteOrId
    const whenEmpty = note.contentFormat === 'markdown' ? '未命名' : t('common.untitledNote')
    const name = sanitizeFileName(note.title, whenEmpty)
    const images = noImagesYet()
    if (inlineImages) {
      isSaved = await saveText(name, note, await withPicturesInside(note, images))
      if (images.failed > 0) {
        console.warn('[exportSingleNote]', images.failed, 'image(s) failed to inline; src normalized to relative path.')
      }
    } else {
      const { markdown, images: pasted } = noteToExportMarkdown(note, createArchiveFolder(name))
      const text = withBareAddresses(markdown)
      if (pasted.length === 0 && !findAttachments(text).some(isBareAddress)) {
        isSaved = await saveText(name, note, markdown)
      } else isSaved = await saveWithFiles(name, note, { markdown: text, inlineAssets: pasted }, onProgress)
    }
    if (!isSaved) return 'cancelled'
    if (images.failed > 0) {
      onProgress({
        phase: 'error',
        current: images.failed,
        total: images.failed,
        message: describeMissingImages(images),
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
  return saveBlob(file, createArchiveFolder('').nextNote(name))
}

type Converted = Pick<ExportNoteRecord, 'markdown' | 'inlineAssets'>

/** Lets the server create the archive. If it is unreachable, creates it here with the files on this device. */
async function saveWithFiles(name: string, note: Note, text: Converted, onProgress: OnProgress): Promise<boolean> {
  const { id, title, createdAt, updatedAt, contentFormat } = note
  const record = { id, title, notebookName: null, createdAt, updatedAt, contentFormat, ...text }
  try {
    const { job } = await api.createMarkdownExportJob([record], { layout: 'flat', filenameBase: name })
    const { downloadToken, filename, warnings, message } = await waitForMarkdownExportJob(job)
    await api.downloadMarkdownExport(downloadToken, filename)
    if (!warnings) return true
    console.warn(`[exportSingleNote] ${message}`)
    onProgress({ phase: 'error', current: warnings, total: warnings, message: message ?? '' })
    return true
  } catch (error) {
    if (classifyFailure(error) === 'rejected') throw error
    return packHere(name, note, onProgress)
  }
}

async function packHere(name: string, note: Note, onProgress: OnProgress): Promise<boolean> {
  const archive = createPageArchive()
  const images = noImagesYet()
  const folder = createArchiveFolder('')
  await packNote(archive, { folder, path: folder.nextNote(name) }, note, images, {})
  if (images.failed > 0) {
    const scope = { scope: 'notebook', rootNotebookId: null, rootNotebookName: null } as const
    await archive.add('export-warnings.json', warningsFile(scope, images))
  }
  const isSaved = await saveBlob(await archive.finish(), `${name}.zip`)
  if (!isSaved || images.failed === 0) return isSaved
  onProgress({ phase: 'error', current: images.failed, total: images.failed, message: describeMissingImages(images) })
  return true
}
