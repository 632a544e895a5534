/*
 * Reads the file on the page, hands its bytes to a new worker and turns the worker's messages into
 * progress reports and one promise. Messages about stages only report progress, while a result, an
 * error or a cancellation settles the promise. Whichever comes first, the worker and the abort
 * listener are then removed.
 */
import { t } from '@/i18n'
import { describeLimit } from '../word/docxErrorText'
import type { ConvertedDocx } from './convertDocx'
import type { DocxWorkerMessage } from './docxImport.worker'
import { DocxImportError, importError } from './importError'
import type { WordImportProgress } from './wordImportJob'
import './texts'
import '../word/texts'

interface ParsedDocx extends ConvertedDocx {
  parseDurationMs: number
}

/** Converts an untrusted Word file in a worker, so that it can't block the page. */
export async function parseDocxInWorker(
  file: File,
  signal: AbortSignal,
  onProgress: (progress: WordImportProgress) => void,
): Promise<ParsedDocx> {
  const cancelledError = () => importError('IMPORT_CANCELLED', 'cancelled')
  if (signal.aborted) throw cancelledError()
  onProgress({ stage: 'read', percent: 5, message: t('wordImport.says.read') })
  const bytes = await file.arrayBuffer()
  // An abort during reading fires before the listener below exists, so it has to be checked here.
  if (signal.aborted) throw cancelledError()
  const worker = new Worker(new URL('./docxImport.worker.ts', import.meta.url), {
    type: 'module',
    name: 'sorna-docx-import',
  })
  // Removes the abort listener from the caller's signal, which may outlive this import.
  const listenerController = new AbortController()
  try {
    // Without `await`, the `finally` block would terminate the worker before it could answer.
    return await new Promise((resolve, reject) => {
      signal.addEventListener('abort', () => reject(cancelledError()), { signal: listenerController.signal })
      // The event may have no message, for example when the worker's script fails to load.
      worker.onerror = ({ message }) =>
        reject(
          message
            ? new DocxImportError('DOCX_PARSE_FAILED', message)
            : importError('DOCX_PARSE_FAILED', 'workerFailed'),
        )
      worker.onmessage = ({ data }: MessageEvent<DocxWorkerMessage>) => {
        switch (data.type) {
          case 'preflight':
            onProgress({ stage: 'preflight', percent: 12, message: t('wordImport.says.preflight') })
            return
          case 'parse': {
            const { archiveStats } = data
            const message = t('wordImport.says.parse')
            onProgress({ stage: 'parse', percent: 25, message, metrics: { archiveStats } })
            return
          }
          case 'result': {
            const imageCount = data.result.images.length
            const message = t('wordImport.says.images', { count: imageCount })
            // This is the last progress reported here; the remaining percentage is left to the
            // caller.
            onProgress({ stage: 'images', percent: 42, message, metrics: { imageCount } })
            resolve({ ...data.result, parseDurationMs: data.parseDurationMs })
            return
          }
          case 'unsafe':
            reject(new DocxImportError('DOCX_UNSAFE', describeLimit(data.broken)))
            return
          case 'empty':
            reject(importError('DOCX_EMPTY', 'empty'))
            return
          case 'failed': {
            // An empty message also falls back to the general text.
            const message = data.message || t('word.damaged')
            reject(new DocxImportError('DOCX_PARSE_FAILED', message))
            return
          }
        }
      }
      // Transfers the buffer instead of copying it, so `bytes` can't be used on this side
      // afterwards.
      worker.postMessage(bytes, [bytes])
    })
  } finally {
    listenerController.abort()
    // After a cancellation, this also stops a conversion that is still running.
    worker.terminate()
  }
}
