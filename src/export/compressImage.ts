import { zlib } from 'fflate'

/** An image with a colour palette, compressed without loss. */
export interface IndexedPicture {
  /** RGB, three bytes for each colour. */
  palette: Uint8Array
  pixels: Blob
}

/** An image in RGB, three bytes for each pixel, compressed without loss. */
export interface RgbPicture {
  colors: Blob
}

const maxColors = 256
/** Only colours of larger areas are kept exactly. Shades at the edges of letters are approximated. */
const maxFlatColors = 64
const minAreaPixels = 200
/** Maximum difference between a shade and its palette colour, in each channel. */
const tolerance = 24
const minEqualShare = 0.6

/** Compresses an image of text, with a palette if possible: smaller and sharper than JPEG. */
export async function compressTextImage(pixels: Uint8ClampedArray): Promise<IndexedPicture | RgbPicture> {
  const indexed = indexColors(toColors(pixels))
  return indexed ? { palette: indexed.palette, pixels: await compress(indexed.paletteIndexes) } : compressRgb(pixels)
}

export async function compressRgb(pixels: Uint8ClampedArray): Promise<RgbPicture> {
  const colors = new Uint8Array((pixels.length / 4) * 3)
  for (let from = 0, to = 0; from < pixels.length; from += 4, to += 3) {
    colors[to] = pixels[from] as number
    colors[to + 1] = pixels[from + 1] as number
    colors[to + 2] = pixels[from + 2] as number
  }
  return { colors: await compress(colors) }
}

/** Whether most pixels equal their neighbour, as in screenshots and charts, but not in photos. */
export function isGraphic(pixels: Uint8ClampedArray): boolean {
  const colors = toColors(pixels)
  let equalCount = 0
  for (let index = 1; index < colors.length; index += 1) if (colors[index] === colors[index - 1]) equalCount += 1
  return equalCount > colors.length * minEqualShare
}

const toColors = (pixels: Uint8ClampedArray) => new Uint32Array(pixels.buffer, pixels.byteOffset, pixels.length / 4)

function compress(bytes: Uint8Array): Promise<Blob> {
  return new Promise((resolve, reject) => {
    zlib(bytes, { level: 7 }, (error, packed) => {
      if (error) reject(error)
      else resolve(new Blob([packed as Uint8Array<ArrayBuffer>]))
    })
  })
}

/** Reduces the image to 256 colours. Returns null if it has too many different ones. */
export function indexColors(pixels: Uint32Array): { paletteIndexes: Uint8Array; palette: Uint8Array } | null {
  const { all, areas } = countColors(pixels)
  const flat = sortByCount(areas).filter((color) => (areas.get(color) ?? 0) >= minAreaPixels)
  const palette = flat.slice(0, maxFlatColors).map(channelsOf)
  const exact = new Set(flat.slice(0, maxFlatColors))
  const shades = sortByCount(all).filter((color) => !exact.has(color))
  for (const shade of shades.map(channelsOf)) {
    if (palette.some((color) => distance(color, shade) <= tolerance)) continue
    palette.push(shade)
    if (palette.length > maxColors) return null
  }
  const paletteIndexOf = new Map([...all.keys()].map((color) => [color, findNearest(palette, channelsOf(color))]))
  const paletteIndexes = new Uint8Array(pixels.length)
  for (let index = 0; index < pixels.length; index += 1) {
    const isSame = index > 0 && pixels[index] === pixels[index - 1]
    paletteIndexes[index] = (isSame ? paletteIndexes[index - 1] : paletteIndexOf.get(pixels[index] as number)) as number
  }
  return { paletteIndexes, palette: Uint8Array.from(palette.flat()) }
}

/** Counts the pixels of each colour, and those in horizontal runs of more than 8. */
function countColors(pixels: Uint32Array): Record<'all' | 'areas', Map<number, number>> {
  const [all, areas] = [new Map<number, number>(), new Map<number, number>()]
  for (let start = 0, index = 1; index <= pixels.length; index += 1) {
    const color = pixels[start] as number
    if (index < pixels.length && pixels[index] === color) continue
    const length = index - start
    all.set(color, (all.get(color) ?? 0) + length)
    if (length > 8) areas.set(color, (areas.get(color) ?? 0) + length)
    start = index
  }
  return { all, areas }
}

const sortByCount = (counts: Map<number, number>) => [...counts].sort(([, a], [, b]) => b - a).map(([color]) => color)

type Channels = [red: number, green: number, blue: number]

const channelsOf = (color: number): Channels => [color & 255, (color >> 8) & 255, (color >> 16) & 255]

const distance = (one: Channels, other: Channels) =>
  Math.max(Math.abs(one[0] - other[0]), Math.abs(one[1] - other[1]), Math.abs(one[2] - other[2]))

function findNearest(palette: readonly Channels[], color: Channels): number {
  let [nearestIndex, minDifference] = [0, Number.POSITIVE_INFINITY]
  for (const [paletteIndex, candidate] of palette.entries()) {
    const difference = distance(candidate, color)
    if (difference < minDifference) [nearestIndex, minDifference] = [paletteIndex, difference]
  }
  return nearestIndex
}
