import { attachmentIdFromUrl, parseAddress, resolveAttachmentUrl } from '@/api/attachmentAccess'
import { fetchFileAsUser } from '@/api/fetchFile'
import { asInertBlob } from '@/lib/inertType'

/** Files of our own server. The same path on another one is anybody's: it must not see the session's token. */
export function isOwnAttachment(address: string): boolean {
  const own = parseAddress(resolveAttachmentUrl('/api/attachments/'))
  return attachmentIdFromUrl(address) !== null && parseAddress(address)?.origin === own?.origin
}

/** An SVG picture gets no object address: opened by itself, its scripts would run as this page. */
export async function fetchImageAsLocalUrl(url: string): Promise<string> {
  const blob = await fetchFileAsUser(url, {}, (response) => {
    if (!response.ok) throw new Error(`fetch image failed: ${response.status}`)
    return response.blob()
  })
  if (blob.type.startsWith('image/svg')) return `data:image/svg+xml,${encodeURIComponent(await blob.text())}`
  return URL.createObjectURL(asInertBlob(blob))
}
