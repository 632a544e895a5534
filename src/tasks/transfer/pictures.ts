import { api } from '@/api'
import { fetchFile, fetchFileAsUser } from '@/api/fetchFile'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import type { TaskBackupTask } from './format'
import lostPicture from './lostPicture.png'
import './texts'

/** A picture in a task's title or description, as it stands in an archive. */
export interface TaskArchiveImage {
  sourceAttachmentId: string
  taskSourceId: string
  /** Exactly as the text names it. */
  originalUrl: string
  filename: string
  mimeType: string
  size: number
  path: string
}

export const TASK_IMAGE_MAX_BYTES = 50 * 2 ** 20
let missing = 0

/** A name that every system takes as a file's. */
export function safeArchiveName(text: string, otherwise: string): string {
  const name = text
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must go
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .replace(/[\\/:*?"<>|]+/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 120)
  return name || otherwise
}

type FoundPicture = Pick<TaskArchiveImage, 'sourceAttachmentId' | 'taskSourceId' | 'originalUrl' | 'filename'>

export function findTaskImages(tasks: readonly TaskBackupTask[]): FoundPicture[] {
  const found = new Map<string, FoundPicture>()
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

/** A picture that the server has lost is replaced by one that says so, or it would stop the whole backup. */
export async function fetchTaskImage(found: FoundPicture): Promise<Blob> {
  const picture = await fetchUnlessLost(found, (status) => {
    const id = found.sourceAttachmentId
    console.warn(`[task-backup] attachment ${id} returned HTTP ${status}; using a visible placeholder`)
    reportMissingTaskImage()
  })
  return picture ?? fetchPlaceholderPicture()
}

/** What stands in for a picture that is no more. */
export const fetchPlaceholderPicture = async () => (await fetchFile(lostPicture)).blob()

/** null: the server hasn't got it, or not for this task. */
export function fetchUnlessLost(
  { sourceAttachmentId: id, taskSourceId, filename }: FoundPicture,
  onLost?: (status: number) => void,
): Promise<Blob | null> {
  const address = api.taskAttachments.urlFor(id, taskSourceId)
  return fetchFileAsUser(address, { credentials: 'include' }, async (response) => {
    if (response.status === 404 || response.status === 410) {
      onLost?.(response.status)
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

/** Pictures that are lost together are told of together. */
function reportMissingTaskImage(): void {
  missing += 1
  if (missing > 1) return
  setTimeout(() => {
    toast.warning(t('taskTransferFiles.oldPicturesGone', { missing }), 6000)
    missing = 0
  }, 120)
}

/** Whole addresses only: the one of picture 1 is also the beginning of picture 12's. */
export function rewriteTaskImageUrl(
  text: string,
  { originalUrl, sourceAttachmentId }: Pick<TaskArchiveImage, 'originalUrl' | 'sourceAttachmentId'>,
  address: string,
): string {
  const id = sourceAttachmentId.replace(/[^\w-]/g, '')
  const own = new RegExp(`^(?:https?://[^/\\s)]+)?/api/task-attachments/${id}(?:\\?[^)\\s]*)?$`)
  return text.replace(/(!\[[^\]]*\]\()([^)\s]+)\)/g, (whole, start: string, written: string) =>
    written === originalUrl || (id && own.test(written)) ? `${start}${address})` : whole,
  )
}
