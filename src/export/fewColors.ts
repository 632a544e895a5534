import { zlib } from 'fflate'

/** A picture whose pixels are numbers of colours, packed without loss. */
export interface IndexedPicture {
  /** Three bytes for each colour. */
  palette: Uint8Array
  pixels: Blob
}

const maxColors = 256
/** Colours that fill areas stay exactly as they are; where letters end, the nearest of a few shades does. */
const maxFlatColors = 64
const minArea = 200
const step = 255 / 7

/** Text is smaller and sharper like that than as a photo. null: there are photos in it. */
export async function packFewColors(pixels: Uint8ClampedArray): Promise<IndexedPicture | null> {
  const indexed = indexColors(new Uint32Array(pixels.buffer, pixels.byteOffset, pixels.length / 4))
  if (!indexed) return null
  const packed = await new Promise<Uint8Array>((resolve, reject) => {
    zlib(indexed.numbers, { level: 7 }, (error, bytes) => (error ? reject(error) : resolve(bytes)))
  })
  return { palette: indexed.palette, pixels: new Blob([packed as Uint8Array<ArrayBuffer>]) }
}

export function indexColors(pixels: Uint32Array): { numbers: Uint8Array; palette: Uint8Array } | null {
  const areas = new Map<number, number>()
  for (let at = 1, run = 0; at < pixels.length; at += 1) {
    const color = pixels[at] as number
    if (color === pixels[at - 1]) run += 1
    else run = 0
    if (run === 8) areas.set(color, (areas.get(color) ?? 0) + run)
    else if (run > 8) areas.set(color, (areas.get(color) ?? 0) + 1)
  }
  const flat = [...areas].filter(([, size]) => size >= minArea).sort((a, b) => b[1] - a[1])
  const colors = flat.slice(0, maxFlatColors).map(([color]) => color)
  const known = new Map(colors.map((color, index) => [color, index]))
  const shades = new Map<number, number>()

  function numberOf(color: number): number {
    const shade = roundedShade(color)
    const number = shades.get(shade) ?? colors.length
    if (number === colors.length) {
      colors.push(shade)
      shades.set(shade, number)
    }
    known.set(color, number)
    return number
  }

  const numbers = new Uint8Array(pixels.length)
  let last = -1
  let number = 0
  for (let at = 0; at < pixels.length; at += 1) {
    const color = pixels[at] as number
    if (color !== last) {
      number = known.get(color) ?? numberOf(color)
      if (colors.length > maxColors) return null
      last = color
    }
    numbers[at] = number
  }
  return { numbers, palette: Uint8Array.from(colors.flatMap(channelsOf)) }
}

const channelsOf = (color: number) => [color & 255, (color >> 8) & 255, (color >> 16) & 255]

/** Eight steps for each channel. */
function roundedShade(color: number): number {
  const [red = 0, green = 0, blue = 0] = channelsOf(color).map((channel) =>
    Math.round(Math.round(channel / step) * step),
  )
  return red | (green << 8) | (blue << 16)
}
