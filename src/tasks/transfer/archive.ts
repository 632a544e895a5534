/*
 * Packs tasks and their pictures into a ZIP file, and restores them from one. An archive has a
 * `tasks.json` manifest and one entry for each picture, which the manifest names by its path.
 * Export downloads the pictures into the ZIP writer and adds the manifest last, when every path
 * and size is known. Import takes two steps: reading checks the archive and returns a preview with
 * its opened entries, and importing creates the tasks, uploads their pictures and saves the
 * changed texts. Meanwhile the image comparer records half-restored tasks for the picture loop.
 */
import { api } from '@/api'
import type { Task, TaskAttachmentUpload } from '@/api/routes/tasks'
import { t } from '@/i18n'
import { crc32 } from '@/lib/crc32'
import { toDateKey, toLocalTime } from '@/lib/dateKeys'
import { formatBytes } from '@/lib/formatBytes'
import { groupBy } from '@/lib/groupBy'
import { readZipEntries, type ZipEntry } from '@/lib/readZipEntries'
import type { OnProgress } from '@/lib/transferProgress'
import { createZipWriter } from '@/lib/zipWriter'
import { sendTaskPicture } from '../input/pictures'
import { collectTaskBackupV2 } from './collect'
import { failureMessage } from './failureMessage'
import {
  summarizeTaskBackup,
  type TaskBackup,
  type TaskBackupSummary,
  type TaskBackupTask,
  validateTaskBackupV2,
} from './format'
import { distinctWarnings, importTasks, type TaskImportOptions, type TaskImportResult } from './import'
import {
  fetchImageIfExists,
  fetchPlaceholderImage,
  fetchTaskImage,
  findTaskImages,
  rewriteTaskImageUrl,
  safeArchiveName,
  TASK_IMAGE_MAX_BYTES,
  type TaskArchiveImage,
} from './pictures'
import './texts'

interface TaskArchiveManifest {
  format: 'sorna-task-archive'
  version: 1
  exportedAt: string
  backup: TaskBackup
  attachments: TaskArchiveImage[]
}

interface OpenedTaskArchive {
  entries: ReadonlyMap<string, ZipEntry>
  manifest: TaskArchiveManifest
}

/** The validated content of a selected file, before the import. */
export interface TaskImportPreview extends TaskBackupSummary {
  format: 'json' | 'csv' | 'zip'
  fileName: string
  pkg: TaskBackup
  attachments?: number
  attachmentBytes?: number
  /**
   * Set for ZIP files. `importTaskArchive` uses it without a check, so it must get a preview from
   * `readTaskArchive`.
   */
  archive?: OpenedTaskArchive
}

const maxPictures = 5000
const maxPicturesSize = 200 * 2 ** 20
/**
 * Limits the file itself, before it is read into memory; the sum of the picture sizes has its own,
 * lower limit.
 */
const maxArchiveSize = 250 * 2 ** 20
/** Maximum size of `tasks.json` in bytes, enough for 5000 tasks with long descriptions. */
const maxManifestLength = 64 * 2 ** 20

export function fileNameWithTime(start: string, extension: string, now = new Date()): string {
  const [day, time] = [toDateKey(now).replaceAll('-', ''), toLocalTime(now).replace(':', '')]
  return `${start}${day}-${time}.${extension}`
}

