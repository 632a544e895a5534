import { getServerUrl } from '@/api/serverAddress'

export type ImageLinkFormat = 'url' | 'markdown' | 'html'

export const imageLinkFormats: readonly ImageLinkFormat[] = ['url', 'markdown', 'html']

export function getImageLinkFormatLabel(format: ImageLinkFormat): string {
  return { url: 'URL', markdown: 'Markdown', html: 'HTML' }[format]
}

/** Image types that browsers can display; TIFF or Photoshop files, for example, are not included. */
const displayableType = /^image\/(?:a?png|jpe?g|gif|webp|avif|svg\+xml|bmp|x-icon|vnd\.microsoft\.icon)$/i
export const isDisplayableImage = (mimeType: string) => displayableType.test(mimeType)

/** Returns a link that displays the image, for use in other programs. */
export function buildImageLinkText(format: ImageLinkFormat, url: string, alt?: string): string {
  const name = alt?.trim() || 'image'
  if (format === 'markdown') return `!${markdownLink(name, url)}`
  if (format === 'html') return `<img src="${escapeHtml(url)}" alt="${escapeHtml(name)}" />`
  return url
}

export function buildFileLinkText(format: ImageLinkFormat, url: string, filename: string): string {
  const name = filename.trim() || url
  if (format === 'markdown') return markdownLink(name, url)
  if (format === 'html') return `<a href="${escapeHtml(url)}">${escapeHtml(name)}</a>`
  return url
}

const markdownLink = (name: string, url: string) => `[${name.replace(/[[\]]/g, '\\$&')}](${url})`

function escapeHtml(text: string): string {
  return text.replace(/&/g, '&amp;').replace(/"/g, '&quot;').replace(/</g, '&lt;').replace(/>/g, '&gt;')
}

/** Returns the public link, or '' if the user may not download the file. */
export function directLinkOf({ directUrl }: { directUrl?: string }): string {
  return directUrl ? (getServerUrl() || location.origin) + directUrl : ''
}

/** Makes the server send the file for display instead of download. Leaves `blob:` and `data:` URLs unchanged. */
export function withInlineParam(url: string): string {
  if (!url || /^(?:blob|data):/i.test(url) || /[?&]inline=1(?:[&#]|$)/.test(url)) return url
  const [address = '', ...fragment] = url.split('#')
  return [`${address}${address.includes('?') ? '&' : '?'}inline=1`, ...fragment].join('#')
}
