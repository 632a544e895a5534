import { resolveAttachmentUrl } from '@/api'
import type { LibraryFile } from '@/api/routes/files'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { downloadAttachment } from './download'
import {
  buildFileLinkText,
  buildImageLinkText,
  directLinkOf,
  getImageLinkFormatLabel,
  type ImageLinkFormat,
  isShownPicture,
} from './links'
import './texts'

/** Copies the link that works for anybody. True when the clipboard took it. */
export async function copyDirectLink(file: LibraryFile, format: ImageLinkFormat): Promise<boolean> {
  const link = directLinkOf(file)
  if (!link) {
    toast.error(t('files.noDirectLink'))
    return false
  }
  const write = isShownPicture(file.mimeType) ? buildImageLinkText : buildFileLinkText
  const isCopied = await copyTextToClipboard(write(format, link, file.filename))
  if (isCopied) toast.success(t('files.copied', { format: getImageLinkFormatLabel(format) }))
  else toast.error(t('files.copyFailed'))
  return isCopied
}

/** Never throws: what went wrong is said. */
export async function saveFile(file: LibraryFile): Promise<void> {
  try {
    await downloadAttachment(resolveAttachmentUrl(file.url), file.filename || `file-${file.id}`)
  } catch (error) {
    console.error('[FileManager] download failed:', error)
    toast.error(t('files.downloadFailed', { message: messageOf(error, t('files.unknownError')) }))
  }
}
