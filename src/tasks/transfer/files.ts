/*
 * Reads the file that a user selects for import, and saves exported ones. The name or the type
 * decides between ZIP, CSV and JSON, and each way ends in a preview with a validated backup and
 * its summary. Saving opens the share dialog on phones or downloads the file.
 */
import { saveBlob } from '@/files/download'
import { t } from '@/i18n'
import { decodeText } from '@/lib/decodeText'
import { nameOf } from '@/lib/errors'
import { isMobileAgent } from '@/platform/isMobileAgent'
import type { TaskImportPreview } from './archive'
import { readTaskCsv } from './csv'
import { summarizeTaskBackup, TASK_BACKUP_MAX_FILE_BYTES, type TaskBackup, validateTaskBackupV2 } from './format'
import './texts'

export async function readTaskTransferFile(file: File): Promise<TaskImportPreview> {
  const isZip = /\.zip$/i.test(file.name) || /zip/i.test(file.type)
  // Loads the ZIP code on demand, so text files don't need it.
  return isZip ? (await import('./archive')).readTaskArchive(file) : readTaskBackupFile(file)
}

async function readTaskBackupFile(file: File): Promise<TaskImportPreview> {
  if (file.size > TASK_BACKUP_MAX_FILE_BYTES) throw new Error(t('taskTransferFiles.fileTooLarge'))
  // `JSON.parse` doesn't accept a leading byte order mark.
  const text = decodeText(await file.arrayBuffer()).replace(/^\ufeff/, '')
  const isCsv = /\.csv$/i.test(file.name) || /csv/i.test(file.type)
  const { backup: pkg, warnings } = isCsv ? readTaskCsv(text) : { backup: readJson(text), warnings: [] }
  const summary = summarizeTaskBackup(pkg)
  return {
    ...summary,
    warnings: [...summary.warnings, ...warnings],
    format: isCsv ? 'csv' : 'json',
    fileName: file.name,
    pkg,
  }
}

function readJson(text: string): TaskBackup {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    // The user may select any file, such as an image or a calendar.
    throw new Error(t(/^\s*[{[]/.test(text) ? 'taskTransferFiles.jsonFileDamaged' : 'taskTransferFiles.noTasks'))
  }
  return validateTaskBackupV2(value)
}

/** Saves a text file. Throws if it would be too large to import again. */
export function saveTextFile(text: string, name: string, type: string): Promise<void> {
  // The blob's size counts UTF-8 bytes, as the import limit does; the length of the text could be
  // smaller.
  const blob = new Blob([text], { type })
  if (blob.size > TASK_BACKUP_MAX_FILE_BYTES) throw new Error(t('taskTransferFiles.resultTooLarge'))
  return saveBlobFile(blob, name)
}

/** Opens the share dialog on phones if possible; otherwise downloads the file. */
export async function saveBlobFile(blob: Blob, name: string): Promise<void> {
  if (isMobileAgent() && typeof navigator.share === 'function') {
    const files = [new File([blob], name, { type: blob.type || 'application/zip' })]
    try {
      // Without `canShare`, sharing is simply tried; a failure leads to the download below.
      if (navigator.canShare?.({ files }) ?? true) {
        await navigator.share({ files, title: name })
        return
      }
    } catch (error) {
      // The user closed the dialog, so no download follows.
      if (nameOf(error) === 'AbortError') return
    }
  }
  await saveBlob(blob, name)
}
