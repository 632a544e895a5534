import { attachmentIdFromUrl, parseAddress } from '@/api/attachmentAccess'
import { fetchFile, mayReadFile } from '@/api/fetchFile'
import type { Attachment } from '@/api/records'
import { retryUntilConfirmed } from '@/api/retryUntilConfirmed'
import { ensureImageExtension } from '@/files/download'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { dataUrlToBlob } from './commands/downloads'
import { ownAddress, storedPicture } from './copiedPictures'

/*
 * Copied content refers to attachments of its note. A user who pastes it may have no access to them: such a file is
 * uploaded again if the clipboard contains a copy of it.
 */

interface CopiedFile {
  /** The attachment's id; for an embedded image, its `data:` address. */
  id: string
  name: string
  /** The image data, or a public address of the file; empty if the clipboard has neither. */
  copy: string
  /** The file was shown at another address of this server, or on another server, where it stays. */
  isElsewhere: boolean
  /** Displayed width in pixels. */
  width: number | null
}

export interface MovedFile {
  url: string
  /** The new attachment; null if the user can read the original. */
  stored: Attachment | null
  /** The copy already includes rotation and mirroring. */
  isDrawn: boolean
  width: number | null
}

interface Taken {
  moved: Map<string, MovedFile>
  /** Number of files that the user can't open and that have no copy. */
  missing: number
}

/** In characters. Shorter embedded images are icons and tracking pixels, which stay embedded. */
const maxWithin = 2000
const withFile = 'img[src], video[src], audio[src], source[src], [data-src], a[href]'

/** Finds the attachments and large embedded images in copied HTML. */
export function findCopiedFiles(html: string): CopiedFile[] {
  if (!/\/api\/attachments\/|data-sorna-attachment-id|["']data:image\//.test(html)) return []
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const files = new Map<string, CopiedFile>()
  for (const element of body.querySelectorAll<HTMLElement>(withFile)) {
    const own = storedPicture(element)
    const source = element.getAttribute('src') ?? element.dataset.src ?? element.getAttribute('href') ?? ''
    const address = own?.getAttribute('src') ?? shownFile(element, source)
    const id = attachmentIdFromUrl(address)
    if (!own && isWithin(source)) {
      files.set(source, {
        id: source,
        name: element.getAttribute('alt') ?? '',
        copy: source,
        isElsewhere: true,
        width: null,
      })
      continue
    }
    const isSigned = /[?&]sig=/.test(source)
    const isElsewhere = !own && !isOfThisServer(address)
    if (!id || (isElsewhere && !isSigned)) continue
    const isOpen = /^(?:data|blob):/.test(source) || isSigned
    if (!isOpen && files.has(id)) continue
    files.set(id, {
      id,
      name: element.getAttribute('download') || element.dataset.filename || element.getAttribute('alt') || '',
      copy: isOpen ? (isElsewhere ? atOwnAddress(source) : source) : '',
      isElsewhere,
      width: own?.hasAttribute('width') ? Number(element.getAttribute('width')) || null : null,
    })
  }
  return [...files.values()]
}

/** Mail programs embed whole photos. Left embedded, they would soon exceed the size limit for editable notes. */
const isWithin = (address: string) => address.startsWith('data:image/') && address.length > maxWithin

/** Offline, images are shown from a local copy, whose element has the id of the attachment. */
const shownFile = ({ dataset }: HTMLElement, source: string) =>
  source.startsWith('blob:') && dataset.sornaAttachmentId ? `/api/attachments/${dataset.sornaAttachmentId}` : source

const isOfThisServer = (address: string) =>
  parseAddress(address, ownAddress())?.origin === parseAddress(ownAddress())?.origin

/** Rewrites a public share address to the address of the server in use; the signature is valid for both. */
function atOwnAddress(address: string): string {
  const { pathname = '', search = '' } = parseAddress(address) ?? {}
  return ownAddress().replace(/\/$/, '') + pathname.slice(pathname.indexOf('/api/') + '/api'.length) + search
}

/** Uploads copies of the files that the user can't read. `onStoring` is called before the first upload. */
export async function takeCopiedFiles(
  files: readonly CopiedFile[],
  upload: (file: File) => Promise<Attachment>,
  onStoring: () => void = () => {},
): Promise<Taken> {
  const taken: Taken = { moved: new Map(), missing: 0 }
  await forEachConcurrent(files, async ({ id, name, copy, isElsewhere, width }) => {
    const mayRead = !isWithin(id) && (await mayReadFile(id))
    if (mayRead || (mayRead === null && !copy)) {
      taken.moved.set(id, { url: `/api/attachments/${id}`, stored: null, isDrawn: false, width: null })
      return
    }
    try {
      if (!copy) throw new Error('The file itself was not copied.')
      onStoring()
      const file = await retryUntilConfirmed(() => openCopy(copy, name))
      const stored = await retryUntilConfirmed(() => upload(file))
      taken.moved.set(id, { url: stored.url, stored, isDrawn: copy.startsWith('data:') && id !== copy, width })
    } catch (error) {
      console.warn('[paste] file of another account not taken along:', error)
      if (!isElsewhere) taken.missing += 1
    }
  })
  return taken
}

async function openCopy(copy: string, name: string): Promise<File> {
  if (copy.startsWith('data:')) return asFile(dataUrlToBlob(copy), name)
  const response = await fetchFile(copy)
  const stored = /filename\*=UTF-8''([^;]+)/i.exec(response.headers.get('Content-Disposition') ?? '')?.[1]
  return asFile(await response.blob(), stored ? decodeURIComponent(stored) : name)
}

function asFile(blob: Blob, name: string): File {
  const isPicture = blob.type.startsWith('image/')
  const named = name.trim() || (isPicture ? 'image' : 'file')
  return new File([blob], isPicture ? ensureImageExtension(named, blob.type) : named, { type: blob.type })
}
