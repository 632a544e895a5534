/*
 * Downloads a picture and makes it fit for Word. PNG, GIF and JPEG files that need no rotation or
 * flip keep their original bytes; others are drawn on a canvas, which also applies a photo's EXIF
 * orientation. Any failure on the way, from the download to the canvas, ends as null in
 * `fetchPictureForWord`.
 */
import { resolveAttachmentUrl } from '@/api'
import { fetchFile } from '@/api/fetchFile'
import { imageTransformCss, normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'

/** An image in a format that Word supports, with its size in pixels. */
export interface WordPicture {
  blob: Blob
  width: number
  height: number
}

export interface ImageTransform {
  rotation?: unknown
  flipX?: unknown
}

/** Limit in ms, so that one unresponsive server doesn't block the export. */
const pictureTimeout = 30_000
/**
 * The search for the orientation reads at most the first 128 KiB of a photo.
 */
const maxHeadLength = 2 ** 17
const orientationTag = 0x0112

export async function fetchPictureForWord(url: string, transform: ImageTransform): Promise<WordPicture | null> {
  try {
    const response = await fetchFile(resolveAttachmentUrl(url), {
      credentials: 'same-origin',
      signal: AbortSignal.timeout(pictureTimeout),
    })
    // The `await` is needed: without it, a rejected conversion would bypass the `catch` below.
    return await convertForWord(await response.blob(), transform)
  } catch {
    return null // the caller writes the URL instead
  }
}

async function convertForWord(blob: Blob, transform: ImageTransform): Promise<WordPicture> {
  const blobUrl = URL.createObjectURL(blob)
  try {
    const picture = new Image()
    picture.src = blobUrl
    await picture.decode()
    // SVG images may have no intrinsic size: use the default size of browsers.
    const width = picture.naturalWidth || 300
    const height = picture.naturalHeight || 150
    const type = await detectWordFormat(blob)
    const isTransformed =
      imageTransformCss(transform.rotation, transform.flipX) !== '' || (await hasExifOrientation(blob, type))
    if (type && !isTransformed) return { blob, width, height }
    // SVG images are rendered at twice the size for printing.
    const scale = /svg/i.test(blob.type) ? 2 : 1
    // Photos stay JPEG to remain small. Everything else becomes PNG, which keeps transparency.
    const format = type === 'image/jpeg' ? type : 'image/png'
    const drawn = await drawTransformed(picture, width * scale, height * scale, transform, format)
    // Reports the size without the scale. An SVG image of 300 × 150 is drawn at 600 × 300 but
    // still shown at 300 × 150.
    return { blob: drawn.blob, width: drawn.width / scale, height: drawn.height / scale }
  } finally {
    URL.revokeObjectURL(blobUrl)
  }
}

/** Detects the formats that Word supports by their first bytes. */
async function detectWordFormat(blob: Blob): Promise<string | undefined> {
  const start = new Uint8Array(await blob.slice(0, 4).arrayBuffer())
  const signature = [...start].map((byte) => byte.toString(16).padStart(2, '0')).join('')
  if (signature === '89504e47') return 'image/png'
  if (signature.startsWith('474946')) return 'image/gif'
  return signature.startsWith('ffd8ff') ? 'image/jpeg' : undefined
}

/** Whether a photo has an EXIF orientation, which browsers apply and Word ignores. */
async function hasExifOrientation(blob: Blob, type: string | undefined): Promise<boolean> {
  if (type !== 'image/jpeg') return false
  const head = new DataView(await blob.slice(0, maxHeadLength).arrayBuffer())
  // Skips the two-byte marker that starts a JPEG file. Segments follow, each with a two-byte
  // marker and a length.
  let segmentStart = 2
  while (segmentStart + 10 < head.byteLength && head.getUint8(segmentStart) === 0xff) {
    const isExif = head.getUint8(segmentStart + 1) === 0xe1 && head.getUint32(segmentStart + 4) === 0x45786966
    if (!isExif) {
      // The length includes its own two bytes but not the marker: a segment at 2 with length 16 is
      // followed by one at 20.
      segmentStart += 2 + head.getUint16(segmentStart + 2)
      continue
    }
    // Marker, length and the six-byte Exif identifier take 10 bytes. Offsets in the TIFF data
    // count from here, and its first two bytes set the byte order.
    const tiffStart = segmentStart + 10
    const isLittleEndian = head.getUint16(tiffStart) === 0x4949
    const directory = tiffStart + head.getUint32(tiffStart + 4, isLittleEndian)
    const count = head.getUint16(directory, isLittleEndian)
    // An entry has 12 bytes: tag, type, count and, at offset 8, the value. Orientation 1 means
    // upright, so only higher values need drawing.
    for (let entry = directory + 2; entry < directory + 2 + count * 12 && entry + 12 <= head.byteLength; entry += 12) {
      if (head.getUint16(entry, isLittleEndian) === orientationTag) return head.getUint16(entry + 8, isLittleEndian) > 1
    }
    return false
  }
  return false
}

async function drawTransformed(
  picture: HTMLImageElement,
  width: number,
  height: number,
  { rotation, flipX }: ImageTransform,
  type: string,
): Promise<WordPicture> {
  const degrees = normalizeImageRotation(rotation)
  const isSideways = degrees % 180 !== 0
  const canvas = document.createElement('canvas')
  // A quarter turn swaps the sides: 400 × 300 needs a canvas of 300 × 400.
  canvas.width = isSideways ? height : width
  canvas.height = isSideways ? width : height
  const context = canvas.getContext('2d')
  if (!context) throw new Error('no canvas')
  // Moves the origin to the center, so that the picture turns around its middle and stays on the
  // canvas. Canvas transforms take effect in reverse order: the picture is flipped first, then
  // rotated.
  context.translate(canvas.width / 2, canvas.height / 2)
  context.rotate((degrees * Math.PI) / 180)
  if (parseBooleanAttr(flipX)) context.scale(-1, 1)
  context.drawImage(picture, -width / 2, -height / 2, width, height)
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, 0.92))
  // `toBlob` passes null if the browser can't encode the canvas, for instance because of its size.
  if (!blob) throw new Error('picture too large')
  return { blob, width: canvas.width, height: canvas.height }
}
