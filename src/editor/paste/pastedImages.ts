import { parseInertHtml } from '@/content/richTextHtml'
import { decodeUri } from '@/lib/decodeUri'

/* Web pages load images lazily: the real address is in another attribute than `src`. */

export interface PastedImageStats {
  total: number
  rescued: number
  failed: number
}

const lazySourceAttributes = [
  'zoomfile',
  'file',
  'data-src',
  'data-original',
  'data-lazy-src',
  'data-actualsrc',
  'data-echo',
  'data-raw-src',
  'data-original-src',
  'data-src-large',
  'data-src-hd',
  'data-hires',
  'data-full',
  'data-url',
  'data-href',
]

export function rescueLazyImages(root: ParentNode): PastedImageStats {
  const stats = { total: 0, rescued: 0, failed: 0 }
  const images = [...root.querySelectorAll('img')]
  let origin: string | null | undefined
  for (const image of images) {
    stats.total += 1
    const src = image.getAttribute('src')?.trim() ?? ''
    if (isAbsolute(src) && !isPlaceholder(src)) continue
    if (origin === undefined) origin = guessPageOrigin(root, images)
    const fallback = isPlaceholder(src) && !hasShapes(src) ? '' : src
    const address = toAbsoluteAddress(findLazySource(image) ?? fallback, origin)
    if (isAbsolute(address)) {
      image.setAttribute('src', address)
      image.removeAttribute('srcset')
      stats.rescued += 1
    } else {
      image.remove()
      stats.failed += 1
    }
  }
  for (const wrapper of root.querySelectorAll('ignore_js_op')) {
    const span = wrapper.ownerDocument.createElement('span')
    span.append(...wrapper.childNodes)
    wrapper.replaceWith(span)
  }
  return stats
}

/** true for absolute addresses and for attachments of our own server. */
const isAbsolute = (address: string) => /^(?:(?:https?|data|blob):|\/api\/attachments\/)/i.test(address)

function isPlaceholder(address: string): boolean {
  if (!address || /^(?:about:blank$|data:image\/svg)/i.test(address)) return true
  if (/^data:image\/(?:gif|png);base64,/i.test(address)) return address.length < 200
  return /none\.gif$|\/(?:blank|placeholder|spacer|grey|loading)\.(?:gif|(?:png|svg)(?:\?.*)?)$/i.test(address)
}

/** true if an embedded SVG contains shapes: without another address, it is the image itself, not a placeholder. */
function hasShapes(address: string): boolean {
  const [, encoding = '', data = ''] = /^data:image\/svg\+xml([^,]*),(.*)$/is.exec(address) ?? []
  try {
    const text = /;base64$/i.test(encoding) ? atob(data) : data
    return /(?:<|%3c)(?:path|rect|circle|ellipse|line|poly(?:gon|line)|text|image|use|foreignObject)\b/i.test(text)
  } catch {
    return false // damaged
  }
}

function findLazySource(image: Element): string | null {
  for (const name of lazySourceAttributes) {
    const address = image.getAttribute(name)?.trim()
    if (address) return address
  }
  const largest = getLargestSource(image.getAttribute('data-srcset')) ?? getLargestSource(image.getAttribute('srcset'))
  if (largest) return largest
  for (const source of image.closest('picture')?.querySelectorAll('source') ?? []) {
    const best = getLargestSource(source.getAttribute('srcset')) ?? getLargestSource(source.getAttribute('data-srcset'))
    if (best) return best
  }
  return null
}

function getLargestSource(set: string | null): string | null {
  let best: string | null = null
  let bestWeight = -1
  for (const entry of set?.split(',') ?? []) {
    const [address, size = '', ...rest] = entry.trim().split(/\s+/)
    if (!address || rest.length > 0) continue
    const weight = (Number.parseFloat(size) || 0) * (size.endsWith('x') ? 1000 : size.endsWith('w') ? 1 : 0)
    if (weight > bestWeight) {
      best = address
      bestWeight = weight
    }
  }
  return best
}

/** Addresses of files on this computer, as in saved pages and documents of word processors. */
const localFile = /^\s*(?:file:|[a-z]:|\\\\)/i

/** Names of the pictures in copied HTML that are files on this computer, which the page can't read. */
export function listLocalPictures(html: string): string[] {
  const pictures = [...parseInertHtml(html).querySelectorAll('img')]
  const local = pictures.filter((picture) => localFile.test(picture.getAttribute('src') ?? ''))
  return local.map(({ alt, src }) => alt || decodeUri(src.split(/[\\/]/).pop() ?? ''))
}

/** Origin of the copied page, guessed from the first absolute address in the HTML. Saved pages have none. */
function guessPageOrigin(root: ParentNode, images: readonly Element[]): string | null {
  if (images.some((image) => localFile.test(image.getAttribute('src') ?? ''))) return null
  const addresses = [...root.querySelectorAll('a[href]')].map((link) => link.getAttribute('href'))
  for (const image of images) {
    for (const name of ['src', 'file', 'zoomfile', 'data-src', 'data-original'])
      addresses.push(image.getAttribute(name))
  }
  for (const address of addresses) {
    if (address && /^https?:/i.test(address) && URL.canParse(address)) return new URL(address).origin
  }
  return null
}

function toAbsoluteAddress(address: string, origin: string | null): string {
  if (!address || isAbsolute(address)) return address
  if (address.startsWith('//')) return `https:${address}`
  if (!origin) return address
  return address.startsWith('/') ? origin + address : `${origin}/${address.replace(/^\.\//, '')}`
}

/** Sets the sources of images without one, in order. Surplus images are removed. */
export function fillEmptyImageSources(html: string, pictures: readonly string[]): string {
  if (!html || pictures.length === 0) return html
  const body = parseInertHtml(html)
  const empty = [...body.querySelectorAll('img')].filter((image) =>
    /^\s*(?:$|file:\/\/|about:)/i.test(image.getAttribute('src') ?? ''),
  )
  for (const [index, picture] of pictures.slice(0, empty.length).entries()) empty[index]?.setAttribute('src', picture)
  return body.innerHTML
}
