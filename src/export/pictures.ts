/*
 * Makes the images of a page independent of the network. Each address is fetched, checked and
 * written back as embedded data; if that fails, a drawn SVG that shows the address takes its
 * place, so that one bad image doesn't stop the export.
 */
import { fetchFileAsUser } from '@/api/fetchFile'
import { escapeHtmlText } from '@/content/escapeHtml'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { readAsDataUrl } from '@/lib/readAsDataUrl'
import './texts'

export interface FailedResource {
  src: string
  reason: string
}

const pictureTimeout = 10_000

/** Embeds all images as `data:` URLs. A placeholder replaces those that can't be loaded; `failures` lists them. */
export async function inlinePreviewPictures(root: ParentNode, failures: FailedResource[]): Promise<void> {
  const cache = new Map<string, Promise<string>>()
  // A copy, since `failures` grows while the images are loading.
  const failedBefore = [...failures]
  await forEachConcurrent([...root.querySelectorAll('img')], async (picture) => {
    const url = picture.getAttribute('src') ?? ''
    if (!url || /^data:/i.test(url)) return
    try {
      // Don't request images again that have failed before.
      if (failedBefore.some(({ src }) => src.includes(url))) throw null
      // Stores the promise, not the data, so images with the same address share one request even
      // while it is running. They share its failure too, and each adds an entry.
      const data = cache.get(url) ?? fetchPicture(url)
      cache.set(url, data)
      picture.setAttribute('src', await data)
    } catch (error) {
      // The `null` thrown above stands for a failure that is already listed, so only the
      // placeholder is set.
      if (error) failures.push({ src: url, reason: messageOf(error) })
      picture.setAttribute('src', fallbackPictureDataUri(url))
      picture.setAttribute('alt', `${t('export.pictureFailed')}${url}`)
    }
    // Otherwise the browser could prefer a remote candidate to the embedded `src`.
    picture.removeAttribute('srcset')
  })
}

function fetchPicture(url: string): Promise<string> {
  return fetchFileAsUser(url, { credentials: 'include', timeout: pictureTimeout }, readPicture)
}

async function readPicture(response: Response): Promise<string> {
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  const blob = await response.blob()
  if (blob.size === 0) throw new Error('empty body')
  // Catches web pages that are delivered with a successful status in place of an image.
  if (!/^image\//i.test(blob.type)) throw new Error(`unexpected MIME ${blob.type || 'unknown'}`)
  return readAsDataUrl(blob)
}

function fallbackPictureDataUri(url: string): string {
  // At most 72 characters: a longer address keeps its first 69 and gets three dots.
  const label = url.length <= 72 ? url : `${url.slice(0, 69)}...`
  function createText(y: number, size: number, fill: string, content: string): string {
    return `<text x="205" y="${y}" font-family="Arial, sans-serif" font-size="${size}" fill="${fill}">${escapeHtmlText(content)}</text>`
  }
  const svg = [
    '<svg xmlns="http://www.w3.org/2000/svg" width="760" height="160" viewBox="0 0 760 160">',
    '<rect width="760" height="160" rx="12" fill="#f3f4f6"/>',
    '<polygon points="48,111 82,73 109,102 131,77 174,125 48,125" fill="#cbd5e1"/>',
    '<circle cx="140" cy="55" r="12" fill="#cbd5e1"/>',
    createText(70, 18, '#475569', t('export.pictureLost')),
    createText(101, 13, '#64748b', label),
    '</svg>',
  ]
  // Without encoding, the `#` of the first color would start a URL fragment and cut off the
  // drawing.
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg.join(''))}`
}
