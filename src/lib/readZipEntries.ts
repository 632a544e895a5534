import { Inflate, inflateSync } from 'fflate'
import { crc32 } from './crc32'

export interface ZipEntry {
  path: string
  /** Declared size in bytes, unpacked. */
  size: number
  /** Throws if the entry is damaged or larger than declared. */
  read(): Uint8Array
}

const endSignature = 0x06054b50
const entrySignature = 0x02014b50
const maxEndLength = 22 + 0xffff
const chunkSize = 2 ** 11
/** Entries up to this packed size, in bytes, are unpacked at once. */
const maxUnstreamedSize = 2 ** 14

export class ZipError extends Error {}

interface ZipLimits {
  files?: number
  /** Bytes of one entry, and of all together, once unpacked. */
  entryBytes?: number
  totalBytes?: number
}

interface PackedEntry {
  path: string
  headerOffset: number
  packedSize: number
  size: number
  /** 0: stored as it is, 8: deflated. */
  method: number
  checksum: number
}

/** Lists the entries without unpacking them. Declared sizes are enforced on reading: zip bombs are refused. */
export function readZipEntries(bytes: Uint8Array, limits: ZipLimits = {}): Map<string, ZipEntry> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const end = findEnd(view)
  const count = view.getUint16(end + 10, true)
  if (count > (limits.files ?? Number.POSITIVE_INFINITY)) throw new ZipError('too many files')
  const entries = new Map<string, ZipEntry>()
  let offset = view.getUint32(end + 16, true)
  let total = 0
  for (let index = 0; index < count; index += 1) {
    if (offset + 46 > bytes.length || view.getUint32(offset, true) !== entrySignature)
      throw new ZipError('damaged list of files')
    const flags = view.getUint16(offset + 8, true)
    const method = view.getUint16(offset + 10, true)
    const checksum = view.getUint32(offset + 16, true)
    const packedSize = view.getUint32(offset + 20, true)
    const size = view.getUint32(offset + 24, true)
    const nameLength = view.getUint16(offset + 28, true)
    const headerOffset = view.getUint32(offset + 42, true)
    const path = decodeName(bytes.subarray(offset + 46, offset + 46 + nameLength), (flags & 0x800) !== 0)
    offset += 46 + nameLength + view.getUint16(offset + 30, true) + view.getUint16(offset + 32, true)
    total += size
    if (size > (limits.entryBytes ?? Number.POSITIVE_INFINITY)) throw new ZipError(`too large: ${path}`)
    if (total > (limits.totalBytes ?? Number.POSITIVE_INFINITY)) throw new ZipError('too large altogether')
    if (path.endsWith('/')) continue
    entries.set(path, {
      path,
      size,
      read: () => unpackEntry(bytes, { path, headerOffset, packedSize, size, method, checksum }),
    })
  }
  return entries
}

export function unpackEntry(
  bytes: Uint8Array,
  { path, headerOffset, packedSize, size, method, checksum }: PackedEntry,
): Uint8Array {
  if (headerOffset + 30 > bytes.length) throw new ZipError(`damaged: ${path}`)
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const from = headerOffset + 30 + view.getUint16(headerOffset + 26, true) + view.getUint16(headerOffset + 28, true)
  const data = bytes.subarray(from, from + packedSize)
  let content: Uint8Array
  try {
    content = method === 0 ? data : inflateWithin(data, size)
  } catch {
    throw new ZipError(`damaged: ${path}`)
  }
  if (content.length !== size || crc32(content) !== checksum) throw new ZipError(`damaged: ${path}`)
  return content
}

function inflateWithin(data: Uint8Array, size: number): Uint8Array {
  const content = new Uint8Array(size)
  // For small entries, the buffers of a stream cost more than the unpacking.
  if (data.length <= maxUnstreamedSize) return inflateSync(data, { out: content })
  let end = 0
  const inflate = new Inflate((piece) => {
    // Throws when the buffer is full.
    content.set(piece, end)
    end += piece.length
  })
  for (let offset = 0; offset < data.length; offset += chunkSize)
    inflate.push(data.subarray(offset, offset + chunkSize), offset + chunkSize >= data.length)
  return content.subarray(0, end)
}

function findEnd(view: DataView): number {
  const last = view.byteLength - 22
  for (let offset = last; offset >= Math.max(0, last - maxEndLength); offset -= 1) {
    if (view.getUint32(offset, true) === endSignature) return offset
  }
  throw new ZipError('no archive')
}

/** Names without the UTF-8 flag are often UTF-8 nevertheless, or GB 18030. */
function decodeName(bytes: Uint8Array, isUtf8: boolean): string {
  if (isUtf8) return new TextDecoder().decode(bytes)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder('gb18030').decode(bytes)
  }
}
