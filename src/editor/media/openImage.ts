import { resolveAttachmentUrl } from '@/api'
import { escapeHtmlAttribute } from '@/content/escapeHtml'
import { dataUrlToBlob } from '../commands/downloads'

export function openImage(src: string): void {
  if (!src) return
  const address = src.startsWith('data:') ? embeddedImageAddress(src) : resolveAttachmentUrl(src)
  if (address) window.open(address, '_blank', 'noopener,noreferrer')
}

/** Browsers don't open `data:` addresses. An SVG is wrapped in an `<img>`, where its scripts don't run. */
function embeddedImageAddress(src: string): string | null {
  if (!/^data:image\/(?:png|jpe?g|gif|webp|avif|bmp|svg\+xml)[;,]/i.test(src)) return null
  const isSvg = /^data:image\/svg/i.test(src)
  const page = () => new Blob([`<img src="${escapeHtmlAttribute(src)}">`], { type: 'text/html' })
  return URL.createObjectURL(isSvg ? page() : dataUrlToBlob(src))
}
