import { constants, inflateSync } from 'node:zlib'
import { fromBufferPromise } from 'yauzl'
import { codeOf } from '@/lib/errors'

/* For the other thread of `documentText.ts`: what a document unpacks to. Its readers would go through all of it. */

/** A book of a thousand pages has a few megabytes of texts, fonts and drawings. */
const maxUnpacked = 64 * 2 ** 20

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

function isFlood(document: Buffer): boolean {
  let left = maxUnpacked
  for (let end = document.indexOf('stream'); end !== -1; end = document.indexOf('stream', end + 6)) {
    const before = document.toString('latin1', Math.max(0, end - 1000), end)
    const isPicture = /\/Subtype\s*\/Image\b/.test(before.slice(before.lastIndexOf('obj')))
    if (isPicture || before.endsWith('end')) continue
    const start = document.indexOf('\n', end) + 1
    try {
      const options = { maxOutputLength: left, finishFlush: constants.Z_SYNC_FLUSH }
      left -= inflateSync(document.subarray(start), options).length
    } catch (error) {
      // Anything else is packed in another way, or not at all.
      if (codeOf(error) === 'ERR_BUFFER_TOO_LARGE') return true
    }
    if (left <= 0) return true
  }
  return false
}
