import { attachmentIdFromUrl, parseAddress } from '@/api/attachmentAccess'
import { fetchFile, mayReadFile } from '@/api/fetchFile'
import type { Attachment } from '@/api/records'
import { retryUntilConfirmed } from '@/api/retryUntilConfirmed'
import { ensureImageExtension } from '@/files/download'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { dataUrlToBlob } from './commands/downloads'
import { getOriginalPicture, getServerAddress } from './copiedPictures'

/*
 * Copied content refers to attachments of its note. A user who pastes it may have no access to them: such a file is
 * uploaded again if the clipboard contains a copy of it.
 */

interface CopiedFile {
  /** The attachment's id; for an embedded image, its `data:` address. */
  id: string
  name: string
  /** The image data, or a public address of the file; empty if the clipboard has neither. */
  copyUrl: string
  /** The pasted content can show the file without a copy: it is embedded, or has a public address elsewhere. */
  isExternal: boolean
  /** Displayed width in pixels. */
  width: number | null
}

export interface FileTransfer {
  url: string
  /** The new attachment; null if the user can read the original. */
  newAttachment: Attachment | null
  /** The copy already includes rotation and mirroring. */
  isRendered: boolean
  width: number | null
}

interface TransferResult {
  transferred: Map<string, FileTransfer>
  /** Number of files that the user can't open and that have no copy. */
  missing: number
}

/** In characters. Shorter embedded images are icons and tracking pixels, which stay embedded. */
const maxEmbedded = 2000
const fileElements = 'img[src], video[src], audio[src], source[src], [data-src], a[href]'

export function findCopiedFiles(html: string): CopiedFile[] {
  if (!/\/api\/attachments\/|data-sorna-attachment-id|["']data:image\//.test(html)) return []
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const files = new Map<string, CopiedFile>()
  for (const element of body.querySelectorAll<HTMLElement>(fileElements)) {
    const original = getOriginalPicture(element)
    const source = element.getAttribute('src') ?? element.dataset.src ?? element.getAttribute('href') ?? ''
    const address = original?.getAttribute('src') ?? getStoredAddress(element, source)
    const id = attachmentIdFromUrl(address)
    if (!original && isLargeEmbeddedImage(source)) {
      files.set(source, {
        id: source,
        name: element.getAttribute('alt') ?? '',
        copyUrl: source,
        isExternal: true,
        width: null,
      })
      continue
    }
    const isSigned = /[?&]sig=/.test(source)
    const isExternal = !original && !isOnThisServer(address)
    if (!id || (isExternal && !isSigned)) continue
    const hasCopy = /^(?:data|blob):/.test(source) || isSigned
    if (!hasCopy && files.has(id)) continue
    files.set(id, {
      id,
      name: element.getAttribute('download') || element.dataset.filename || element.getAttribute('alt') || '',
      copyUrl: hasCopy ? (isExternal ? toServerAddress(source) : source) : '',
      isExternal,
      width: original?.hasAttribute('width') ? Number(element.getAttribute('width')) || null : null,
    })
  }
  return [...files.values()]
}

/** Mail programs embed whole photos. Left embedded, they would soon exceed the size limit for editable notes. */
const isLargeEmbeddedImage = (address: string) => address.startsWith('data:image/') && address.length > maxEmbedded

/** Offline, images are shown from a local copy, whose element has the id of the attachment. */
const getStoredAddress = ({ dataset }: HTMLElement, source: string) =>
  source.startsWith('blob:') && dataset.sornaAttachmentId ? `/api/attachments/${dataset.sornaAttachmentId}` : source

const isOnThisServer = (address: string) =>
  parseAddress(address, getServerAddress())?.origin === parseAddress(getServerAddress())?.origin

/** Rewrites a public share address to the address of the server in use; the signature is valid for both. */
function toServerAddress(address: string): string {
  const { pathname = '', search = '' } = parseAddress(address) ?? {}
  return getServerAddress().replace(/\/$/, '') + pathname.slice(pathname.indexOf('/api/') + '/api'.length) + search
}

/** Uploads copies of the files that the user can't read. `onUploadStart` is called before the first upload. */
export async function transferCopiedFiles(
  files: readonly CopiedFile[],
  upload: (file: File) => Promise<Attachment>,
  onUploadStart: () => void = () => {},
): Promise<TransferResult> {
  const result: TransferResult = { transferred: new Map(), missing: 0 }
  await forEachConcurrent(files, async ({ id, name, copyUrl, isExternal, width }) => {
    const mayRead = !isLargeEmbeddedImage(id) && (await mayReadFile(id))
    if (mayRead || (mayRead === null && !copyUrl)) {
      result.transferred.set(id, { url: `/api/attachments/${id}`, newAttachment: null, isRendered: false, width: null })
      return
    }
    try {
      if (!copyUrl) throw new Error('The file itself was not copied.')
      onUploadStart()
      const file = await retryUntilConfirmed(() => fetchCopy(copyUrl, name))
      const newAttachment = await retryUntilConfirmed(() => upload(file))
      result.transferred.set(id, {
        url: newAttachment.url,
        newAttachment,
        isRendered: copyUrl.startsWith('data:') && id !== copyUrl,
        width,
      })
    } catch (error) {
      console.warn('[paste] file of another account not taken along:', error)
      if (!isExternal) result.missing += 1
    }
  })
  return result
}

async function fetchCopy(copyUrl: string, name: string): Promise<File> {
  if (copyUrl.startsWith('data:')) return toFile(dataUrlToBlob(copyUrl), name)
  const response = await fetchFile(copyUrl)
  const stored = /filename\*=UTF-8''([^;]+)/i.exec(response.headers.get('Content-Disposition') ?? '')?.[1]
  return toFile(await response.blob(), stored ? decodeURIComponent(stored) : name)
}

function toFile(blob: Blob, name: string): File {
  const isPicture = blob.type.startsWith('image/')
  const named = name.trim() || (isPicture ? 'image' : 'file')
  return new File([blob], isPicture ? ensureImageExtension(named, blob.type) : named, { type: blob.type })
}
