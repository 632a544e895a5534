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
/** A server that says nothing for so long may never have heard of it. */
const firstTimeout = 30_000

/** Brackets in a name would end the markup. */
export const pictureMarkup = ({ filename, url }: TaskAttachmentUpload) => `![${filename.replace(/[[\]]/g, '')}](${url})`

/** One after the other, in their order; what is refused is told, and the others go on. */
export async function uploadTaskPictures(
  files: readonly File[],
  onUploaded: (picture: TaskAttachmentUpload) => void,
  taskId?: string,
  signal?: AbortSignal,
): Promise<void> {
  // One that goes away meanwhile may be back soon. Who knows that already is told at once, all others after half a minute.
  const patientUntil = isServerOffline.get() ? 0 : Date.now() + firstTimeout
  const isInVain = (error: unknown) =>
    !!signal?.aborted || (classifyFailure(error) === 'offline' && Date.now() > patientUntil)
  for (const file of files) {
    if (signal?.aborted) return
    if (!file.type.startsWith('image/')) toast.error(t('tasks.imageInvalidType'))
    else if (file.size > maxPictureSize) toast.error(t('tasks.imageTooLarge'))
    else {
      try {
        const picture = await sendTaskPicture(file, taskId, { signal, isInVain })
        if (!signal?.aborted) onUploaded(picture)
      } catch (error) {
        if (signal?.aborted) return
        const reason = messageOf(error, t('tasks.uploadFailed'))
        toast.error(t('tasks.pictureNotUploaded', { filename: file.name, reason }))
      }
    }
  }
}

/** Sent again until the server has told what became of it. Large ones on a slow line get their time from the second try on. */
export function sendTaskPicture(
  file: File,
  taskId?: string,
  { signal, isInVain }: { signal?: AbortSignal; isInVain?(error: unknown): boolean } = {},
): Promise<TaskAttachmentUpload> {
  let timeout = firstTimeout
  return retryUntilConfirmed(() => {
    const sent = api.taskAttachments.upload(file, taskId, { signal, timeout, isStoredLocally: true })
    timeout = Math.max(firstTimeout, uploadTimeout(file))
    return sent
  }, isInVain)
}
