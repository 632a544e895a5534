import { api, resolveAttachmentUrl } from '@/api'
import { clickDownloadLink, saveBlobToDevice } from '@/api/downloadLink'
import { fetchFile } from '@/api/fetchFile'
import { t } from '@/i18n'
import { hasMediaStore, isNativeApp, maxPhoneFile } from '@/platform/nativeApp'
import { toast } from '@/shell/feedback'

/** Saves a generated file in the platform's way. Returns false if the user cancelled the save dialog. */
export async function saveBlob(blob: Blob, filename: string): Promise<boolean> {
  const name = filename || 'export.bin'
  const isPhoneShell = isNativeApp()
  const canSaveLocally = isPhoneShell ? hasMediaStore() && blob.size < maxPhoneFile : !isStageableExportName(name)
  if (canSaveLocally) return saveBlobLocally(blob, name)
  try {
    // Older servers reject the types of Markdown and ZIP files, so these are sent as PDF. The name stays as it is.
    const isKnownType = !/\.(?:md|markdown|zip)$/i.test(name.trim())
    const body = isKnownType ? blob : new Blob([blob], { type: 'application/pdf' })
    const { downloadToken, filename: stagedName } = await api.stageGeneratedExport(body, name)
    await api.downloadMarkdownExport(downloadToken, stagedName)
    return true
  } catch (error) {
    if (isPhoneShell) throw error
    console.warn('[reliable-export] HTTP staging unavailable; falling back to Blob download', error)
    return saveBlobLocally(blob, name)
  }
}

/** Files that are saved by way of the server, since some platforms can download only from a URL. */
const isStageableExportName = (name: string) => /\.(?:md|markdown|zip|pdf|docx)$/i.test(name.trim())

/** Saves a file without sending it to the server. Use it for downloaded files and for secrets. */
export async function saveBlobLocally(blob: Blob, filename: string): Promise<boolean> {
  const saved = await saveBlobToDevice(blob, filename || 'export.bin')
  if (saved?.canceled) return false
  const place = saved?.displayPath
  if (place) toast.success(t('savedFiles.savedTo', { place }))
  return true
}

/** Adds a file extension to an image name if it has none, since other programs need it. */
export function ensureImageExtension(name: string, mimeType: string): string {
  if (/\.[a-z0-9]{2,5}$/i.test(name)) return name
  const [, kind = 'png'] = /^image\/(jpe?g|webp|gif|svg|avif|heic|bmp)/.exec(mimeType) ?? []
  return `${name}.${kind === 'jpeg' ? 'jpg' : kind}`
}

/** Saves an attachment under its own name. */
export async function downloadAttachment(url: string, filename: string): Promise<void> {
  if (!url) throw new Error(t('editor.noDownloadLink'))
  const fileUrl = new URL(resolveAttachmentUrl(url), location.href)
  const isAttachment = fileUrl.pathname.startsWith('/api/attachments/')
  if (isAttachment) fileUrl.searchParams.set('download', '1')
  if (fileUrl.origin === location.origin && !isNativeApp()) {
    clickDownloadLink(fileUrl.href, filename)
    return
  }
  // Sites that allow requests from any origin reject those with cookies.
  const response = await fetchFile(fileUrl, { credentials: isAttachment ? 'include' : 'same-origin' })
  if (hasMediaStore() && Number(response.headers.get('content-length')) >= maxPhoneFile) {
    // The phone's browser downloads it from the signed URL.
    void response.body?.cancel()
    window.open(fileUrl, '_blank', 'noopener,noreferrer')
    return
  }
  const blob = await response.blob()
  await saveBlobLocally(blob, blob.type.startsWith('image/') ? ensureImageExtension(filename, blob.type) : filename)
}
