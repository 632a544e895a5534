import { resolveAttachmentUrl } from '@/api'
import { followDownloadLink } from '@/api/downloadLink'
import { t } from '@/i18n'
import { isNativeApp } from '@/platform/nativeApp'

const OBJECT_ADDRESS_LIFETIME = 1000

export function saveBlob(blob: Blob, filename: string): void {
  const address = URL.createObjectURL(blob)
  followDownloadLink(address, filename)
  setTimeout(() => URL.revokeObjectURL(address), OBJECT_ADDRESS_LIFETIME)
}

/** Saves an attachment under its own name. */
export async function downloadAttachment(url: string, filename: string): Promise<void> {
  if (!url) throw new Error(t('fixed.editor.noDownloadLink'))
  const address = new URL(resolveAttachmentUrl(url), window.location.href)
  const isOwn = address.pathname.startsWith('/api/attachments/')
  if (isOwn) address.searchParams.set('download', '1')
  if (address.origin === window.location.origin && !isNativeApp()) {
    followDownloadLink(address.href, filename)
    return
  }
  // Sites that share their pictures with everybody refuse requests that carry cookies.
  const response = await fetch(address, { credentials: isOwn ? 'include' : 'same-origin' })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  saveBlob(await response.blob(), filename)
}
