import { api } from '@/api'
import { describeUploadError, type UploadErrorCode, UploadRequestError } from '@/api/upload'
import { toInlineAttachmentUrl } from '@/content/videoLines'
import { type TextIn, t } from '@/i18n'
import { getDroppedFolders } from '@/lib/droppedFolders'
import { messageOf } from '@/lib/errors'
import { announce, type SornaEvents } from '@/lib/events'
import { toast } from '@/shell/feedback'
import '../texts'

/* Uploads files as attachments of a note, and publishes the progress of images and videos. */

/** Called for each state change of an upload. A caller that passes it must show the errors itself. */
export type OnFileProgress = (file: File, state: 'waiting' | 'uploading' | 'done' | 'failed', error?: string) => void

const pictureExtension = /\.(png|jpe?g|gif|webp|bmp|hei[cf]|avif|svg)$/i

/** Returns the image's address. Rejects with a message for the user. */
export async function uploadEditorImage(file: File, filename: string, noteId: string): Promise<string> {
  const upload = { file, filename, mediaType: 'image' } as const
  publishMediaUploadLifecycle({ ...upload, phase: 'start' })
  const result = await uploadEditorAttachment(file, filename, noteId)
  if (!result.success || !result.url) {
    const error = (!result.success && result.error) || t('tiptap.imageUploadFailed')
    publishMediaUploadLifecycle({ ...upload, phase: 'error', error, result })
    throw new PictureUploadError(error)
  }
  publishMediaUploadLifecycle({ ...upload, phase: 'success', result })
  return result.url
}

class PictureUploadError extends Error {}

type MediaUploadLifecycleEvent = SornaEvents['sorna:media-upload-lifecycle']

function publishMediaUploadLifecycle(event: MediaUploadLifecycleEvent): void {
  announce('sorna:media-upload-lifecycle', event)
}

type EditorUploadResult =
  | { success: true; url: string; filename: string; target: 'local'; attachmentId: string }
  | { success: false; error: string; errorCode: UploadErrorCode; retryable: boolean }

/** Never rejects. */
async function uploadEditorAttachment(file: File, filename: string, noteId: string): Promise<EditorUploadResult> {
  if (!noteId) return { success: false, error: t('editor.uploadNeedsNote'), errorCode: 'HTTP_ERROR', retryable: false }
  try {
    const { id, url, filename: storedName } = await api.attachments.upload(noteId, file)
    return { success: true, url, filename: storedName || filename, target: 'local', attachmentId: id }
  } catch (error) {
    const { code: errorCode, retryable, message } = describeUploadError(error)
    return {
      success: false,
      error: errorCode === 'OFFLINE' ? t('editor.uploadOffline') : t('editor.uploadFailed', { error: message }),
      errorCode,
      retryable,
    }
  }
}

interface VideoUploadResult {
  attachmentId: string
  url: string
  /** Address for playback; the other one starts a download. */
  previewUrl: string
  filename: string
  mimeType: string
  size: number
  source: string
}

export async function uploadEditorVideo({
  noteId,
  file,
  source,
}: {
  noteId: string
  file: File
  source: string
}): Promise<VideoUploadResult> {
  const upload = { file, filename: file.name, mediaType: 'video' } as const
  publishMediaUploadLifecycle({ ...upload, phase: 'start' })
  try {
    const { id, url, filename, mimeType, size } = await api.attachments.upload(noteId, file)
    const previewUrl = toInlineAttachmentUrl(url)
    const result = { attachmentId: id, url, previewUrl, filename: filename || file.name, mimeType, size, source }
    publishMediaUploadLifecycle({ ...upload, phase: 'success', result })
    return result
  } catch (error) {
    const message = messageOf(error, t('tiptap.videoUploadFailed'))
    publishMediaUploadLifecycle({ ...upload, phase: 'error', error: message })
    throw error
  }
}

/** The server or a proxy refused the request because of its size (HTTP 413). */
export const isRequestTooLarge = (error: unknown) => error instanceof UploadRequestError && error.status === 413

export function uploadFailureText(error: unknown, fallback: TextIn<'tiptap'> = 'attachmentUploadFailed'): string {
  if (error instanceof PictureUploadError) return error.message
  const statesLimit = /最大|max\s*\d+\s*MB/i.test(messageOf(error, ''))
  if (!statesLimit && isRequestTooLarge(error)) return messageOf(error, t('tiptap.attachmentTooLarge'))
  return t(`tiptap.${statesLimit ? 'attachmentTooLarge' : fallback}`)
}

/** The message of the server or the network error, for lists that show each file separately. */
export const uploadFailureReason = (error: unknown) => messageOf(error, t('tiptap.attachmentUploadFailed'))

export function isVideoFile({ type, name }: Pick<File, 'type' | 'name'>): boolean {
  return type.toLowerCase().startsWith('video/') || /\.(?:mp4|webm|og[gv]|m4v|mov)$/i.test(name)
}

/** Adds the missing MIME type to an image by its file extension: some phones omit it. */
export function withPictureType(file: File): File {
  const [, extension] = (!file.type && pictureExtension.exec(file.name)) || []
  if (!extension) return file
  const type = `image/${extension.toLowerCase().replace(/^jpg$/, 'jpeg').replace(/^svg$/, 'svg+xml')}`
  return new File([file], file.name, { type, lastModified: file.lastModified })
}

export const notifyInsertedAsFile = ({ name }: File) => toast.info(t('tiptap.pictureAsFile', { name }))

export function formatAttachmentLinkSize(bytes: unknown): string {
  if (typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes < 0) return ''
  if (bytes < 1024) return `${bytes} B`
  const units = ['KB', 'MB', 'GB']
  let size = bytes / 1024
  let unit = 0
  for (; size >= 1024 && unit < 2; unit += 1) size /= 1024
  const digits = (size < 10 ? 1 : 0) + (unit === 2 ? 1 : 0)
  return `${size.toFixed(digits)} ${units[unit]}`
}

/** The files of a drop. Says so if there are folders among them, which can't be read. */
export function takeDroppedFiles({ dataTransfer }: DragEvent): File[] {
  if (!dataTransfer) return []
  const folders = getDroppedFolders(dataTransfer)
  if (folders.length > 0) toast.warning(t('tiptap.noFolders'))
  return Array.from(dataTransfer.files).filter((file) => !folders.includes(file))
}
