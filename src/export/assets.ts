import { sha1 } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { parseAddress, resolveAttachmentUrl } from '@/api/attachmentAccess'
import { fetchFileAsUser } from '@/api/fetchFile'
import { getBaseUrl } from '@/api/serverAddress'
import { findPictureAddresses, type MarkdownRange } from '@/content/markdownTargets'
import { messageOf } from '@/lib/errors'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { readAsDataUrl } from '@/lib/readAsDataUrl'
import { assetName, type ExportImageStats } from './archiveForm'
import { type ArchiveFolder, addressOfAsset, sanitizeFileName } from './archiveNames'
import { type AttachmentMention, findAttachments, rewriteAttachments } from './attachmentAddresses'
import { extensionForMime } from './fileTypes'

/* Exports images and files of notes: as files of an archive, or embedded in the text. */

export interface ExportAsset {
  /** Relative to the folder of its note: `assets/<name>`. */
  relPath: string
  base64: string
}

const dataPicture = /(<img\b[^>]*?\bsrc\s*=\s*)(["'])data:image\/([\w.+-]+);base64,([^"']*)\2/gi
const htmlPicture = /(<img\b[^>]*?\bsrc\s*=\s*["'])([^"']*)/gi

/** Replaces `data:` images by file paths. Returns the images that the folder doesn't contain yet. */
export function extractDataUriImages(html: string, folder: ArchiveFolder): { html: string; images: ExportAsset[] } {
  if (!/\bsrc\s*=\s*["']data:image\//i.test(html)) return { html, images: [] }
  const images: ExportAsset[] = []
  const rewritten = html.replace(dataPicture, (_, start: string, quote: string, subtype: string, base64: string) => {
    const key = `${subtype} ${sha1Hex(base64)}`
    let relPath = folder.pathOf(key)
    if (!relPath) {
      relPath = folder.placeAsset(key, `${nameOfData(base64)}.${extensionForMime(`image/${subtype}`) || 'bin'}`)
      images.push({ relPath, base64 })
    }
    return `${start}${quote}${addressOfAsset(relPath)}${quote}`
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
export function withBareAddresses(markdown: string): string {
  return rewriteAttachments(markdown, (mention) => (ownAddress(mention) ? attachmentPath(mention.id) : mention.address))
}

/** The URL without origin and signature, which still works after an import on another server. */
const attachmentPath = (id: string) => `/api/attachments/${id}`

/** The URL for downloading a file of our own server or this device. null for other servers. */
function ownAddress({ id, address }: AttachmentMention): string | null {
  const resolved = resolveAttachmentUrl(address)
  const origin = new URL(getBaseUrl(), location.href).origin
  const isOwn = resolved.startsWith('blob:') || parseAddress(resolved)?.origin === origin
  // Built anew, since the signature of a stored URL may have expired.
  return isOwn ? resolveAttachmentUrl(attachmentPath(id)) : null
}

interface NoteContext {
  noteId: string
  noteTitle: string
}

/**
 * Downloads all files of our own server in the text, four at a time. Passes each to `keep` at once, to save memory.
 * Returns the text with the paths of the files.
 */
export async function collectMarkdownAttachments(
  markdown: string,
  folder: ArchiveFolder,
  stats: ExportImageStats,
  context: NoteContext,
  keep: (relPath: string, bytes: Uint8Array<ArrayBuffer>) => void,
): Promise<string> {
  const paths = new Map<string, string>()
  await forEachConcurrent(findAttachments(markdown), async (mention) => {
    const { id, address } = mention
    const source = ownAddress(mention)
    if (!source) return
    try {
      if (!folder.pathOf(id)) {
        const { bytes, mimeType, filename } = await download(source)
        // Another note may have added the file during the download.
        if (!folder.pathOf(id)) {
          keep(folder.placeAsset(id, sanitizeFileName(assetName({ id, filename, mimeType }), id)), bytes)
          stats.ok += 1
        }
      }
      paths.set(id, addressOfAsset(folder.pathOf(id) as string))
    } catch (error) {
      console.warn('[exportService] failed to download attachment for zip:', address, error)
      recordFailure(stats, { src: address, ...context, phase: 'download' }, error)
      paths.set(id, attachmentPath(id))
    }
  })
  return rewriteAttachments(markdown, (mention) => (ownAddress(mention) && paths.get(mention.id)) || mention.address)
}

function recordFailure(
  stats: ExportImageStats,
  failure: Omit<ExportImageStats['failures'][number], 'error'>,
  error: unknown,
): void {
  stats.failed += 1
  stats.failures.push({ ...failure, error: messageOf(error) })
}

interface Downloaded {
  bytes: Uint8Array<ArrayBuffer>
  mimeType: string
  /** From the `Content-Disposition` header. */
  filename: string | null
}

function download(address: string): Promise<Downloaded> {
  return fetchFileAsUser(address, { credentials: 'include' }, async (response) => {
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    const bytes = new Uint8Array(await response.arrayBuffer())
    if (bytes.length === 0) throw new Error('empty body')
    const mimeType = response.headers.get('content-type') ?? 'application/octet-stream'
    return { bytes, mimeType, filename: nameIn(response.headers.get('content-disposition') ?? '') }
  })
}

function nameIn(disposition: string): string | null {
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
  const pictures = ranges.flatMap(({ from: at, to }) => {
    const address = text.slice(at, to)
    const mention = address.startsWith('data:') ? undefined : findAttachments(address)[0]
    const source = mention && ownAddress(mention)
    return source ? [{ id: mention.id, address, source, at }] : []
  })
  const inlined = new Map<string, string>()
  const each = new Map(pictures.map((picture) => [picture.id, picture]))
  await forEachConcurrent(
    [...each.values()],
    async ({ id, address, source }) => {
      try {
        const { bytes, mimeType } = await download(source)
        const type = /^image\//i.test(mimeType) ? (mimeType.split(';')[0] ?? '').trim() : 'image/png'
        inlined.set(id, await readAsDataUrl(new Blob([bytes], { type })))
        stats.ok += 1
      } catch (error) {
        console.warn('[exportService] failed to inline image:', address, error)
        recordFailure(stats, { src: address, ...context, phase: 'inline' }, error)
        inlined.set(id, attachmentPath(id))
      }
    },
    6,
  )
  let done = 0
  const parts = pictures.map(({ id, address, at }) => {
    const before = text.slice(done, at)
    done = at + address.length
    return before + (inlined.get(id) ?? address)
  })
  return parts.join('') + text.slice(done)
}

function findHtmlPictures(html: string): MarkdownRange[] {
  return Array.from(html.matchAll(htmlPicture), ({ index, 0: whole, 1: start = '' }) => {
    return { from: index + start.length, to: index + whole.length }
  })
}
