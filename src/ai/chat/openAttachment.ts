import { resolveAttachmentUrl } from '@/api'
import { registerSignedAttachmentUrls } from '@/api/attachmentAccess'
import type { AiReference } from '@/api/records'
import { directJson, withQuery } from '@/api/routeHelpers'
import { downloadAttachment } from '@/files/download'
import { t } from '@/i18n'

/** Saves a file that an answer names. Its note is not open, so the right to it has to be fetched first. */
export async function openAttachment({ id, title, attachmentId = '', attachmentFilename }: AiReference): Promise<void> {
  const { urls } = await directJson<{ urls: Record<string, string> }>(
    withQuery('/attachments/access/urls', { noteId: id }),
    { failure: (status) => t('api.failed.request', { status }) },
  )
  registerSignedAttachmentUrls(urls)
  const address = resolveAttachmentUrl(`/api/attachments/${encodeURIComponent(attachmentId)}`)
  await downloadAttachment(address, attachmentFilename || title)
}
