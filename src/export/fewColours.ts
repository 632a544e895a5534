import { zlib } from 'fflate'

/** A picture whose pixels are numbers of colours, packed without loss. */
export interface IndexedPicture {
  /** Three bytes for each colour. */
  palette: Uint8Array
  pixels: Blob
}

const maxColours = 256
/** Colours that fill areas stay exactly as they are; where letters end, the nearest of a few shades does. */
const maxFlatColours = 64
const smallestArea = 200

/** Text is smaller and sharper like that than as a photo. null: there are photos in it. */
export async function packFewColours(pixels: Uint8ClampedArray): Promise<IndexedPicture | null> {
  const indexed = indexColours(new Uint32Array(pixels.buffer, pixels.byteOffset, pixels.length / 4))
  if (!indexed) return null
  const packed = await new Promise<Uint8Array>((resolve, reject) => {
    zlib(indexed.numbers, { level: 7 }, (error, bytes) => (error ? reject(error) : resolve(bytes)))
  })
  return { palette: indexed.palette, pixels: new Blob([packed as Uint8Array<ArrayBuffer>]) }
}

export function indexColours(pixels: Uint32Array): { numbers: Uint8Array; palette: Uint8Array } | null {
  const areas = new Map<number, number>()
  for (let at = 1, run = 0; at < pixels.length; at += 1) {
    const colour = pixels[at] as number
    if (colour === pixels[at - 1]) run += 1
    else run = 0
    if (run === 8) areas.set(colour, (areas.get(colour) ?? 0) + run)
    else if (run > 8) areas.set(colour, (areas.get(colour) ?? 0) + 1)
  }
  const flat = [...areas].filter(([, size]) => size >= smallestArea).sort((a, b) => b[1] - a[1])
  const colours = flat.slice(0, maxFlatColours).map(([colour]) => colour)
  const known = new Map(colours.map((colour, index) => [colour, index]))
  const shades = new Map<number, number>()

  function numberOf(colour: number): number {
    const shade = roundedShade(colour)
    const number = shades.get(shade) ?? colours.length
    if (number === colours.length) {
      colours.push(shade)
      shades.set(shade, number)
    }
    known.set(colour, number)
    return number
  }

  const numbers = new Uint8Array(pixels.length)
  let last = -1
  let number = 0
  for (let at = 0; at < pixels.length; at += 1) {
    const colour = pixels[at] as number
    if (colour !== last) {
      number = known.get(colour) ?? numberOf(colour)
      if (colours.length > maxColours) return null
      last = colour
    }
    numbers[at] = number
  }
  return { numbers, palette: Uint8Array.from(colours.flatMap(channelsOf)) }
}

const channelsOf = (colour: number) => [colour & 255, (colour >> 8) & 255, (colour >> 16) & 255]

const step = 255 / 7

/** Eight steps for each channel. */
function roundedShade(colour: number): number {
  const [red = 0, green = 0, blue = 0] = channelsOf(colour).map((channel) =>
    Math.round(Math.round(channel / step) * step),
  )
  return red | (green << 8) | (blue << 16)
}
