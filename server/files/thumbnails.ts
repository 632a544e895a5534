import type { SharpConstructor } from 'sharp'
import { createFairSemaphore } from '../scheduling/fairQueue'
import { currentClient } from '../scheduling/scheduler'
import type { FileStore } from './fileStore'

/** Vector pictures are small already, and may hold more than a picture. */
const drawable = /^image\/(?:png|jpeg|webp|gif|avif|tiff)$/
const maxSide = 480
const maxPixels = 200_000_000
/** Of those that are unpacked as a whole, with up to five bytes for each. */
const maxWholePixels = 40_000_000
/** Of those that take some 25: AVIF, and whatever has more than eight bits for a colour. */
const maxHeavyPixels = 16_000_000
const drawTimeout = 30
const maxAtOnce = 2
let library: ReturnType<typeof loadSharp> | undefined
const inTurn = createFairSemaphore(maxAtOnce)
const drawing = new Map<string, Promise<string | undefined>>()

export async function hasThumbnail(mimeType: string): Promise<boolean> {
  if (!drawable.test(mimeType)) return false
  library ??= loadSharp()
  return (await library) !== undefined
}

/** The library comes with a build for most machines; where there is none, the pictures themselves are shown. */
function loadSharp(): Promise<SharpConstructor | undefined> {
  return import('sharp').then(
    ({ default: sharp }) => sharp,
    () => undefined,
  )
}

/** Where the small copy of a picture stands, made at the first question; undefined: there can't be one. */
export function thumbnailPlace(files: FileStore, id: string, mimeType: string): Promise<string | undefined> {
  const known = drawing.get(id)
  if (known) return known
  const place = drawThumbnail(files, id, mimeType).finally(() => drawing.delete(id))
  drawing.set(id, place)
  return place
}

async function drawThumbnail(files: FileStore, id: string, mimeType: string): Promise<string | undefined> {
  if (!(await hasThumbnail(mimeType))) return undefined
  const sharp = await library
  try {
    return await files.small(id, (from, to) =>
      inTurn(currentClient.getStore() ?? '', async () => {
        if (!sharp) return
        const { format, depth, isProgressive } = await sharp(from, { limitInputPixels: maxPixels }).metadata()
        const isReadInRows = (format === 'png' || format === 'jpeg') && !isProgressive
        const isHeavy = format === 'heif' || depth !== 'uchar'
        await sharp(from, { limitInputPixels: isReadInRows ? maxPixels : isHeavy ? maxHeavyPixels : maxWholePixels })
          .timeout({ seconds: drawTimeout })
          .rotate()
          .resize(maxSide, maxSide, { fit: 'inside', withoutEnlargement: true })
          .webp({ quality: 78 })
          .toFile(to)
      }),
    )
  } catch {
    return undefined // a damaged picture, or none at all: browsers say so themselves
  }
}
