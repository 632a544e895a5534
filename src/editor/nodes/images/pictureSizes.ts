import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

/* Stores the natural sizes of images on this device, so that the text doesn't shift while they load. */

export interface PictureSize {
  naturalWidth: number
  naturalHeight: number
}

const storageKey = 'sorna.picture-sizes'
const maxStoredSizes = 500
const saveDelay = 1000
/** Sizes such as "800x600", by address. */
let sizesByAddress: Map<string, string> | null = null
let timer: ReturnType<typeof setTimeout> | undefined

export function findPictureSize(address: string): PictureSize | null {
  const [naturalWidth = 0, naturalHeight = 0] = readSizes().get(keyOf(address))?.split('x').map(Number) ?? []
  return naturalWidth > 0 && naturalHeight > 0 ? { naturalWidth, naturalHeight } : null
}

/** Placeholder size of an image that is loading. `width` is the one set by the user, if any. */
export function picturePlaceholderSize(
  { naturalWidth, naturalHeight }: PictureSize,
  { width, maxHeight }: { width?: number; maxHeight: number },
): { width: number; aspectRatio: number } {
  const aspectRatio = naturalWidth / naturalHeight
  return { width: Math.min(width ?? naturalWidth, maxHeight * aspectRatio), aspectRatio }
}

/** Call when an image has loaded. */
export function rememberPictureSize(address: string, { naturalWidth, naturalHeight }: PictureSize): void {
  const key = keyOf(address)
  const size = `${naturalWidth}x${naturalHeight}`
  const sizes = readSizes()
  if (!key || !naturalWidth || !naturalHeight || sizes.get(key) === size) return
  sizes.set(key, size)
  clearTimeout(timer)
  timer = setTimeout(() => writeLocalStorage(storageKey, [...sizes].slice(-maxStoredSizes).join('\n')), saveDelay)
}

/** The address without its signature, which changes; '' for embedded images, which load at once. */
const keyOf = (address: string) => (/^(?:data|blob):/i.test(address) ? '' : address.replace(/[?#].*$/, ''))

function readSizes(): Map<string, string> {
  sizesByAddress ??= new Map(
    (readLocalStorage(storageKey) ?? '').split('\n').map((line): [string, string] => {
      const comma = line.lastIndexOf(',')
      return [line.slice(0, comma), line.slice(comma + 1)]
    }),
  )
  return sizesByAddress
}
