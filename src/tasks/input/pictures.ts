import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { retryUntilConfirmed } from '@/api/retryUntilConfirmed'
import type { TaskAttachmentUpload } from '@/api/routes/tasks'
import { uploadTimeout } from '@/api/upload'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { isServerOffline } from '@/lib/serverOffline'
import { toast } from '@/shell/feedback'
import '../texts'

const maxPictureSize = 50 * 2 ** 20
/** Milliseconds without a response after which an upload is retried. */
const firstTimeout = 30_000

/** Brackets in a name would end the markup. */
export const pictureMarkup = ({ filename, url }: TaskAttachmentUpload) => `![${filename.replace(/[[\]]/g, '')}](${url})`

/** Uploads the images one by one, in order. A failure is reported, and the next ones are still uploaded. */
export async function uploadTaskPictures(
  files: readonly File[],
  onUploaded: (picture: TaskAttachmentUpload) => void,
  taskId?: string,
  signal?: AbortSignal,
): Promise<void> {
  // A lost connection may return soon: failures are reported after 30 s, or at once if the server was already offline.
  const retryUntil = isServerOffline.get() ? 0 : Date.now() + firstTimeout
  const isFinal = (error: unknown) =>
    !!signal?.aborted || (classifyFailure(error) === 'offline' && Date.now() > retryUntil)
  for (const file of files) {
    if (signal?.aborted) return
    if (!file.type.startsWith('image/')) toast.error(t('tasks.imageInvalidType'))
    else if (file.size > maxPictureSize) toast.error(t('tasks.imageTooLarge'))
    else {
      try {
        const picture = await sendTaskPicture(file, taskId, { signal, isFinal })
        if (!signal?.aborted) onUploaded(picture)
      } catch (error) {
        if (signal?.aborted) return
        const reason = messageOf(error, t('tasks.uploadFailed'))
        toast.error(t('tasks.pictureNotUploaded', { filename: file.name, reason }))
      }
    }
  }
}

/** Retries until the server has confirmed or rejected the upload. Only the first attempt has a short timeout. */
export function sendTaskPicture(
  file: File,
  taskId?: string,
  { signal, isFinal }: { signal?: AbortSignal; isFinal?(error: unknown): boolean } = {},
): Promise<TaskAttachmentUpload> {
  let timeout = firstTimeout
  return retryUntilConfirmed(() => {
    const sent = api.taskAttachments.upload(file, taskId, { signal, timeout, isStoredLocally: true })
    timeout = Math.max(firstTimeout, uploadTimeout(file))
    return sent
  }, isFinal)
}
