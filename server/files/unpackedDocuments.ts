import { constants, inflateRawSync } from 'node:zlib'
import { fromBufferPromise } from 'yauzl'
import { codeOf } from '@/lib/errors'

/* For the other thread of `documentText.ts`: what a document unpacks to. Its readers would go through all of it. */

/** A book of a thousand pages has a few megabytes of texts, fonts and drawings. */
const maxUnpacked = 64 * 2 ** 20
/** Nobody packs a page more than twice, but what unpacks to itself has no end. */
const maxLayers = 8
const image = RegExp(`^${spelled('/Image')}$`)
const kindOfStream = RegExp(`${spelled('/Subtype')}\\s*(/[\\w#]+)`, 'g')
const holdsObjects = RegExp(`${spelled('/First')}\\b`)
/** What pages and their fonts are written in. Pages may also name a list, which is an object of its own. */
const writtenIn = ['/Contents', '/ToUnicode', '/Encoding', '/FontFile', '/FontFile2', '/FontFile3']
  .map(spelled)
  .join('|')
const readForWords = RegExp(`(?:${writtenIn}|\\bobj)\\s*(?:\\[[^[\\]]*|\\d+\\s+\\d+\\s+R)`, 'g')

/** Pictures are never unpacked for the words. */
export async function unpacksToTooMuch(kind: string, bytes: Buffer): Promise<boolean> {
  if (kind === 'docx') return (await sizeOfTexts(bytes)) > maxUnpacked
  return kind === 'pdf' && isFlood(bytes)
}

async function sizeOfTexts(archive: Buffer): Promise<number> {
  let size = 0
  for await (const { fileName, uncompressedSize } of (await fromBufferPromise(archive)).eachEntry()) {
    if (/\.(?:xml|rels)$/i.test(fileName)) size += uncompressedSize
  }
  return size
}

/** What calls itself a picture may be read as words all the same: whoever names it decides. */
function isFlood(document: Buffer): boolean {
  const pictures: { number: number; start: number }[] = []
  const read = new Set<number>()
  let left = maxUnpacked
  let last = 0
  for (let end = document.indexOf('stream'); end !== -1; end = document.indexOf('stream', end + 6)) {
    if (document.toString('latin1', end - 3, end) !== 'end') {
      const before = document.toString('latin1', last, end)
      for (const number of numbersIn(before)) read.add(number)
      const at = before.lastIndexOf('obj')
      const about = before.slice(at)
      const start = document.indexOf('\n', end) + 1
      const isList = holdsObjects.test(about)
      if (!isList && isPicture(about)) {
        pictures.push({
          number: Number.parseInt(/\d+\s+\d+\s*$/.exec(before.slice(0, at).slice(-40))?.[0] ?? '', 10),
          start,
        })
      } else {
        left = roomAfter(document.subarray(start), left, (unpacked) => {
          if (isList) for (const number of numbersIn(unpacked.toString('latin1'))) read.add(number)
        })
      }
      if (left <= 0) return true
    }
    last = end + 6
  }
  for (const number of numbersIn(document.toString('latin1', last))) read.add(number)
  for (const { number, start } of pictures) {
    if (read.has(number)) left = roomAfter(document.subarray(start), left)
    if (left <= 0) return true
  }
  return false
}

function isPicture(about: string): boolean {
  const kinds = [...about.matchAll(kindOfStream)]
  return kinds.length > 0 && kinds.every(([, kind = '']) => image.test(kind))
}

/** Of all that is read for words. Whether a % begins a remark, or stands in a text, only a reader knows. */
function* numbersIn(objects: string): Generator<number> {
  for (const text of new Set([objects, objects.replace(/%.*/g, ' ')])) {
    for (const [names] of text.matchAll(readForWords)) {
      for (const [, number] of names.matchAll(/(\d+)\s+\d+\s+R/g)) yield Number(number)
    }
  }
}

/** Each sign of a name may also stand there by its number: /F#69rst. */
function spelled(name: string): string {
  return name.replace(/\w/g, (sign) => {
    const number = sign.charCodeAt(0).toString(16)
    return `(?:${sign}|#${number.replace(/[a-f]/, (digit) => `[${digit}${digit.toUpperCase()}]`)})`
  })
}

/** What is left of the room once a stream is unpacked, as often as it was packed. */
function roomAfter(stream: Buffer, room: number, onUnpacked: (bytes: Buffer) => void = () => {}): number {
  let left = room
  let bytes = stream
  for (let layer = 0; layer < maxLayers; layer += 1) {
    const packed = deflatedIn(bytes)
    if (!packed) return left
    // Or a file of such beginnings would be gone through from each of them to its end.
    if (packed !== bytes) left -= packed.length
    if (left <= 0) return 0
    try {
      // Readers pass over a wrong sum at its end.
      const options = { maxOutputLength: left, finishFlush: constants.Z_SYNC_FLUSH }
      bytes = inflateRawSync(packed.subarray(2), options)
    } catch (error) {
      return codeOf(error) === 'ERR_BUFFER_TOO_LARGE' ? 0 : left
    }
    onUnpacked(bytes)
    left -= bytes.length
    if (left <= 0) return 0
  }
  return 0
}

/** As it is, or written in letters. Anything else is packed in another way, or not at all. */
function deflatedIn(bytes: Buffer): Buffer | undefined {
  if (isDeflated(bytes)) return bytes
  const from = [fromHex, from85].find((decode) => isDeflated(decode(bytes.subarray(0, 100))))
  return from?.(bytes)
}

const isDeflated = (bytes: Buffer) => bytes.length > 2 && (bytes[0] ?? 0) % 16 === 8 && bytes.readUInt16BE() % 31 === 0

function fromHex(bytes: Buffer): Buffer {
  const end = bytes.indexOf('>')
  return Buffer.from(bytes.toString('latin1', 0, end === -1 ? bytes.length : end).replace(/\s+/g, ''), 'hex')
}

/** Five letters for four bytes, z for four zeros, ~ at the end. */
function from85(bytes: Buffer): Buffer {
  const end = bytes.indexOf('~')
  const letters = bytes.subarray(0, end === -1 ? bytes.length : end)
  const decoded = Buffer.alloc(4 * letters.length)
  let [length, value, count] = [0, 0, 0]
  for (const letter of letters) {
    if (letter === 122) length += 4
    if (letter < 33 || letter > 117) continue
    value = value * 85 + letter - 33
    count += 1
    if (count < 5) continue
    length = decoded.writeUInt32BE(value % 2 ** 32, length)
    value = 0
    count = 0
  }
  return decoded.subarray(0, length)
}
