export interface RtfPicture {
  type: 'image/png' | 'image/jpeg'
  bytes: Uint8Array<ArrayBuffer>
}

const signatures: [type: RtfPicture['type'], start: number[]][] = [
  ['image/png', [0x89, 0x50, 0x4e, 0x47]],
  ['image/jpeg', [0xff, 0xd8, 0xff]],
]

const [open, close, backslash] = [...'{}\\'].map((character) => character.charCodeAt(0))

/** Number of PNG and JPEG images declared in the RTF. */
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
  const bytes = new Uint8Array(endOfGroup(rtf, start) - start)
  let size = 0
  let half = -1
  let depth = 0
  for (let at = start; at < rtf.length; at += 1) {
    const code = rtf.charCodeAt(at)
    if (code === open) depth += 1
    else if (code === close) {
      if (depth === 0) break
      depth -= 1
    } else if (code === backslash) {
      // A control word with its number, or an escaped character.
      at += 1
      if (isLetter(rtf.charCodeAt(at))) {
        while (isLetter(rtf.charCodeAt(at + 1))) at += 1
        while (/[-\d]/.test(rtf[at + 1] ?? '')) at += 1
      }
    } else if (depth === 0) {
      const digit = hexValue(code)
      if (digit < 0) continue
      if (half < 0) half = digit
      else {
        bytes[size] = half * 16 + digit
        size += 1
        half = -1
      }
    }
  }
  return bytes.slice(0, size)
}

/** Upper bound of the group's end, used to allocate the buffer. */
function endOfGroup(rtf: string, start: number): number {
  const next = rtf.indexOf('{\\pict', start)
  return next === -1 ? rtf.length : next
}

const isLetter = (code: number) => (code >= 97 && code <= 122) || (code >= 65 && code <= 90)

function hexValue(code: number): number {
  if (code >= 48 && code <= 57) return code - 48
  const lower = code | 32
  return lower >= 97 && lower <= 102 ? lower - 87 : -1
}
