/*
 * Turns one Word file into a stored note, and either returns the verified note or throws. The file
 * is parsed in a worker, an empty note is created, the pictures are uploaded to it, and the HTML
 * with their final URLs is saved as the next version, then read back and compared. Progress goes
 * to the caller along the way, and a cancelled import stops at such a report, before an upload or
 * in a request. Once creation has begun, a failure leads to a rollback, which relies on the note's
 * id and the shared list of uploaded attachments.
 */
import { api } from '@/api'
import { isAbort } from '@/api/callServer'
import type { Attachment, Note } from '@/api/records'
import type { ApiError } from '@/api/request'
import { importedNoteRequests } from '@/api/routes/wordImports'
import { EMPTY_RICH_TEXT_DOC } from '@/content/formats'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { formatNumber } from '@/lib/formatDate'
import { randomUuid } from '@/lib/randomUuid'
import { canShowPicture } from '../canShowPicture'
import { WORD_IMPORT_LIMITS } from '../word/docxArchive'
import { withoutDocxExtension } from '../word/docxFile'
import { checkWordImportFile, verifyReloadedWordImport, verifySavedWordImport } from './checks'
import type { DocxExtractedImage } from './convertDocx'
import { DocxImportError, type ImportLeftovers, importError, toImportError } from './importError'
import {
  deriveDocxTitle,
  htmlPlainText,
  htmlToRichTextJson,
  readNoteTitle,
  replaceDocxImageSources,
  restoreNoteFormatting,
} from './importedHtml'
import { parseDocxInWorker } from './parseDocxInWorker'
import type { WordImportMetrics, WordImportProgress, WordImportStage } from './wordImportJob'
import './texts'

interface DocxImportOptions {
  file: File
  notebookId: string
  signal: AbortSignal
  onProgress(progress: WordImportProgress): void
}

export interface WordImportResult {
  note: Note
  previewText: string
  metrics: WordImportMetrics
  warnings: string[]
}

const previewLength = 200
const seconds = 1000
const frameTimeout = 200

/**
 * Keys are in lower case and without parameters, because the upload normalizes the content type
 * before it looks it up. Types not listed here get the extension "bin".
 */
const extensions: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/svg+xml': 'svg',
  'image/bmp': 'bmp',
  'image/tiff': 'tiff',
  'image/x-emf': 'emf',
  'image/x-wmf': 'wmf',
}

