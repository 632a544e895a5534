import { attachmentIdFromUrl, parseAddress, resolveAttachmentUrl } from '@/api/attachmentAccess'
import { bearerHeaders } from '@/api/routeHelpers'

/** Files of our own server. The same path on another one is anybody's: it must not see the session's token. */
export function isOwnAttachment(address: string): boolean {
  const own = parseAddress(resolveAttachmentUrl('/api/attachments/'))
  return attachmentIdFromUrl(address) !== null && parseAddress(address)?.origin === own?.origin
}

export async function fetchImageAsObjectUrl(url: string): Promise<string> {
  const response = await fetch(url, { headers: bearerHeaders() })
  if (!response.ok) throw new Error(`fetch image failed: ${response.status}`)
  return URL.createObjectURL(await response.blob())
}
