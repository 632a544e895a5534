import { api } from '@/api'
import type { TaskAttachmentUpload } from '@/api/routes/tasks'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import '../texts'

const maxPictureSize = 50 * 2 ** 20

/** Brackets in a name would end the markup. */
export const pictureMarkup = ({ filename, url }: TaskAttachmentUpload) => `![${filename.replace(/[[\]]/g, '')}](${url})`

/** One after the other, in their order; what is refused is told, and the others go on. */
export async function uploadTaskPictures(
  files: readonly File[],
  onUploaded: (picture: TaskAttachmentUpload) => void,
  taskId?: string,
): Promise<void> {
  for (const file of files) {
    if (!file.type.startsWith('image/')) toast.error(t('tasks.imageInvalidType'))
    else if (file.size > maxPictureSize) toast.error(t('tasks.imageTooLarge'))
    else {
      try {
        onUploaded(await api.taskAttachments.upload(file, taskId))
      } catch (error) {
        toast.error(messageOf(error, t('tasks.uploadFailed')))
      }
    }
  }
}
