import { mediaEnding, mediaTypeOf } from '../files/mediaType'
import { invalid } from '../refusal'
import { type ForeignRequest, fetchForeign } from './fetchForeign'

interface WebPicture {
  bytes: Buffer
  mimeType: string
  filename: string
}

const limits = { maxBytes: 30 * 2 ** 20, timeout: 30_000 }

/** A picture from somewhere on the web. Its first bytes decide whether it is one, whatever its server says. */
export async function fetchPicture(address: string, request: ForeignRequest = {}): Promise<WebPicture> {
  const { bytes, url } = await fetchForeign(address, { ...request, ...limits })
  const mimeType = mediaTypeOf(bytes.toString('latin1', 0, 512))
  if (!mimeType?.startsWith('image/')) throw invalid('There is no picture at this address.', '该地址不是图片')
  return { bytes, mimeType, filename: pictureName(url, mimeType) }
}

/** The last part of its address, as a file name that tells its kind. */
function pictureName(address: string, mimeType: string): string {
  const last = new URL(address).pathname.split('/').pop() ?? ''
  let name = last
  try {
    name = decodeURIComponent(last)
  } catch {
    // Not encoded as addresses should be: taken as it stands.
  }
  return `${name.replace(/\.[a-z0-9]{2,5}$/i, '').slice(0, 200) || 'image'}.${mediaEnding(mimeType)}`
}
