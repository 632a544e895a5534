import { attachmentIdFromUrl, parseAddress, resolveAttachmentUrl } from '@/api/attachmentAccess'
import { fetchFileAsUser } from '@/api/fetchFile'
import { decodeUri } from '@/lib/decodeUri'
import { asInertBlob } from '@/lib/inertType'

/** true only for attachments of our own server: the session token must not be sent to any other. */
export function isOwnAttachment(address: string): boolean {
  const ownServer = parseAddress(resolveAttachmentUrl('/api/attachments/'))
  return attachmentIdFromUrl(address) !== null && parseAddress(address)?.origin === ownServer?.origin
}

/** The file's name in a web address; '' for our own files, whose addresses contain an id. */
export const readFileName = (address: string): string =>
  decodeUri(/^https?:\/\/[^?#]*\/([^/?#]+\.\w{3,4})(?:[?#]|$)/i.exec(address)?.[1] ?? '')

/** An SVG gets no `blob:` address: opened in a tab, its scripts would run with this page's origin. */
export async function fetchImageAsLocalUrl(url: string): Promise<string> {
  const blob = await fetchFileAsUser(url, {}, (response) => {
    if (!response.ok) throw new Error(`fetch image failed: ${response.status}`)
    return response.blob()
  })
  if (blob.type.startsWith('image/svg')) return `data:image/svg+xml,${encodeURIComponent(await blob.text())}`
  return URL.createObjectURL(asInertBlob(blob))
}
