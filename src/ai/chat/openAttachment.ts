import { resolveAttachmentUrl } from '@/api'
import { loadSignedAttachmentUrls } from '@/api/fetchFile'
import type { AiReference } from '@/api/records'
import { downloadAttachment } from '@/files/download'

/** Saves a file that an answer names. Its note is not open, so the right to it has to be fetched first. */
export async function openAttachment({ id, title, attachmentId = '', attachmentFilename }: AiReference): Promise<void> {
  await loadSignedAttachmentUrls(id)
  const address = resolveAttachmentUrl(`/api/attachments/${encodeURIComponent(attachmentId)}`)
  await downloadAttachment(address, attachmentFilename || title)
}
