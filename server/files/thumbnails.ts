import type { SharpConstructor } from 'sharp'
import { createFairSemaphore } from '../scheduling/fairQueue'
import { currentClient } from '../scheduling/scheduler'
import type { FileStore } from './fileStore'

/** SVG is left out: such files are small, and may contain scripts. */
const thumbnailTypes = /^image\/(?:png|jpeg|webp|gif|avif|tiff)$/
const maxSide = 480
const maxPixels = 200_000_000
/** For pictures that are decoded as a whole, with up to 5 bytes per pixel. */
const maxDecodedPixels = 40_000_000
/** For pictures that need about 25 bytes per pixel: AVIF, and more than 8 bits per channel. */
const maxHeavyPixels = 16_000_000
/** Seconds. */
const drawTimeout = 30
const maxConcurrent = 2
let sharpModule: ReturnType<typeof loadSharp> | undefined
const withSlot = createFairSemaphore(maxConcurrent)
const pendingThumbnails = new Map<string, Promise<string | undefined>>()

export async function canCreateThumbnail(mimeType: string): Promise<boolean> {
  if (!thumbnailTypes.test(mimeType)) return false
  sharpModule ??= loadSharp()
  return (await sharpModule) !== undefined
}

/** undefined on the few platforms without a build of the library: pages then show the original pictures. */
function loadSharp(): Promise<SharpConstructor | undefined> {
  return import('sharp').then(
    ({ default: sharp }) => sharp,
    () => undefined,
  )
}

/** Relative path of the picture's thumbnail, which is created at the first request. undefined: it can't be created. */
export function thumbnailPath(files: FileStore, id: string, mimeType: string): Promise<string | undefined> {
  const pending = pendingThumbnails.get(id)
  if (pending) return pending
  const thumbnail = drawThumbnail(files, id, mimeType).finally(() => pendingThumbnails.delete(id))
  pendingThumbnails.set(id, thumbnail)
  return thumbnail
}

async function drawThumbnail(files: FileStore, id: string, mimeType: string): Promise<string | undefined> {
  if (!(await canCreateThumbnail(mimeType))) return undefined
  const sharp = await sharpModule
  try {
    return await files.ensureThumbnail(id, (from, to) =>
      withSlot(currentClient.getStore() ?? '', async () => {
        if (!sharp) return
        const { format, depth, isProgressive } = await sharp(from, { limitInputPixels: maxPixels }).metadata()
        const isReadInRows = (format === 'png' || format === 'jpeg') && !isProgressive
        const isHeavy = format === 'heif' || depth !== 'uchar'
        await sharp(from, { limitInputPixels: isReadInRows ? maxPixels : isHeavy ? maxHeavyPixels : maxDecodedPixels })
          .timeout({ seconds: drawTimeout })
          .rotate()
          .resize(maxSide, maxSide, { fit: 'inside', withoutEnlargement: true })
          .webp({ quality: 78 })
          .toFile(to)
      }),
    )
  } catch {
    return undefined // A damaged file: the browser gets the original, and shows the error.
  }
}
