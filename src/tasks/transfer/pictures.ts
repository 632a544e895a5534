import { api } from '@/api'
import { fetchFile, fetchFileAsUser } from '@/api/fetchFile'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import type { TaskBackupTask } from './format'
import lostPicture from './lostPicture.png'
import './texts'

export interface TaskArchiveImage {
  sourceAttachmentId: string
  taskSourceId: string
  /** The URL exactly as written in the text. */
  originalUrl: string
  filename: string
  mimeType: string
  size: number
  path: string
}

export const TASK_IMAGE_MAX_BYTES = 50 * 2 ** 20
let missingCount = 0

/** A file name that is valid on all operating systems. */
export function safeArchiveName(text: string, fallback: string): string {
  const name = text
    // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are removed
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .replace(/[\\/:*?"<>|]+/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 120)
  return name || fallback
}

type ImageReference = Pick<TaskArchiveImage, 'sourceAttachmentId' | 'taskSourceId' | 'originalUrl' | 'filename'>

export function findTaskImages(tasks: readonly TaskBackupTask[]): ImageReference[] {
  const found = new Map<string, ImageReference>()
  for (const { sourceId: taskSourceId, title, description } of tasks) {
    for (const text of [title, description]) {
      for (const [, alt = '', originalUrl = ''] of text.matchAll(/!\[([^\]]*)\]\(([^)\s]+)\)/g)) {
        const id = /(?:^|https?:\/\/[^/\s)]+)\/api\/task-attachments\/([\w-]+)/i.exec(originalUrl)?.[1]
        const key = `${taskSourceId}\u001f${id}\u001f${originalUrl}`
        if (!id || found.has(key)) continue
        const filename = safeArchiveName(alt, `task-image-${id}`)
        found.set(key, { sourceAttachmentId: id, taskSourceId, originalUrl, filename })
      }
    }
  }
  return [...found.values()]
}

/** Loads an image. Missing ones are replaced by a placeholder, so that they don't abort the backup. */
export async function fetchTaskImage(image: ImageReference): Promise<Blob> {
  const picture = await fetchImageIfExists(image, (status) => {
    const id = image.sourceAttachmentId
    console.warn(`[task-backup] attachment ${id} returned HTTP ${status}; using a visible placeholder`)
    reportMissingTaskImage()
  })
  return picture ?? fetchPlaceholderImage()
}

export const fetchPlaceholderImage = async () => (await fetchFile(lostPicture)).blob()

/** Resolves to null if the image doesn't exist or doesn't belong to this task. */
export function fetchImageIfExists(
  { sourceAttachmentId: id, taskSourceId, filename }: ImageReference,
  onMissing?: (status: number) => void,
): Promise<Blob | null> {
  const url = api.taskAttachments.urlFor(id, taskSourceId)
  return fetchFileAsUser(url, { credentials: 'include' }, async (response) => {
    if (response.status === 404 || response.status === 410) {
      onMissing?.(response.status)
      return null
    }
    if (!response.ok) {
      const { status } = response
      throw new Error(t('taskTransferFiles.pictureFailed', { filename, status }))
    }
    const picture = await response.blob()
    if (picture.size > TASK_IMAGE_MAX_BYTES) throw new Error(t('taskTransferFiles.pictureTooLarge', { filename }))
    return picture
  })
}

/** Reports missing images, several in one message. */
function reportMissingTaskImage(): void {
  missingCount += 1
  if (missingCount > 1) return
  setTimeout(() => {
    toast.warning(t('taskTransferFiles.oldPicturesGone', { missing: missingCount }), 6000)
    missingCount = 0
  }, 120)
}

/** Replaces an image URL. Only matches whole URLs, because the URL of image 1 is a prefix of that of image 12. */
export function rewriteTaskImageUrl(
  text: string,
  { originalUrl, sourceAttachmentId }: Pick<TaskArchiveImage, 'originalUrl' | 'sourceAttachmentId'>,
  newUrl: string,
): string {
  const id = sourceAttachmentId.replace(/[^\w-]/g, '')
  const sameAttachment = new RegExp(`^(?:https?://[^/\\s)]+)?/api/task-attachments/${id}(?:\\?[^)\\s]*)?$`)
  return text.replace(/(!\[[^\]]*\]\()([^)\s]+)\)/g, (match, prefix: string, writtenUrl: string) =>
    writtenUrl === originalUrl || (id && sameAttachment.test(writtenUrl)) ? `${prefix}${newUrl})` : match,
  )
}
