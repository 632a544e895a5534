import { mediaExtension, mediaTypeOf } from '../files/mediaType'
import { invalid } from '../httpError'
import { type ExternalRequest, fetchExternal } from './fetchExternal'

interface WebPicture {
  bytes: Buffer
  mimeType: string
  filename: string
}

const limits = { maxBytes: 30 * 2 ** 20, timeout: 30_000 }

/** Downloads a picture. The type comes from its first bytes, not from the response headers. */
export async function fetchPicture(address: string, request: ExternalRequest = {}): Promise<WebPicture> {
  const { bytes, url } = await fetchExternal(address, { ...request, ...limits })
  const mimeType = mediaTypeOf(bytes.toString('latin1', 0, 512))
  if (!mimeType?.startsWith('image/')) throw invalid('There is no picture at this address.', '该地址不是图片')
  return { bytes, mimeType, filename: pictureName(url, mimeType) }
}

/** The last segment of the URL, with the extension of the real type. */
function pictureName(address: string, mimeType: string): string {
  const last = new URL(address).pathname.split('/').pop() ?? ''
  let name = last
  try {
    name = decodeURIComponent(last)
  } catch {
    // Invalid percent-encoding: used as it is.
  }
  return `${name.replace(/\.[a-z0-9]{2,5}$/i, '').slice(0, 200) || 'image'}.${mediaExtension(mimeType)}`
}