export async function buildTaskArchive(onProgress?: OnProgress) {
  const backup = await collectTaskBackupV2(onProgress)
  const pictures = findTaskImages(backup.data.tasks)
  if (pictures.length > maxPictures) {
    throw new Error(t('taskTransferFiles.tooManyPictures', { most: maxPictures }))
  }
  const writer = createZipWriter()
  const attachments: TaskArchiveImage[] = []
  let attachmentBytes = 0
  for (const [index, picture] of pictures.entries()) {
    const position = `${index + 1}/${pictures.length}`
    const message = t('taskTransferFiles.collectingPictures', { at: position })
    // `current` counts finished pictures and the message names the one in progress: the first of 3
    // gives 0 and `1/3`.
    onProgress?.({ phase: 'collect', current: index, total: pictures.length, message })
    const content = await fetchTaskImage(picture)
    // The size is known only after the download. The check comes before the picture is added, so
    // an export stops at the first picture that exceeds the limit.
    attachmentBytes += content.size
    if (attachmentBytes > maxPicturesSize) throw createSizeError()
    // The running number keeps paths apart when two pictures of a task have the same file name.
    // The 12th picture gets `0012-`; four digits are enough for `maxPictures`.
    const number = String(index + 1).padStart(4, '0')
    const path = `images/${safeArchiveName(picture.taskSourceId, 'task')}/${number}-${picture.filename}`
    await writer.add(path, new Uint8Array(await content.arrayBuffer()))
    // Type and size come from the downloaded content and override fields of the same name in
    // `picture`. The import compares this size with that of the ZIP entry.
    attachments.push({
      ...picture,
      mimeType: content.type || 'application/octet-stream',
      size: content.size,
      path,
    })
  }
  const manifest: TaskArchiveManifest = {
    format: 'sorna-task-archive',
    version: 1,
    exportedAt: new Date().toISOString(),
    backup,
    attachments,
  }
  // Measured in encoded bytes, since `readManifest` applies the same limit to the entry; a larger
  // export couldn't be imported again.
  const bytes = new TextEncoder().encode(JSON.stringify(manifest, null, 2))
  if (bytes.length > maxManifestLength) throw new Error(t('taskTransferFiles.textsTooLarge'))
  function onPercent(percent: number): void {
    const message = t('taskTransferFiles.compressingBackup', { percent })
    onProgress?.({ phase: 'collect', current: percent, total: 100, message })
  }

  await writer.add('tasks.json', bytes, { onPercent })
  const blob = writer.finish()
  const message = t('taskTransferFiles.completeBackupReady')
  onProgress?.({ phase: 'done', current: 1, total: 1, message })
  const filename = fileNameWithTime('sorna-tasks-full-', 'zip')
  return { blob, filename, attachmentCount: attachments.length, attachmentBytes }
}

function createSizeError(): Error {
  return new Error(t('taskTransferFiles.picturesTooLarge', { most: formatBytes(maxPicturesSize) }))
}

export async function readTaskArchive(file: File): Promise<TaskImportPreview> {
  if (file.size > maxArchiveSize) {
    const limit = formatBytes(maxArchiveSize)
    throw new Error(t('taskTransferFiles.backupLargerThan', { limit }))
  }
  const bytes = new Uint8Array(await file.arrayBuffer())
  let entries: Map<string, ZipEntry>
  try {
    entries = readZipEntries(bytes)
  } catch {
    throw new Error(t('taskTransferFiles.zipDamaged'))
  }
  const manifest = readManifest(entries)
  const backup = validateTaskBackupV2(manifest.backup)
  const rawAttachments = Array.isArray(manifest.attachments) ? manifest.attachments : []
  if (rawAttachments.length > maxPictures) {
    throw new Error(t('taskTransferFiles.tooManyPicturesInBackup', { most: maxPictures }))
  }
  const attachments = rawAttachments.map(checkTaskArchiveImage)
  let attachmentBytes = 0
  // These are the sizes that the manifest declares. `uploadPicture` compares each with the real
  // entry before it reads it.
  for (const { size, path } of attachments) {
    attachmentBytes += size
    if (attachmentBytes > maxPicturesSize) {
      const limit = formatBytes(maxPicturesSize)
      throw new Error(t('taskTransferFiles.picturesInBackupTooLarge', { limit }))
    }
    // An archive that lacks a picture is refused here, before any task is created.
    if (!entries.has(path)) throw new Error(t('taskTransferFiles.pictureMissing', { path }))
  }
  const summary = summarizeTaskBackup(backup)
  if (attachments.length > 0) {
    const all = String(attachments.length)
    const size = formatBytes(attachmentBytes)
    summary.warnings.push(t('taskTransferFiles.picturesToRestore', { all, size }))
  }
  return {
    ...summary,
    format: 'zip',
    fileName: file.name,
    pkg: backup,
    attachments: attachments.length,
    attachmentBytes,
    archive: {
      entries,
      manifest: {
        format: 'sorna-task-archive',
        version: 1,
        exportedAt: String(manifest.exportedAt ?? ''),
        backup,
        attachments,
      },
    },
  }
}

function readManifest(entries: ReadonlyMap<string, ZipEntry>): Record<string, unknown> {
  const entry = entries.get('tasks.json')
  if (!entry) throw new Error(t('taskTransferFiles.tasksJsonMissing'))
  let manifest: Record<string, unknown>
  try {
    // Tested before the entry is read. The `catch` below replaces this error with the message for
    // a damaged file.
    if (entry.size > maxManifestLength) throw new Error('too large')
    manifest = JSON.parse(new TextDecoder().decode(entry.read())) ?? {}
  } catch {
    throw new Error(t('taskTransferFiles.tasksJsonDamaged'))
  }
  if (manifest.format !== 'sorna-task-archive' || Number(manifest.version) !== 1) {
    throw new Error(t('taskTransferFiles.unsupported'))
  }
  return manifest
}

