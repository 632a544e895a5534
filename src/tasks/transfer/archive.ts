import { Zip, ZipDeflate } from 'fflate'
import { api } from '@/api'
import type { Task } from '@/api/routes/tasks'
import { crc32 } from '@/lib/crc32'
import { formatBytes } from '@/lib/formatBytes'
import type { OnProgress } from '@/lib/transferProgress'
import { unzipWithin, type ZipEntry } from '@/lib/unzipWithin'
import { collectTaskBackupV2 } from './collect'
import {
  summarizeTaskBackup,
  type TaskBackup,
  type TaskBackupSummary,
  type TaskBackupTask,
  validateTaskBackupV2,
} from './format'
import { distinctWarnings, importTasks, type TaskImportOptions, type TaskImportResult } from './import'
import {
  fetchTaskImage,
  findTaskImages,
  rewriteTaskImageUrl,
  safeArchiveName,
  TASK_IMAGE_MAX_BYTES,
  type TaskArchiveImage,
} from './pictures'
import { messageOf, say } from './say'

interface TaskArchiveManifest {
  format: 'sorna-task-archive'
  version: 1
  exportedAt: string
  backup: TaskBackup
  attachments: TaskArchiveImage[]
}

export interface OpenedTaskArchive {
  entries: ReadonlyMap<string, ZipEntry>
  manifest: TaskArchiveManifest
}

/** A picked file that has been checked; nothing is written yet. */
export interface TaskImportPreview extends TaskBackupSummary {
  format: 'json' | 'csv' | 'zip'
  fileName: string
  pkg: TaskBackup
  attachments?: number
  attachmentBytes?: number
  archive?: OpenedTaskArchive
}

export const TASK_ARCHIVE_MAX_IMAGES = 5000
export const TASK_ARCHIVE_MAX_IMAGE_TOTAL = 200 * 2 ** 20
export const TASK_ARCHIVE_MAX_BYTES = 250 * 2 ** 20
/** Of `tasks.json`: 5000 tasks with long descriptions. */
const longestManifest = 64 * 2 ** 20
const chunk = 2 ** 20

export function fileNameWithTime(start: string, extension: string, now = new Date()): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = `${now.getFullYear()}${two(now.getMonth() + 1)}${two(now.getDate())}`
  return `${start}${day}-${two(now.getHours())}${two(now.getMinutes())}.${extension}`
}

const tooManyBytes = () =>
  new Error(
    say(
      `任务图片总大小超过 ${formatBytes(TASK_ARCHIVE_MAX_IMAGE_TOTAL)}，无法生成完整备份`,
      `The pictures are larger than ${formatBytes(TASK_ARCHIVE_MAX_IMAGE_TOTAL)} together: no complete backup is possible`,
    ),
  )

