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

/* Pictures and files on their way out of the system: beside the text in an archive, or within it. */

export interface ExportAsset {
  /** Beside the notes of its folder: `assets/<name>`. */
  relPath: string
  base64: string
}

const dataPicture = /(<img\b[^>]*?\bsrc\s*=\s*)(["'])data:image\/([\w.+-]+);base64,([^"']*)\2/gi
const htmlPicture = /(<img\b[^>]*?\bsrc\s*=\s*["'])([^"']*)/gi

/** Takes pasted pictures out of the text, which then names their files. Those that the folder lacks come with it. */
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

/** Equal for texts that are alike in their beginning and length: a name, and no proof of being the same. */
function nameOfData(text: string): string {
  return sha1Hex(text.length > 2048 ? `${text.slice(0, 2048)}:${text.length}` : text).slice(0, 10)
}

/** Works without https, too, where browsers offer no digest. */
const sha1Hex = (text: string) => bytesToHex(sha1(utf8ToBytes(text)))

/** For our server to find its files, however often it has moved: other servers' addresses stay whole. */
export function withBareAddresses(markdown: string): string {
  return rewriteAttachments(markdown, (mention) => (ownAddress(mention) ? attachmentPath(mention.id) : mention.address))
}

/** The bare address, which another server can find again after an import. */
const attachmentPath = (id: string) => `/api/attachments/${id}`

/** Where our own server, or this device, has the file; null for what stands on other servers. */
function ownAddress({ id, address }: AttachmentMention): string | null {
  const resolved = resolveAttachmentUrl(address)
  const origin = new URL(getBaseUrl(), location.href).origin
  const isOwn = resolved.startsWith('blob:') || parseAddress(resolved)?.origin === origin
  // An address stored with its signature may have expired.
  return isOwn ? resolveAttachmentUrl(attachmentPath(id)) : null
}

interface NoteContext {
  noteId: string
  noteTitle: string
}

/**
 * Fetches every file of our own server that the text names, four at a time, and hands it to `keep` at once, so that few
 * are held together. Gives the text with their new places.
 */
export async function collectMarkdownAttachments(
  markdown: string,
  folder: ArchiveFolder,
  stats: ExportImageStats,
  context: NoteContext,
  keep: (relPath: string, bytes: Uint8Array<ArrayBuffer>) => void,
): Promise<string> {
  const places = new Map<string, string>()
  await forEachConcurrent(findAttachments(markdown), async (mention) => {
    const { id, address } = mention
    const source = ownAddress(mention)
    if (!source) return
    try {
      if (!folder.pathOf(id)) {
        const { bytes, mimeType, filename } = await download(source)
        // Another note may have brought it meanwhile.
        if (!folder.pathOf(id)) {
          keep(folder.placeAsset(id, sanitizeFileName(assetName({ id, filename, mimeType }), id)), bytes)
          stats.ok += 1
        }
      }
      places.set(id, addressOfAsset(folder.pathOf(id) as string))
    } catch (error) {
      console.warn('[exportService] failed to download attachment for zip:', address, error)
      recordFailure(stats, { src: address, ...context, phase: 'download' }, error)
      places.set(id, attachmentPath(id))
    }
  })
  return rewriteAttachments(markdown, (mention) => (ownAddress(mention) && places.get(mention.id)) || mention.address)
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
  /** As the server names it. */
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
    // The plain form follows.
  }
  return /filename\s*=\s*"?([^";]+)/i.exec(disposition)?.[1]?.trim() ?? null
}

/** Puts the pictures of our own server into the text itself. */
export async function inlineRemoteImages(
  text: string,
  stats: ExportImageStats,
  context: NoteContext,
  { isMarkdown = false } = {},
): Promise<string> {
  if (!/api\/attachments\//i.test(text)) return text
  const places = isMarkdown ? findPictureAddresses(text) : findHtmlPictures(text)
  const pictures = places.flatMap(({ from: at, to }) => {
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
