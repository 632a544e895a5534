/*
 * Runs a Word conversion for each message it receives, which holds the file's bytes, and reports
 * back through messages. A run posts `preflight` first, then `parse` with the archive statistics
 * once the file has passed the limits. It ends with `result`, `empty`, `unsafe` or `failed`,
 * depending on the outcome of `convertDocx`.
 */
import { messageOf } from '@/lib/errors'
import { ZipError } from '@/lib/readZipEntries'
import { type DocxArchiveStats, type ExceededLimit, UnsafeDocxError } from '../word/docxArchive'
import { type ConvertedDocx, convertDocx } from './convertDocx'

export type DocxWorkerMessage =
  | { type: 'preflight' }
  | { type: 'parse'; archiveStats: DocxArchiveStats }
  | { type: 'result'; result: ConvertedDocx; parseDurationMs: number }
  | { type: 'unsafe'; broken: ExceededLimit; archiveStats: DocxArchiveStats }
  /** The document has no readable content. */
  | { type: 'empty' }
  /** If there is no message, the file is damaged. */
  | { type: 'failed'; message?: string }

const scope = self as unknown as DedicatedWorkerGlobalScope

const notify = (message: DocxWorkerMessage, transferred: ArrayBuffer[] = []) => scope.postMessage(message, transferred)

scope.addEventListener('message', async ({ data }: MessageEvent<ArrayBuffer>) => {
  const start = performance.now()
  notify({ type: 'preflight' })
  try {
    const result = await convertDocx(new Uint8Array(data), (archiveStats) => notify({ type: 'parse', archiveStats }))
    // A document with nothing but a picture still has tags in its HTML, so it isn't treated as
    // empty.
    if (!result.html.trim()) {
      notify({ type: 'empty' })
      return
    }
    const parseDurationMs = Math.round(performance.now() - start)
    // The picture buffers are moved instead of copied, so they can't be used here after this call.
    notify(
      { type: 'result', result, parseDurationMs },
      result.images.map(({ buffer }) => buffer),
    )
  } catch (error) {
    if (error instanceof UnsafeDocxError) {
      notify({ type: 'unsafe', broken: error.exceededLimit, archiveStats: error.archiveStats })
    } else notify({ type: 'failed', message: error instanceof ZipError ? undefined : messageOf(error) })
  }
})
