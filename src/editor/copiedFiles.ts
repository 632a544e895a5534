import { attachmentIdFromUrl, parseAddress } from '@/api/attachmentAccess'
import { fetchFile, mayReadFile } from '@/api/fetchFile'
import type { Attachment } from '@/api/records'
import { retryUntilConfirmed } from '@/api/retryUntilConfirmed'
import { ensureImageExtension } from '@/files/download'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { dataUrlToBlob } from './commands/downloads'
import { ownAddress, storedPicture } from './copiedPictures'

/*
 * What is copied names the files of its note. Whoever pastes it may have another account, which may not read them there: then
 * the file itself is stored anew, as far as it came along.
 */

interface CopiedFile {
  /** Of a picture that lies in the text itself: its address. */
  id: string
  name: string
  /** The picture itself, or an address that opens the file for anybody; empty when it didn't come along. */
  copy: string
  /** It was shown at another address: of this server, or of another one, where it stays. */
  isElsewhere: boolean
  /** As wide as it was seen. */
  width: number | null
}

/** A file that has another address by now. */
export interface MovedFile {
  url: string
  /** What was stored anew; null: the writer may read the file where it lies. */
  stored: Attachment | null
  /** It was copied as it was seen: nothing is left to turn. */
  isDrawn: boolean
  width: number | null
}

interface Taken {
  moved: Map<string, MovedFile>
  /** How many the writer can't open, and nobody has copied. */
  missing: number
}

/** Characters; smaller ones are signs and dots. */
const maxWithin = 2000
const withFile = 'img[src], video[src], audio[src], source[src], [data-src], a[href]'

/** The files of this server that are named in copied HTML. */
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

/** Mail programs put whole photos into the text: there, a note would soon be too long to be written in. */
const isWithin = (address: string) => address.startsWith('data:image/') && address.length > maxWithin

/** Pictures read offline are shown from a copy, which bears the id of its file. */
const shownFile = ({ dataset }: HTMLElement, source: string) =>
  source.startsWith('blob:') && dataset.sornaAttachmentId ? `/api/attachments/${dataset.sornaAttachmentId}` : source

const isOfThisServer = (address: string) =>
  parseAddress(address, ownAddress())?.origin === parseAddress(ownAddress())?.origin

/** A share link often has a public address, while one works at an inner one. The server knows its signature at both. */
function atOwnAddress(address: string): string {
  const { pathname = '', search = '' } = parseAddress(address) ?? {}
  return ownAddress().replace(/\/$/, '') + pathname.slice(pathname.indexOf('/api/') + '/api'.length) + search
}

/** Stores what the writer may not read. `onStoring` is called before the first of them. */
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
