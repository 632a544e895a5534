import { resolveAttachmentUrl } from '@/api/attachmentAccess'
import { fetchFileAsUser } from '@/api/fetchFile'
import { dataUrlToBlob } from '../commands/downloads'
import { renderTransformedImage, type Transform } from './canvas'

export interface EditableImage {
  /** The image, scaled down to the maximum size for editing. */
  canvas: HTMLCanvasElement
  /** File type for saving. Photos stay JPEG: as PNG they would be ten times as large. */
  type: 'image/jpeg' | 'image/png'
}

/** Loads the image and applies `transform`. Rejects with "IMAGE_LOAD_FAILED" or "SVG_UNSUPPORTED". */
export async function loadEditableImage(src: string, transform: Transform = {}): Promise<EditableImage> {
  const blob = await fetchPicture(src).catch((error: unknown) => {
    throw new Error('IMAGE_LOAD_FAILED', { cause: error })
  })
  if (/svg/i.test(blob.type)) throw new Error('SVG_UNSUPPORTED')
  const address = URL.createObjectURL(blob)
  const image = new Image()
  try {
    // An `<img>` instead of an `ImageBitmap`: browsers decode a large photo directly at the size it is drawn.
    await new Promise((resolve, reject) => {
      image.onload = resolve
      image.onerror = () => reject(new Error('IMAGE_LOAD_FAILED'))
      image.decoding = 'async'
      image.src = address
    })
    const type = (await isJpeg(blob)) ? 'image/jpeg' : 'image/png'
    return { canvas: renderTransformedImage({ image, transform }), type }
  } finally {
    URL.revokeObjectURL(address)
  }
}

/** Checks the first bytes: file names and declared types may be wrong. */
async function isJpeg(blob: Blob): Promise<boolean> {
  const [first, second] = new Uint8Array(await blob.slice(0, 2).arrayBuffer())
  return first === 0xff && second === 0xd8
}

async function fetchPicture(src: string): Promise<Blob> {
  if (src.startsWith('data:')) return dataUrlToBlob(src)
  return fetchFileAsUser(resolveAttachmentUrl(src), {}, (response) => {
    if (!response.ok) throw new Error(`fetch failed: ${response.status}`)
    return response.blob()
  })
}