/** Imports a document as a note. If that fails, everything created so far is deleted, if the server is reachable. */
export async function runDocxImport({
  file,
  notebookId,
  signal,
  onProgress,
}: DocxImportOptions): Promise<WordImportResult> {
  const start = performance.now()
  // Errors up to the try block need no rollback, as nothing has been created on the server yet.
  const fileError = checkWordImportFile(file) ?? (notebookId ? null : importError('DOCX_INVALID', 'noNotebook'))
  if (fileError) throw fileError

  const metrics: WordImportMetrics = { originalBytes: file.size }

  // Also the point where a cancelled import stops: the stage is reported first, then the error is
  // thrown. The stage "complete" is exempt, because the note is already verified by then and a
  // late cancel must not delete it.
  function report(stage: WordImportStage, percent: number, message = t(`wordImport.says.${stage}`)): void {
    onProgress({ stage, percent, message, metrics })
    if (signal.aborted && stage !== 'complete') throw importError('IMPORT_CANCELLED', 'cancelled')
  }

  const parsed = await parseDocxInWorker(file, signal, onProgress)
  const { images, converterWarnings: warnings, archiveStats, parseDurationMs, omittedContent: omitted } = parsed
  const imageCount = images.length
  Object.assign(metrics, {
    archiveStats,
    imageCount,
    parseDurationMs,
    converterWarnings: warnings,
    omittedContent: omitted,
  })
  // The length is both checked and recorded as a metric. It is taken from the parser's HTML,
  // before the note formatting is restored.
  metrics.htmlChars = checkLength(parsed.html, 'maxHtmlChars', 'DOCX_HTML_TOO_LARGE', 'htmlTooLarge')
  let html = restoreNoteFormatting(parsed.html)
  // An empty title counts as missing here, so the operator must be || and not ??.
  const title = readNoteTitle(parsed.properties) || deriveDocxTitle(html, withoutDocxExtension(file.name))
  const contentText = htmlPlainText(html)
  // A document that has pictures but no text is still imported.
  if (!contentText && imageCount === 0) throw importError('DOCX_EMPTY', 'empty')
  metrics.contentTextChars = checkLength(contentText, 'maxPlainTextChars', 'DOCX_TEXT_TOO_LARGE', 'textTooLarge')
  report('create', 47)

  // Created here, so that the note can be deleted even if the response is lost.
  const id = randomUuid()
  // Filled by the uploads while they run, so the catch block knows what to delete even if a later
  // picture fails.
  const attachments: Attachment[] = []
  try {
    const noteFields = { title, contentFormat: 'tiptap-json' } as const
    // The note starts empty because uploads need its id, and the real content needs the URLs that
    // the uploads return.
    const emptyContent = { content: JSON.stringify(EMPTY_RICH_TEXT_DOC), contentText: '' }
    const created = await withImportErrors({ signal }, (call) =>
      importedNoteRequests.create({ ...noteFields, ...emptyContent, id, notebookId, isImport: true }, call),
    )
    if (imageCount > 0) {
      metrics.uploadedImages = 0
      report('upload', 50, t('wordImport.says.upload', { count: imageCount }))
      const undisplayable = new Map<string, File>()
      const urls = await uploadDocxImages(id, images, { signal, attachments, undisplayable, onProgress })
      metrics.uploadedImages = attachments.length
      html = replaceDocxImageSources(html, urls, undisplayable)
      if (undisplayable.size > 0) metrics.omittedContent = { ...omitted, unshownPictures: undisplayable.size }
    }
    report('convert', 80)
    // The conversion below is synchronous and blocks the page, so the progress must be painted
    // before it starts.
    await nextFrame()
    const content = htmlToRichTextJson(html)
    metrics.contentChars = checkLength(content, 'maxContentChars', 'DOCX_CONTENT_TOO_LARGE', 'contentTooLarge')

    report('save', 88)
    const request = { signal, timeout: 180 * seconds }
    const saved = await withImportErrors(request, (call) =>
      importedNoteRequests.update(id, { ...noteFields, content, contentText, version: created.version }, call),
    )
    // The update is sent with the version that the creation returned, and must raise it by exactly
    // one: version 1 has to come back as 2.
    const expected = { id, contentText, contentFormat: noteFields.contentFormat, version: created.version + 1 }
    const mismatch = verifySavedWordImport(
      expected,
      saved,
      attachments.map(({ url }) => url),
    )
    if (mismatch) throw new DocxImportError('SAVE_INTEGRITY_FAILED', mismatch)

    report('verify', 96)
    const note = await withImportErrors(request, (call) => importedNoteRequests.read(id, call))
    const difference = verifyReloadedWordImport(saved, note)
    if (difference) throw new DocxImportError('VERIFY_FAILED', difference)

    metrics.totalDurationMs = Math.round(performance.now() - start)
    report('complete', 100)
    return { note, previewText: contentText.slice(0, previewLength), metrics, warnings }
  } catch (error) {
    // This runs even if the creation itself failed, since the server may have stored the note
    // without its response arriving. The rollback is awaited before the error is thrown, so the
    // caller sees the final leftovers, or undefined if nothing remains.
    const failure = toImportError(error)
    const created = { noteId: id, title, note: 'there', attachmentIds: attachments.map(({ id }) => id) } as const
    failure.leftovers =
      (await rollbackDocxImport({ ...created, attachmentIds: [...created.attachmentIds] })) ?? undefined
    throw failure
  }
}

type Limit = 'maxHtmlChars' | 'maxPlainTextChars' | 'maxContentChars'

/**
 * Returns the length in UTF-16 code units. A text exactly as long as the limit is accepted.
 */
function checkLength(
  text: string,
  limit: Limit,
  code: DocxImportError['code'],
  key: 'htmlTooLarge' | 'textTooLarge' | 'contentTooLarge',
): number {
  if (text.length <= WORD_IMPORT_LIMITS[limit]) return text.length
  throw importError(code, key, { length: formatNumber(text.length) })
}

/** Waits until the progress is painted. The timeout is for hidden pages, which don't render frames. */
function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    // The frame callback runs before painting, so the inner timeout is what waits until after it.
    // Whichever timer comes second has no effect, as a promise resolves only once.
    requestAnimationFrame(() => setTimeout(resolve))
    setTimeout(resolve, frameTimeout)
  })
}

