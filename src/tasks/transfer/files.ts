import { saveBlob } from '@/files/download'
import { decodeText } from '@/lib/decodeText'
import { isMobileAgent } from '@/platform/isMobileAgent'
import type { TaskImportPreview } from './archive'
import { readTaskCsv } from './csv'
import { summarizeTaskBackup, TASK_BACKUP_MAX_FILE_BYTES, type TaskBackup, validateTaskBackupV2 } from './format'
import { say } from './say'

async function readTaskBackupFile(file: File): Promise<TaskImportPreview> {
  if (file.size > TASK_BACKUP_MAX_FILE_BYTES) {
    throw new Error(say('文件超过 10MB，无法导入', 'The file is larger than 10 MB'))
  }
  const text = decodeText(await file.arrayBuffer())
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
    value = JSON.parse(text.replace(/^\ufeff/, ''))
  } catch {
    throw new Error(say('JSON 文件格式错误，无法解析', 'The JSON file is damaged'))
  }
  return validateTaskBackupV2(value)
}

/** Checks a picked file of any of the three kinds. */
export async function readTaskTransferFile(file: File): Promise<TaskImportPreview> {
  const isZip = /\.zip$/i.test(file.name) || /zip/i.test(file.type)
  return isZip ? (await import('./archive')).readTaskArchive(file) : readTaskBackupFile(file)
}

/** A text that could not be read back is not written. */
export function saveTextFile(text: string, name: string, type: string): Promise<void> {
  const blob = new Blob([text], { type })
  if (blob.size > TASK_BACKUP_MAX_FILE_BYTES) {
    throw new Error(
      say(
        '文件会超过 10MB，将无法再导入。请改用“完整备份 ZIP”。',
        'The file would be larger than 10 MB, and could not be imported again. Please use the complete backup (ZIP).',
      ),
    )
  }
  return saveBlobFile(blob, name)
}

/** Phones hand files on; where they can't, and everywhere else, it is a download. */
export async function saveBlobFile(blob: Blob, name: string): Promise<void> {
  if (isMobileAgent() && typeof navigator.share === 'function') {
    const files = [new File([blob], name, { type: blob.type || 'application/zip' })]
    try {
      if (navigator.canShare?.({ files }) ?? true) {
        await navigator.share({ files, title: name })
        return
      }
    } catch (error) {
      if ((error as Error).name === 'AbortError') return
    }
  }
  await saveBlob(blob, name)
}
