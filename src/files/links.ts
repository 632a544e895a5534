import { getServerUrl } from '@/api/serverAddress'

export type ImageLinkFormat = 'url' | 'markdown' | 'html'

export const imageLinkFormats: readonly ImageLinkFormat[] = ['url', 'markdown', 'html']

export function getImageLinkFormatLabel(format: ImageLinkFormat): string {
  return { url: 'URL', markdown: 'Markdown', html: 'HTML' }[format]
}

/** Scans and drawings of other programs are pictures, too, but hardly a browser shows them. */
const shown = /^image\/(?:a?png|jpe?g|gif|webp|avif|svg\+xml|bmp|x-icon|vnd\.microsoft\.icon)$/i
export const isShownPicture = (mimeType: string) => shown.test(mimeType)

/** What is copied for use elsewhere: a picture is shown there. */
export function buildImageLinkText(format: ImageLinkFormat, url: string, alt?: string): string {
  const name = alt?.trim() || 'image'
  if (format === 'markdown') return `!${markdownLink(name, url)}`
  if (format === 'html') return `<img src="${escapeValue(url)}" alt="${escapeValue(name)}" />`
  return url
}

/** The same for a file that is no picture: it can only be opened. */
export function buildFileLinkText(format: ImageLinkFormat, url: string, filename: string): string {
  const name = filename.trim() || url
  if (format === 'markdown') return markdownLink(name, url)
  if (format === 'html') return `<a href="${escapeValue(url)}">${escapeValue(name)}</a>`
  return url
}

const markdownLink = (name: string, url: string) => `[${name.replace(/[[\]]/g, '\\$&')}](${url})`

function escapeValue(text: string): string {
  return text.replace(/&/g, '&amp;').replace(/"/g, '&quot;').replace(/</g, '&lt;').replace(/>/g, '&gt;')
}

/** The link that works for anybody; empty for those who may not download the file. */
export function directLinkOf({ directUrl }: { directUrl?: string }): string {
  return directUrl ? (getServerUrl() || location.origin) + directUrl : ''
}

/** Asks our server to show the file in the page. Copies on this device, and data, stay as they are. */
export function withInlineParam(url: string): string {
  if (!url || /^(?:blob|data):/i.test(url) || /[?&]inline=1(?:[&#]|$)/.test(url)) return url
  const [address = '', ...fragment] = url.split('#')
  return [`${address}${address.includes('?') ? '&' : '?'}inline=1`, ...fragment].join('#')
}