async function withImportErrors<T>(
  { signal, timeout = 120 * seconds }: { signal: AbortSignal; timeout?: number },
  request: (call: { signal: AbortSignal; timeout: number }) => Promise<T>,
): Promise<T> {
  try {
    return await request({ signal, timeout })
  } catch (error) {
    // The order matters: the user's cancellation is ruled out first, so an abort that remains is
    // reported as a timeout. With the default of 120,000 ms, the message gets 120 seconds.
    if (signal.aborted) throw importError('IMPORT_CANCELLED', 'cancelled')
    if (isAbort(error)) throw importError('SAVE_TIMEOUT', 'timeout', { seconds: timeout / seconds })
    const { status, message } = error as Partial<ApiError>
    if (status === 409) throw importError('SAVE_CONFLICT', 'conflict', { reason: message ?? '' })
    if (status === 413) throw importError('SAVE_PAYLOAD_TOO_LARGE', 'payload')
    throw error
  }
}

/** Uploads two images at a time. Settles only when both are done, so that none is added after a rollback. */
async function uploadDocxImages(
  noteId: string,
  images: readonly DocxExtractedImage[],
  {
    signal,
    attachments,
    undisplayable,
    onProgress,
  }: Pick<DocxImportOptions, 'signal' | 'onProgress'> & {
    attachments: Attachment[]
    /** Collects images that this browser can't display. */
    undisplayable: Map<string, File>
  },
): Promise<Map<string, string>> {
  const urls = new Map<string, string>()
  const count = images.length
  // Shared by both upload loops. There is no await between reading and raising it, so no picture
  // is taken twice.
  let next = 0
  // The first failure wins and keeps both loops from starting another picture. An upload that is
  // already running still finishes.
  let failure: unknown
  async function uploadNext(): Promise<void> {
    while (next < count && !failure) {
      const index = next
      next += 1
      const { id, contentType, buffer } = images[index] as DocxExtractedImage
      // For example, "Image/PNG; x=1" becomes "image/png", which gives the extension "png".
      const type = contentType.split(';')[0]?.trim().toLowerCase() ?? ''
      try {
        if (signal.aborted) throw importError('IMPORT_CANCELLED', 'cancelled')
        const file = new File([buffer], `${id}.${extensions[type] ?? 'bin'}`, { type: contentType })
        const attachment = await api.attachments.upload(noteId, file)
        // Recorded before the display check, so that the attachment is rolled back even if that
        // check throws.
        attachments.push(attachment)
        urls.set(id, attachment.url)
        if (!(await canShowPicture(file))) undisplayable.set(id, file)
      } catch (error) {
        const reason = messageOf(error)
        const isCancelled = error instanceof DocxImportError
        failure ??= isCancelled
          ? error
          : importError('ATTACHMENT_UPLOAD_FAILED', 'uploadFailed', { position: index + 1, count, reason })
        return
      }
      // Counts finished uploads instead of using the index, as two uploads can finish in either
      // order. With 3 of 4 done, the percentage is 50 + 18.75, rounded to 69; the last upload
      // reaches 75, below the 80 of the next stage.
      const done = attachments.length
      onProgress({
        stage: 'upload',
        percent: Math.round(50 + (25 * done) / count),
        message: t('wordImport.says.uploading', { done, count }),
        metrics: { uploadedImages: done, imageCount: count },
      })
    }
  }
  // Starts one loop for a single picture and two for more. The loops store their errors instead of
  // rejecting, so Promise.all waits for both.
  await Promise.all(images.slice(0, 2).map(uploadNext))
  if (failure) throw failure
  return urls
}

/** Deletes what a failed or cancelled import has created. Returns what could not be deleted. */
export async function rollbackDocxImport({
  noteId,
  title,
  attachmentIds,
}: ImportLeftovers): Promise<ImportLeftovers | null> {
  // No signal is passed, because after a cancellation it would already be aborted and would stop
  // the cleanup too.
  const call = { timeout: 30 * seconds }
  // Never rejects. A 404 counts as success, since what doesn't exist needs no deletion; any other
  // error means that the item may still be there.
  async function isDeleted(work: Promise<unknown>): Promise<boolean> {
    try {
      await work
      return true
    } catch (error) {
      const { status } = error as Partial<ApiError>
      return status === 404
    }
  }
  let note: ImportLeftovers['note'] = 'there'
  // Moving the note to the trash is the fallback if it can't be deleted. If both fail, it is
  // reported as still there.
  if (await isDeleted(importedNoteRequests.remove(noteId, call))) note = 'gone'
  else if (await isDeleted(importedNoteRequests.update(noteId, { isTrashed: 1 }, call))) note = 'trashed'
  const areDeleted = await Promise.all(attachmentIds.map((id) => isDeleted(api.attachments.remove(id))))
  const remainingIds = attachmentIds.filter((_, index) => !areDeleted[index])
  // A trashed note is still a leftover, even if all its attachments are gone.
  return note === 'gone' && remainingIds.length === 0 ? null : { noteId, title, note, attachmentIds: remainingIds }
}
