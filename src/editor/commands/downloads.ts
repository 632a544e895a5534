/*
 * Saves an embedded picture as a file and picks its name. `blob:` addresses go straight to the
 * link helper, while anything else is decoded here into a Blob whose type decides the file
 * extension.
 */
import { clickDownloadLink } from '@/api/downloadLink'
import { ensureImageExtension, saveBlob } from '@/files/download'

export async function downloadEmbeddedImage(src: string, name: string): Promise<void> {
  if (src.startsWith('blob:')) {
    clickDownloadLink(src, ensureImageExtension(name, 'image/png'))
    return
  }
  const blob = dataUrlToBlob(src)
  await saveBlob(blob, ensureImageExtension(name, blob.type || 'image/png'))
}

/** Decodes a `data:` address without `fetch`, which the content security policy blocks. */
export function dataUrlToBlob(address: string): Blob {
  // For `data:image/png;base64,AA==`, `head` runs through the comma and `mimeType` is `image/png`.
  // Without a match both are empty.
  const [head = '', mimeType = ''] = /^data:([^;,]*)[^,]*,/i.exec(address) ?? []
  const data = address.slice(head.length)
  const isBase64 = /;base64,$/i.test(head)
  const bytes = isBase64
    ? Uint8Array.from(atob(data), (character) => character.charCodeAt(0))
    : decodeURIComponent(data)
  return new Blob([bytes], { type: mimeType })
}

export function imageDownloadName(attrs: { title?: unknown; alt?: unknown }): string {
  const named = [attrs.title, attrs.alt].find((text) => typeof text === 'string' && text.trim())
  return named ? String(named).trim() : `sorna-image-${Date.now()}`
}
