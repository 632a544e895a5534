import { attachmentIdFromUrl, parseAddress, resolveAttachmentUrl } from '@/api/attachmentAccess'
import { fetchFileAsUser } from '@/api/fetchFile'
import { asInertBlob } from '@/lib/inertType'

/** true only for attachments of our own server: the session token must not be sent to any other. */
export function isOwnAttachment(address: string): boolean {
  const ownServer = parseAddress(resolveAttachmentUrl('/api/attachments/'))
  return attachmentIdFromUrl(address) !== null && parseAddress(address)?.origin === ownServer?.origin
}

/** An SVG gets no `blob:` address: opened in a tab, its scripts would run with this page's origin. */
export async function fetchImageAsLocalUrl(url: string): Promise<string> {
  const blob = await fetchFileAsUser(url, {}, (response) => {
    if (!response.ok) throw new Error(`fetch image failed: ${response.status}`)
    return response.blob()
  })
  if (blob.type.startsWith('image/svg')) return `data:image/svg+xml,${encodeURIComponent(await blob.text())}`
  return URL.createObjectURL(asInertBlob(blob))
}
