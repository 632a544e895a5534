import { sha1 } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { parseAddress, resolveAttachmentUrl } from '@/api/attachmentAccess'
import { fetchFileAsUser } from '@/api/fetchFile'
import { getBaseUrl } from '@/api/serverAddress'
import { findPictureAddresses, type MarkdownRange } from '@/content/markdownTargets'
import { messageOf } from '@/lib/errors'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { readAsDataUrl } from '@/lib/readAsDataUrl'
import { assetName, type ExportImageStats } from './archiveMetadata'
import { type ArchiveFolder, getAssetUrl, sanitizeFileName } from './archiveNames'
import { type AttachmentMention, findAttachments, rewriteAttachments } from './attachmentUrls'
import { extensionForMime } from './fileTypes'

export interface ExportAsset {
  /** Relative to the folder of its note: `assets/<name>`. */
  relPath: string
  base64: string
}

const dataImages = /(<img\b[^>]*?\bsrc\s*=\s*)(["'])data:image\/([\w.+-]+);base64,([^"']*)\2/gi
const imageSrcPattern = /(<img\b[^>]*?\bsrc\s*=\s*["'])([^"']*)/gi

/** Replaces `data:` images by file paths. Returns the images that the folder doesn't contain yet. */
export function extractDataUriImages(html: string, folder: ArchiveFolder): { html: string; images: ExportAsset[] } {
  if (!/\bsrc\s*=\s*["']data:image\//i.test(html)) return { html, images: [] }
  const images: ExportAsset[] = []
  const rewritten = html.replace(dataImages, (_, start: string, quote: string, subtype: string, base64: string) => {
    const key = `${subtype} ${sha1Hex(base64)}`
    let relPath = folder.getAssetPath(key)
    if (!relPath) {
      relPath = folder.reserveAssetPath(key, `${nameOfData(base64)}.${extensionForMime(`image/${subtype}`) || 'bin'}`)
      images.push({ relPath, base64 })
    }
    return `${start}${quote}${getAssetUrl(relPath)}${quote}`
  })
  return { html: rewritten, images }
}

/** A name from the beginning and the length. Not unique: different images may have the same one. */
function nameOfData(text: string): string {
  return sha1Hex(text.length > 2048 ? `${text.slice(0, 2048)}:${text.length}` : text).slice(0, 10)
}

/** Not by `crypto.subtle`, which browsers only offer over HTTPS. */
const sha1Hex = (text: string) => bytesToHex(sha1(utf8ToBytes(text)))

/** Removes the origin from URLs of our own server, so that it finds the files under any address. */
export function removeServerOrigin(markdown: string): string {
  return rewriteAttachments(markdown, (mention) => (getServerUrl(mention) ? attachmentPath(mention.id) : mention.url))
}

/** The URL without origin and signature, which still works after an import on another server. */
const attachmentPath = (id: string) => `/api/attachments/${id}`

/** The URL for downloading a file of our own server or this device. null for other servers. */
function getServerUrl({ id, url }: AttachmentMention): string | null {
  const resolved = resolveAttachmentUrl(url)
  const origin = new URL(getBaseUrl(), location.href).origin
  const isOwn = resolved.startsWith('blob:') || parseAddress(resolved)?.origin === origin
  // Built anew, since the signature of a stored URL may have expired.
  return isOwn ? resolveAttachmentUrl(attachmentPath(id)) : null
}

interface NoteContext {
  noteId: string
  noteTitle: string
}

/** Downloads the files four at a time, and passes each to `onFile` at once, to save memory. Returns the new text. */
export async function collectMarkdownAttachments(
  markdown: string,
  folder: ArchiveFolder,
  stats: ExportImageStats,
  context: NoteContext,
  onFile: (relPath: string, bytes: Uint8Array<ArrayBuffer>) => void,
): Promise<string> {
  const paths = new Map<string, string>()
  await forEachConcurrent(findAttachments(markdown), async (mention) => {
    const { id, url } = mention
    const source = getServerUrl(mention)
    if (!source) return
    try {
      if (!folder.getAssetPath(id)) {
        const { bytes, mimeType, filename } = await download(source)
        // Another note may have added the file during the download.
        if (!folder.getAssetPath(id)) {
          onFile(folder.reserveAssetPath(id, sanitizeFileName(assetName({ id, filename, mimeType }), id)), bytes)
          stats.ok += 1
        }
      }
      paths.set(id, getAssetUrl(folder.getAssetPath(id) as string))
    } catch (error) {
      console.warn('[exportService] failed to download attachment for zip:', url, error)
      recordFailure(stats, { src: url, ...context, phase: 'download' }, error)
      paths.set(id, attachmentPath(id))
    }
  })
  return rewriteAttachments(markdown, (mention) => (getServerUrl(mention) && paths.get(mention.id)) || mention.url)
}

function recordFailure(
  stats: ExportImageStats,
  failure: Omit<ExportImageStats['failures'][number], 'error'>,
  error: unknown,
): void {
  stats.failed += 1
  stats.failures.push({ ...failure, error: messageOf(error) })
}

interface DownloadedFile {
  bytes: Uint8Array<ArrayBuffer>
  mimeType: string
  /** From the `Content-Disposition` header. */
  filename: string | null
}

function download(url: string): Promise<DownloadedFile> {
  return fetchFileAsUser(url, { credentials: 'include' }, async (response) => {
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    const bytes = new Uint8Array(await response.arrayBuffer())
    if (bytes.length === 0) throw new Error('empty body')
    const mimeType = response.headers.get('content-type') ?? 'application/octet-stream'
    return { bytes, mimeType, filename: readFileName(response.headers.get('content-disposition') ?? '') }
  })
}

function readFileName(disposition: string): string | null {
  const extended = /filename\*\s*=\s*[^']*'[^']*'([^;]+)/i.exec(disposition)?.[1]
  try {
    if (extended) return decodeURIComponent(extended.trim().replace(/^"|"$/g, ''))
  } catch {
    // Falls back to the plain `filename`.
  }
  return /filename\s*=\s*"?([^";]+)/i.exec(disposition)?.[1]?.trim() ?? null
}

/** Embeds images of our own server as `data:` URLs. */
export async function inlineRemoteImages(
  text: string,
  stats: ExportImageStats,
  context: NoteContext,
  { isMarkdown = false } = {},
): Promise<string> {
  if (!/api\/attachments\//i.test(text)) return text
  const ranges = isMarkdown ? findPictureAddresses(text) : findHtmlPictures(text)
  const pictures = ranges.flatMap(({ from: offset, to }) => {
    const url = text.slice(offset, to)
    const mention = url.startsWith('data:') ? undefined : findAttachments(url)[0]
    const source = mention && getServerUrl(mention)
    return source ? [{ id: mention.id, url, source, offset }] : []
  })
  const dataUrls = new Map<string, string>()
  const uniquePictures = new Map(pictures.map((picture) => [picture.id, picture]))
  await forEachConcurrent(
    [...uniquePictures.values()],
    async ({ id, url, source }) => {
      try {
        const { bytes, mimeType } = await download(source)
        const type = /^image\//i.test(mimeType) ? (mimeType.split(';')[0] ?? '').trim() : 'image/png'
        dataUrls.set(id, await readAsDataUrl(new Blob([bytes], { type })))
        stats.ok += 1
      } catch (error) {
        console.warn('[exportService] failed to inline image:', url, error)
        recordFailure(stats, { src: url, ...context, phase: 'inline' }, error)
        dataUrls.set(id, attachmentPath(id))
      }
    },
    6,
  )
  let position = 0
  const parts = pictures.map(({ id, url, offset }) => {
    const before = text.slice(position, offset)
    position = offset + url.length
    return before + (dataUrls.get(id) ?? url)
  })
  return parts.join('') + text.slice(position)
}

function findHtmlPictures(html: string): MarkdownRange[] {
  return Array.from(html.matchAll(imageSrcPattern), ({ index, 0: match, 1: start = '' }) => {
    return { from: index + start.length, to: index + match.length }
  })
}