/**
 * Turns an untyped manifest entry into a described picture, or throws. `index` serves the messages
 * and the substitute file name, which both count from 1.
 */
function checkTaskArchiveImage(value: unknown, index: number): TaskArchiveImage {
  const fields = (value && typeof value === 'object' ? value : {}) as Record<string, unknown>
  const text = (name: string) => String(fields[name] ?? '').trim()
  const image = {
    sourceAttachmentId: text('sourceAttachmentId'),
    taskSourceId: text('taskSourceId'),
    originalUrl: text('originalUrl'),
    filename: safeArchiveName(text('filename'), `task-image-${index + 1}`),
    mimeType: (text('mimeType') || 'application/octet-stream').slice(0, 120),
    size: Number(fields.size),
    path: text('path'),
  }
  const { sourceAttachmentId, taskSourceId, originalUrl, path, size, filename } = image
  if (!sourceAttachmentId || !taskSourceId || !originalUrl || !path) {
    throw new Error(t('taskTransferFiles.pictureUndescribed', { value: index + 1 }))
  }
  // Pictures must lie below `images/`, so an entry can't name `tasks.json` or a parent folder.
  if (!path.startsWith('images/') || path.includes('..')) {
    throw new Error(t('taskTransferFiles.picturePathUnsafe', { path }))
  }
  if (!Number.isFinite(size) || size < 0 || size > TASK_IMAGE_MAX_BYTES) {
    throw new Error(t('taskTransferFiles.pictureSizeInvalid', { filename }))
  }
  return image
}

/** Imports tasks, uploads the images of new ones, and updates the image URLs in their texts. */
export async function importTaskArchive(
  preview: TaskImportPreview,
  options: TaskImportOptions = {},
): Promise<TaskImportResult> {
  const { entries, manifest } = preview.archive as OpenedTaskArchive
  // Filled by the callback below while `importTasks` compares existing tasks, so it must not be
  // read before that call has finished.
  const incompleteTasks = new Map<string, IncompleteTask>()
  const { result, createdTasks, server } = await importTasks(preview.pkg, {
    ...options,
    hasSameImages: createImageComparer(entries, manifest.attachments, (sourceId, incompleteTask) =>
      incompleteTasks.set(sourceId, incompleteTask),
    ),
  })
  const warnings = [...result.warnings]
  const total = manifest.attachments.length
  let imported = 0
  let skipped = 0
  let omittedTotal = 0
  let processed = 0
  // Works task by task, because all pictures of a task change the same title and description,
  // which are saved once.
  for (const [sourceId, taskImages] of groupBy(manifest.attachments, ({ taskSourceId }) => taskSourceId)) {
    const incompleteTask = incompleteTasks.get(sourceId)
    const task = createdTasks.get(sourceId) ?? incompleteTask?.task
    // A new task gets its whole group, a task from an interrupted import gets the pictures it
    // lacks, and any other gets none.
    const images = task ? (incompleteTask?.images ?? taskImages) : []
    // With 5 pictures in the archive and 2 missing in the task, 3 are left out. They count as
    // processed too, so the progress reaches `total` at the end.
    const omitted = taskImages.length - images.length
    processed += omitted
    skipped += omitted
    omittedTotal += omitted
    if (!task) continue
    let { title, description } = task
    const uploads: string[] = []
    for (const image of images) {
      processed += 1
      const message = t('taskTransferFiles.restoringPictures', { at: processed, total })
      options.onProgress?.({ phase: 'relations', current: processed, total, message })
      try {
        const upload = await uploadPicture(image, task.id)
        const rewritten = [title, description].map((text) => rewriteTaskImageUrl(text, image, upload.url)) as [
          string,
          string,
        ]
        // If neither text contained the image, nothing would show the upload, so it is removed.
        // The error goes to the `catch` below, which counts the picture as skipped; a failure of
        // the removal itself is ignored.
        if (rewritten[0] === title && rewritten[1] === description) {
          await api.taskAttachments.remove(upload.id).catch(() => {})
          throw new Error(t('taskTransferFiles.shownNowhere'))
        }
        ;[title, description] = rewritten
        uploads.push(upload.id)
      } catch (error) {
        skipped += 1
        const reason = failureMessage(error)
        warnings.push(t('taskTransferFiles.wasNotRestored', { filename: image.filename, reason }))
      }
    }
    if (uploads.length === 0) continue
    try {
      const base = { title: task.title, description: task.description }
      await server.updateTask(task.id, { title, description }, base)
      imported += uploads.length
    } catch (error) {
      // The saved texts don't refer to these uploads, so they are removed again and counted as
      // skipped.
      await Promise.all(uploads.map((id) => api.taskAttachments.remove(id).catch(() => {})))
      skipped += uploads.length
      const reason = failureMessage(error)
      warnings.push(t('taskTransferFiles.picturesWereNotRestored', { title: task.title, reason }))
    }
  }
  if (omittedTotal > 0) warnings.push(t('taskTransferFiles.picturesLeftOut', { unplaced: omittedTotal }))
  const message = t('taskTransferFiles.tasksAndPicturesImported')
  options.onProgress?.({ phase: 'done', current: 1, total: 1, message })
  // Each picture ends up in exactly one of the two counts, so together they give `total`.
  return { ...result, importedAttachments: imported, skippedAttachments: skipped, warnings: distinctWarnings(warnings) }

  // Throws before any upload if the entry is missing or its size differs from the manifest. The
  // caller's `try` turns that into a warning.
  function uploadPicture(image: TaskArchiveImage, taskId: string): Promise<TaskAttachmentUpload> {
    const entry = entries.get(image.path)
    if (!entry) throw new Error(t('taskTransferFiles.fileMissing'))
    if (entry.size !== image.size || entry.size > TASK_IMAGE_MAX_BYTES) {
      throw new Error(t('taskTransferFiles.itsSizeWrong'))
    }
    const content = entry.read() as Uint8Array<ArrayBuffer>
    return sendTaskPicture(new File([content], image.filename, { type: image.mimeType }), taskId)
  }
}