/** Tasks and their pictures in one file. Each picture goes in as it arrives. */
export async function buildTaskArchive(onProgress?: OnProgress) {
  const backup = await collectTaskBackupV2(onProgress)
  const pictures = findTaskImages(backup.data.tasks)
  if (pictures.length > TASK_ARCHIVE_MAX_IMAGES) {
    throw new Error(
      say(
        `任务图片超过 ${TASK_ARCHIVE_MAX_IMAGES} 张，无法生成完整备份`,
        `More than ${TASK_ARCHIVE_MAX_IMAGES} pictures: no complete backup is possible`,
      ),
    )
  }
  const writer = createZipWriter()
  const attachments: TaskArchiveImage[] = []
  let attachmentBytes = 0
  for (const [index, picture] of pictures.entries()) {
    const at = `${index + 1}/${pictures.length}`
    const message = say(`正在收集任务图片 ${at}`, `Collecting pictures ${at}`)
    onProgress?.({ phase: 'collect', current: index, total: pictures.length, message })
    const content = await fetchTaskImage(picture)
    attachmentBytes += content.size
    if (attachmentBytes > TASK_ARCHIVE_MAX_IMAGE_TOTAL) throw tooManyBytes()
    const number = String(index + 1).padStart(4, '0')
    const path = `images/${safeArchiveName(picture.taskSourceId, 'task')}/${number}-${picture.filename}`
    await writer.add(path, new Uint8Array(await content.arrayBuffer()))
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
  const text = new TextEncoder().encode(JSON.stringify(manifest, null, 2))
  if (text.length > longestManifest) {
    throw new Error(say('任务文本过大，无法生成完整备份', 'The texts of the tasks are too large for a backup'))
  }
  await writer.add('tasks.json', text, (percent) => {
    const message = say(`正在压缩完整备份 ${percent}%`, `Compressing the backup ${percent}%`)
    onProgress?.({ phase: 'collect', current: percent, total: 100, message })
  })
  const blob = writer.end()
  const message = say('完整备份已准备完成', 'The complete backup is ready')
  onProgress?.({ phase: 'done', current: 1, total: 1, message })
  const filename = fileNameWithTime('sorna-tasks-full-', 'zip')
  return { blob, filename, attachmentCount: attachments.length, attachmentBytes }
}

function createZipWriter() {
  const parts: BlobPart[] = []
  let failure: Error | undefined
  const zip = new Zip((error, data) => {
    if (error) failure = error
    else parts.push(data as Uint8Array<ArrayBuffer>)
  })
  return {
    /** In pieces, so that the page stays quick. */
    async add(path: string, bytes: Uint8Array, onPercent?: (percent: number) => void) {
      const entry = new ZipDeflate(path, { level: 6 })
      Object.assign(entry, { os: 3, attrs: 0o644 << 16 })
      zip.add(entry)
      for (let at = 0; at === 0 || at < bytes.length; at += chunk) {
        entry.push(bytes.subarray(at, at + chunk), at + chunk >= bytes.length)
        onPercent?.(Math.round((Math.min(bytes.length, at + chunk) / Math.max(1, bytes.length)) * 100))
        await new Promise((resolve) => setTimeout(resolve))
      }
      if (failure) throw failure
    },
    end(): Blob {
      zip.end()
      if (failure) throw failure
      return new Blob(parts, { type: 'application/zip' })
    },
  }
}

export async function readTaskArchive(file: File): Promise<TaskImportPreview> {
  if (file.size > TASK_ARCHIVE_MAX_BYTES) {
    const limit = formatBytes(TASK_ARCHIVE_MAX_BYTES)
    throw new Error(say(`完整备份超过 ${limit}，无法导入`, `The backup is larger than ${limit}`))
  }
  const bytes = new Uint8Array(await file.arrayBuffer())
  let entries: Map<string, ZipEntry>
  try {
    entries = unzipWithin(bytes)
  } catch {
    throw new Error(say('ZIP 文件损坏或不是有效的待办完整备份', 'The ZIP file is damaged, or no backup of tasks'))
  }
  const manifest = readManifest(entries)
  const backup = validateTaskBackupV2(manifest.backup)
  const listed = Array.isArray(manifest.attachments) ? manifest.attachments : []
  if (listed.length > TASK_ARCHIVE_MAX_IMAGES) {
    throw new Error(
      say(
        `完整备份中的图片超过 ${TASK_ARCHIVE_MAX_IMAGES} 张`,
        `More than ${TASK_ARCHIVE_MAX_IMAGES} pictures in the backup`,
      ),
    )
  }
  const attachments = listed.map(checkTaskArchiveImage)
  let attachmentBytes = 0
  for (const { size, path } of attachments) {
    attachmentBytes += size
    if (attachmentBytes > TASK_ARCHIVE_MAX_IMAGE_TOTAL) {
      const limit = formatBytes(TASK_ARCHIVE_MAX_IMAGE_TOTAL)
      throw new Error(say(`完整备份中的图片总大小超过 ${limit}`, `The pictures in the backup are larger than ${limit}`))
    }
    if (!entries.has(path)) {
      throw new Error(say(`ZIP 中缺少图片文件：${path}`, `A picture is missing in the ZIP file: ${path}`))
    }
  }
  const summary = summarizeTaskBackup(backup)
  if (attachments.length > 0) {
    const all = `${attachments.length}`
    const size = formatBytes(attachmentBytes)
    summary.warnings.push(say(`将恢复 ${all} 张任务图片（${size}）`, `${all} picture(s) will be restored (${size})`))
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
  if (!entry) throw new Error(say('ZIP 中缺少 tasks.json', 'The ZIP file has no tasks.json'))
  let manifest: Record<string, unknown>
  try {
    if (entry.size > longestManifest) throw new Error('too large')
    manifest = JSON.parse(new TextDecoder().decode(entry.read())) ?? {}
  } catch {
    throw new Error(say('tasks.json 格式错误，无法解析', 'tasks.json is damaged'))
  }
  if (manifest.format !== 'sorna-task-archive' || Number(manifest.version) !== 1) {
    throw new Error(say('不支持的待办完整备份格式或版本', 'This format or version of a backup is not supported'))
  }
  return manifest
}

export function checkTaskArchiveImage(value: unknown, index: number): TaskArchiveImage {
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
    throw new Error(
      say(
        `完整备份中的第 ${index + 1} 张图片元数据不完整`,
        `Picture ${index + 1} of the backup is not fully described`,
      ),
    )
  }
  if (!path.startsWith('images/') || path.includes('..')) {
    throw new Error(say(`完整备份中的图片路径不安全：${path}`, `The path of a picture is not safe: ${path}`))
  }
  if (!Number.isFinite(size) || size < 0 || size > TASK_IMAGE_MAX_BYTES) {
    throw new Error(say(`完整备份中的图片大小无效：${filename}`, `The size of a picture is invalid: ${filename}`))
  }
  return image
}

/** By what the pictures show: their names and addresses say nothing. */
function comparePictures({ entries, manifest }: OpenedTaskArchive) {
  const markOf = (bytes: Uint8Array) => `${bytes.length} ${crc32(bytes)}`
  return async (source: TaskBackupTask, existing: Task): Promise<boolean> => {
    const inFile = manifest.attachments.filter(({ taskSourceId }) => taskSourceId === source.sourceId)
    const there = findTaskImages([{ ...source, title: existing.title, description: existing.description }])
    if (inFile.length !== there.length) return false
    const marks = await Promise.all(
      there.map(async (picture) => markOf(new Uint8Array(await (await fetchTaskImage(picture)).arrayBuffer()))),
    )
    return inFile.every(({ path }, at) => {
      const entry = entries.get(path)
      return entry !== undefined && markOf(entry.read()) === marks[at]
    })
  }
}

/** The pictures of each task that was made go up again, and its texts lead to them. */
export async function importTaskArchive(
  preview: TaskImportPreview,
  options: TaskImportOptions = {},
): Promise<TaskImportResult> {
  const archive = preview.archive as OpenedTaskArchive
  const { entries, manifest } = archive
  const { result, created, server } = await importTasks(preview.pkg, {
    ...options,
    showsSame: comparePictures(archive),
  })
  const warnings = [...result.warnings]
  const total = manifest.attachments.length
  let imported = 0
  let skipped = 0
  let unplaced = 0
  let at = 0
  const groups = new Map<string, TaskArchiveImage[]>()
  for (const image of manifest.attachments) {
    groups.set(image.taskSourceId, [...(groups.get(image.taskSourceId) ?? []), image])
  }
  for (const [sourceId, images] of groups) {
    const task = created.get(sourceId)
    if (!task) {
      at += images.length
      skipped += images.length
      unplaced += images.length
      continue
    }
    let { title, description } = task
    const uploads: string[] = []
    for (const image of images) {
      at += 1
      const message = say(`正在恢复任务图片 ${at}/${total}`, `Restoring pictures ${at}/${total}`)
      options.onProgress?.({ phase: 'relations', current: at, total, message })
      try {
        const upload = await uploadPicture(image, task.id)
        const next = [title, description].map((text) => rewriteTaskImageUrl(text, image, upload.url)) as [
          string,
          string,
        ]
        if (next[0] === title && next[1] === description) {
          await api.taskAttachments.remove(upload.id).catch(() => {})
          throw new Error(say('任务正文中找不到对应图片引用', 'no text of the task shows it'))
        }
        ;[title, description] = next
        uploads.push(upload.id)
      } catch (error) {
        skipped += 1
        const reason = messageOf(error)
        warnings.push(say(`“${image.filename}”恢复失败：${reason}`, `"${image.filename}" was not restored: ${reason}`))
      }
    }
    if (uploads.length === 0) continue
    try {
      await server.updateTask(task.id, { title, description })
      imported += uploads.length
    } catch (error) {
      await Promise.all(uploads.map((id) => api.taskAttachments.remove(id).catch(() => {})))
      skipped += uploads.length
      const reason = messageOf(error)
      warnings.push(
        say(
          `任务“${task.title}”的图片 URL 更新失败：${reason}`,
          `The pictures of "${task.title}" were not restored: ${reason}`,
        ),
      )
    }
  }
  if (unplaced > 0) {
    warnings.push(
      say(
        `${unplaced} 张图片对应的任务因重复跳过或未新建，因此未恢复`,
        `${unplaced} picture(s) belong to tasks that were there already, and were left out`,
      ),
    )
  }
  const message = say('任务与图片导入完成', 'Tasks and pictures are imported')
  options.onProgress?.({ phase: 'done', current: 1, total: 1, message })
  return { ...result, importedAttachments: imported, skippedAttachments: skipped, warnings: distinctWarnings(warnings) }

  function uploadPicture(image: TaskArchiveImage, taskId: string) {
    const entry = entries.get(image.path)
    if (!entry) throw new Error(say('压缩包中缺少图片文件', 'the file is missing'))
    if (entry.size !== image.size || entry.size > TASK_IMAGE_MAX_BYTES) {
      throw new Error(say('图片大小校验失败', 'its size is wrong'))
    }
    const content = entry.read() as Uint8Array<ArrayBuffer>
    return api.taskAttachments.upload(new File([content], image.filename, { type: image.mimeType }), taskId)
  }
}
