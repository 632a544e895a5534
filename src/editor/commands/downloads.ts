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

/** A picture that stands in the text itself (`data:`), or in this page's memory (`blob:`). */
export function downloadEmbeddedImage(src: string, name: string): void {
  if (src.startsWith('blob:')) {
    followDownloadLink(src, ensureImageExtension(name, 'image/png'))
    return
  }
  const blob = dataUrlToBlob(src)
  saveBlob(blob, ensureImageExtension(name, blob.type || 'image/png'))
}

/** The page's rules let nothing fetch such an address. */
export function dataUrlToBlob(address: string): Blob {
  const [head = '', mimeType = ''] = /^data:([^;,]*)[^,]*,/i.exec(address) ?? []
  const data = address.slice(head.length)
  const isBase64 = /;base64,$/i.test(head)
  const bytes = isBase64
    ? Uint8Array.from(atob(data), (character) => character.charCodeAt(0))
    : decodeURIComponent(data)
  return new Blob([bytes], { type: mimeType })
}

function ensureImageExtension(name: string, mimeType: string): string {
  if (/\.[a-z0-9]{2,5}$/i.test(name)) return name
  if (/jpe?g/.test(mimeType)) return `${name}.jpg`
  return mimeType.includes('webp') ? `${name}.webp` : `${name}.png`
}

export function imageDownloadName(attrs: { title?: unknown; alt?: unknown }): string {
  const named = [attrs.title, attrs.alt].find((text) => typeof text === 'string' && text.trim())
  return named ? String(named).trim() : `sorna-image-${Date.now()}`
}
