import { resolveAttachmentUrl } from '@/api'
import { loadSignedAttachmentUrls } from '@/api/fetchFile'
import type { AiReference } from '@/api/records'
import { downloadAttachment } from '@/files/download'

/** Downloads a file that an answer refers to. Requests a signed URL first, because the file's note isn't open. */
export async function downloadSource({ id, title, attachmentId = '', attachmentFilename }: AiReference): Promise<void> {
  await loadSignedAttachmentUrls(id)
  const url = resolveAttachmentUrl(`/api/attachments/${encodeURIComponent(attachmentId)}`)
  await downloadAttachment(url, attachmentFilename || title)
}