/** A task created by an interrupted import, with its missing images. */
interface IncompleteTask {
  task: Task
  images: TaskArchiveImage[]
}

/** Returns a check for equal images. It reports tasks whose images an interrupted import has left out. */
export function createImageComparer(
  entries: OpenedTaskArchive['entries'],
  attachments: readonly TaskArchiveImage[],
  onIncomplete: (sourceId: string, found: IncompleteTask) => void,
): (source: TaskBackupTask, existing: Task) => Promise<boolean> {
  const fingerprint = (bytes: Uint8Array) => `${bytes.length} ${crc32(bytes)}`
  const fingerprintBlob = async (picture: Blob) => fingerprint(new Uint8Array(await picture.arrayBuffer()))
  return async (source: TaskBackupTask, existing: Task): Promise<boolean> => {
    const archivedImages = attachments.filter(({ taskSourceId }) => taskSourceId === source.sourceId)
    const { id: sourceId, title, description } = existing
    // Puts the existing title and description into the backup task, so that `findTaskImages` works
    // on it as it does on exported tasks.
    const existingImages = findTaskImages([{ ...source, sourceId, title, description }])
    // The pictures are compared by position below, which needs equal counts. Two tasks without
    // pictures pass and count as equal.
    if (archivedImages.length !== existingImages.length) return false
    const pictures = await Promise.all(
      existingImages.map(async (picture) => {
        // A picture that doesn't exist gets the fingerprint of the placeholder. It thus equals an
        // archived picture that is itself the placeholder.
        const content = await fetchImageIfExists(picture)
        return {
          ...picture,
          isMissing: !content,
          contentFingerprint: await fingerprintBlob(content ?? (await fetchPlaceholderImage())),
        }
      }),
    )
    const images: TaskArchiveImage[] = []
    for (const [index, image] of archivedImages.entries()) {
      const entry = entries.get(image.path)
      const picture = pictures[index]
      if (!entry || !picture) return false
      if (fingerprint(entry.read()) === picture.contentFingerprint) continue
      // A difference is accepted only for a missing picture whose text still has the archived URL:
      // an import leaves that state if it stops after creating a task and before replacing the
      // URLs. Any other difference makes the images unequal.
      if (!picture.isMissing || picture.originalUrl !== image.originalUrl) return false
      images.push(image)
    }
    // Reported after all pairs have passed, so a task that fails at a later picture isn't recorded
    // as incomplete. The result is still true, as the missing pictures get uploaded afterwards.
    if (images.length > 0) onIncomplete(source.sourceId, { task: existing, images })
    return true
  }
}
