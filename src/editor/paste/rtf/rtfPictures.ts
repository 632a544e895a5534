export interface RtfPicture {
  type: 'image/png' | 'image/jpeg'
  bytes: Uint8Array<ArrayBuffer>
}

const signatures: [type: RtfPicture['type'], start: number[]][] = [
  ['image/png', [0x89, 0x50, 0x4e, 0x47]],
  ['image/jpeg', [0xff, 0xd8, 0xff]],
]

const [openBrace, closeBrace, backslash] = [...'{}\\'].map((character) => character.charCodeAt(0))

export const countRtfPictures = (rtf: string) => rtf.match(/\\(?:png|jpeg)blip/g)?.length ?? 0

/** Returns the images in text order. Skips other formats, and the duplicates for old programs (`nonshppict`). */
export function extractRtfImages(rtf: string): RtfPicture[] {
  const pictures: RtfPicture[] = []
  for (const { index } of rtf.matchAll(/\{\\pict(?![a-z])/g)) {
    if (/\\nonshppict\s*$/.test(rtf.slice(Math.max(0, index - 24), index))) continue
    const bytes = readPicture(rtf, index + 1)
    const [type] = signatures.find(([, start]) => start.every((byte, index) => bytes[index] === byte)) ?? []
    if (type) pictures.push({ type, bytes })
  }
  return pictures
}

/** Decodes the hex digits of the group. Nested groups contain other data, such as the image's id. */
function readPicture(rtf: string, start: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(getMaxGroupEnd(rtf, start) - start)
  let size = 0
  let highDigit = -1
  let depth = 0
  for (let position = start; position < rtf.length; position += 1) {
    const code = rtf.charCodeAt(position)
    if (code === openBrace) depth += 1
    else if (code === closeBrace) {
      if (depth === 0) break
      depth -= 1
    } else if (code === backslash) {
      // A control word with its number, or an escaped character.
      position += 1
      if (isLetter(rtf.charCodeAt(position))) {
        while (isLetter(rtf.charCodeAt(position + 1))) position += 1
        while (/[-\d]/.test(rtf[position + 1] ?? '')) position += 1
      }
    } else if (depth === 0) {
      const digit = hexValue(code)
      if (digit < 0) continue
      if (highDigit < 0) highDigit = digit
      else {
        bytes[size] = highDigit * 16 + digit
        size += 1
        highDigit = -1
      }
    }
  }
  return bytes.slice(0, size)
}

/** Upper bound of the group's end, used to allocate the buffer. */
function getMaxGroupEnd(rtf: string, start: number): number {
  const next = rtf.indexOf('{\\pict', start)
  return next === -1 ? rtf.length : next
}

const isLetter = (code: number) => (code >= 97 && code <= 122) || (code >= 65 && code <= 90)

function hexValue(code: number): number {
  if (code >= 48 && code <= 57) return code - 48
  const lower = code | 32
  return lower >= 97 && lower <= 102 ? lower - 87 : -1
}
