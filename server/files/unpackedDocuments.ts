import { constants, inflateRawSync } from 'node:zlib'
import { fromBufferPromise } from 'yauzl'
import { codeOf } from '@/lib/errors'

/* Protects the readers of `documentText.ts` against documents that inflate to gigabytes ("zip bombs"). */

/** Bytes. A book of a thousand pages has a few megabytes of text, fonts and drawings. */
const maxUnpacked = 64 * 2 ** 20
/** Streams may be compressed repeatedly; a crafted one can inflate to itself for ever. */
const maxLayers = 8
const imageSubtype = RegExp(`^${namePattern('/Image')}$`)
const subtypePattern = RegExp(`${namePattern('/Subtype')}\\s*(/[\\w#]+)`, 'g')
const objectStreamKey = RegExp(`${namePattern('/First')}\\b`)
/** Keys of streams that are read for text, in pages and fonts. Their value may be an array in an object of its own. */
const textKeys = ['/Contents', '/ToUnicode', '/Encoding', '/FontFile', '/FontFile2', '/FontFile3']
  .map(namePattern)
  .join('|')
const textReferences = RegExp(`(?:${textKeys}|\\bobj)\\s*(?:\\[[^[\\]]*|\\d+\\s+\\d+\\s+R)`, 'g')

/** Whether the document's text inflates beyond 64 MB. Pictures don't count, since the readers skip them. */
export async function inflatesBeyondLimit(kind: string, bytes: Buffer): Promise<boolean> {
  if (kind === 'docx') return (await sizeOfTexts(bytes)) > maxUnpacked
  return kind === 'pdf' && isOversizedPdf(bytes)
}

async function sizeOfTexts(archive: Buffer): Promise<number> {
  let size = 0
  for await (const { fileName, uncompressedSize } of (await fromBufferPromise(archive)).eachEntry()) {
    if (/\.(?:xml|rels)$/i.test(fileName)) size += uncompressedSize
  }
  return size
}

/** For PDF. Streams that are declared as images are counted as well if a page refers to them as its text. */
function isOversizedPdf(document: Buffer): boolean {
  const pictures: { number: number; start: number }[] = []
  const textObjects = new Set<number>()
  let remaining = maxUnpacked
  let searchedUntil = 0
  for (let end = document.indexOf('stream'); end !== -1; end = document.indexOf('stream', end + 6)) {
    if (document.toString('latin1', end - 3, end) !== 'end') {
      const before = document.toString('latin1', searchedUntil, end)
      for (const number of findTextObjects(before)) textObjects.add(number)
      const dictionaryStart = before.lastIndexOf('obj')
      const dictionary = before.slice(dictionaryStart)
      const start = document.indexOf('\n', end) + 1
      const isObjectStream = objectStreamKey.test(dictionary)
      if (!isObjectStream && isPicture(dictionary)) {
        pictures.push({
          number: Number.parseInt(/\d+\s+\d+\s*$/.exec(before.slice(0, dictionaryStart).slice(-40))?.[0] ?? '', 10),
          start,
        })
      } else {
        remaining = inflateWithinBudget(document.subarray(start), remaining, (unpacked) => {
          if (isObjectStream) for (const number of findTextObjects(unpacked.toString('latin1'))) textObjects.add(number)
        })
      }
      if (remaining <= 0) return true
    }
    searchedUntil = end + 6
  }
  for (const number of findTextObjects(document.toString('latin1', searchedUntil))) textObjects.add(number)
  for (const { number, start } of pictures) {
    if (textObjects.has(number)) remaining = inflateWithinBudget(document.subarray(start), remaining)
    if (remaining <= 0) return true
  }
  return false
}

function isPicture(dictionary: string): boolean {
  const kinds = [...dictionary.matchAll(subtypePattern)]
  return kinds.length > 0 && kinds.every(([, kind = '']) => imageSubtype.test(kind))
}

/** Object numbers of streams read for text. Searches with and without comments, as a % may belong to a string. */
function* findTextObjects(objects: string): Generator<number> {
  for (const text of new Set([objects, objects.replace(/%.*/g, ' ')])) {
    for (const [names] of text.matchAll(textReferences)) {
      for (const [, number] of names.matchAll(/(\d+)\s+\d+\s+R/g)) yield Number(number)
    }
  }
}

/** Pattern for a PDF name, in which each character may be escaped: /F#69rst. */
function namePattern(name: string): string {
  return name.replace(/\w/g, (character) => {
    const number = character.charCodeAt(0).toString(16)
    return `(?:${character}|#${number.replace(/[a-f]/, (digit) => `[${digit}${digit.toUpperCase()}]`)})`
  })
}

/** Inflates a stream through all its layers. Returns what remains of the budget (bytes), 0 if it is exceeded. */
function inflateWithinBudget(stream: Buffer, budget: number, onUnpacked: (bytes: Buffer) => void = () => {}): number {
  let remaining = budget
  let bytes = stream
  for (let layer = 0; layer < maxLayers; layer += 1) {
    const deflated = findDeflatedData(bytes)
    if (!deflated) return remaining
    // Decoding counts as well: a file of many encoded streams would be decoded to its end for each of them.
    if (deflated !== bytes) remaining -= deflated.length
    if (remaining <= 0) return 0
    try {
      // Like the readers, accepts streams without a valid end.
      const options = { maxOutputLength: remaining, finishFlush: constants.Z_SYNC_FLUSH }
      bytes = inflateRawSync(deflated.subarray(2), options)
    } catch (error) {
      return codeOf(error) === 'ERR_BUFFER_TOO_LARGE' ? 0 : remaining
    }
    onUnpacked(bytes)
    remaining -= bytes.length
    if (remaining <= 0) return 0
  }
  return 0
}

/** The deflated data of a stream, decoded from hexadecimal or ASCII85 if necessary. undefined: it isn't deflated. */
function findDeflatedData(bytes: Buffer): Buffer | undefined {
  if (isDeflated(bytes)) return bytes
  const decoder = [fromHex, fromAscii85].find((decode) => isDeflated(decode(bytes.subarray(0, 100))))
  return decoder?.(bytes)
}

const isDeflated = (bytes: Buffer) => bytes.length > 2 && (bytes[0] ?? 0) % 16 === 8 && bytes.readUInt16BE() % 31 === 0

function fromHex(bytes: Buffer): Buffer {
  const end = bytes.indexOf('>')
  return Buffer.from(bytes.toString('latin1', 0, end === -1 ? bytes.length : end).replace(/\s+/g, ''), 'hex')
}

/** Decodes ASCII85: five characters for four bytes, z for four zeros, ~ at the end. */
function fromAscii85(bytes: Buffer): Buffer {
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
