import { resolveAttachmentUrl } from '@/api'
import { loadSignedAttachmentUrls } from '@/api/fetchFile'
import type { AiReference } from '@/api/records'
import { downloadAttachment } from '@/files/download'

/** Downloads a file mentioned in an answer. A signed address is requested first, because its note isn't open. */
export async function openAttachment({ id, title, attachmentId = '', attachmentFilename }: AiReference): Promise<void> {
  await loadSignedAttachmentUrls(id)
  const address = resolveAttachmentUrl(`/api/attachments/${encodeURIComponent(attachmentId)}`)
  await downloadAttachment(address, attachmentFilename || title)
}
