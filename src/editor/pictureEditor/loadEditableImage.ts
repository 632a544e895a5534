import { resolveAttachmentUrl } from '@/api/attachmentAccess'
import { callServer } from '@/api/callServer'
import { dataUrlToBlob } from '../commands/downloads'
import { isOwnAttachment } from '../nodes/images/imageSource'
import { renderTransformedImage } from './canvas'

/** The picture's pixels, not larger than can be edited. Fails with "IMAGE_LOAD_FAILED" or "SVG_UNSUPPORTED". */
export async function loadEditableImage(src: string): Promise<HTMLCanvasElement> {
  const blob = await fetchPicture(src).catch((error: unknown) => {
    throw new Error('IMAGE_LOAD_FAILED', { cause: error })
  })
  if (/svg/i.test(blob.type)) throw new Error('SVG_UNSUPPORTED')
  const address = URL.createObjectURL(blob)
  const image = new Image()
  try {
    // An element rather than a bitmap: browsers decode a large photo straight to the size it is drawn in.
    await new Promise((resolve, reject) => {
      image.onload = resolve
      image.onerror = () => reject(new Error('IMAGE_LOAD_FAILED'))
      image.decoding = 'async'
      image.src = address
    })
    return renderTransformedImage({ image })
  } finally {
    URL.revokeObjectURL(address)
  }
}

/** Our own server wants to know who asks; others get nothing to know us by, and refuse it where they are open to all. */
async function fetchPicture(src: string): Promise<Blob> {
  if (src.startsWith('data:')) return dataUrlToBlob(src)
  const address = resolveAttachmentUrl(src)
  const read = (response: Response) => {
    if (!response.ok) throw new Error(`fetch failed: ${response.status}`)
    return response.blob()
  }
  if (isOwnAttachment(address)) return callServer(address, {}, read)
  return read(await fetch(address, { credentials: 'omit' }))
}
