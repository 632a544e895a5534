import type { FileEntry } from '@zip.js/zip.js'
import { createArchiveNameDecoder, isMacMetadataFile } from './archiveNames'
import { messageOf } from './errors'
import { unpackEntry } from './readZipEntries'
import { createYieldToMain } from './yieldToMain'

export interface ArchivedFile {
  path: string
  /** Declared size in bytes. Unpacking fails if there is more. */
  size: number
  /** Milliseconds since 1970. */
  modified: number
  unpack(): Promise<Blob>
  read(): Promise<Uint8Array>
}

type ArchiveFault = 'noArchive' | 'damaged' | 'locked' | 'foreign'

/** `reason` is for the caller's message. */
export class BrokenArchiveError extends Error {
  constructor(
    readonly reason: ArchiveFault,
    cause?: unknown,
  ) {
    super(`The archive can't be read: ${reason}`, { cause })
  }
}

/** Compression methods: stored, Deflate, Deflate64. */
const readableMethods: ReadonlySet<number> = new Set([0, 8, 9])
/** Archives up to this size are read into memory, which is faster than one disk access for each entry. */
const maxInMemory = 64 * 2 ** 20
/** Entries up to this size are unpacked without a stream. */
const maxUnstreamed = 2 ** 20
/** The longest local header: fixed part, name and extra field. */
const maxLocalHeader = 30 + 2 * 0xffff

/** Lists the files; each is unpacked on demand. Names may contain "..": check them before you use them as paths. */
export async function openZipArchive(file: Blob): Promise<ArchivedFile[]> {
  const { BlobReader, ERR_SPLIT_ZIP_FILE, Uint8ArrayReader, ZipReader } = await import('@zip.js/zip.js')
  const archiveBytes = file.size <= maxInMemory ? new Uint8Array(await file.arrayBuffer()) : undefined
  // The local headers of streamed archives are often incomplete: only the central directory counts.
  const options = { useWebWorkers: false, checkLocalDirectory: false }
  const reader = new ZipReader(archiveBytes ? new Uint8ArrayReader(archiveBytes) : new BlobReader(file), options)
  const all = await reader.getEntries({ filenameValidation: 'tolerant' }).catch(async (error: unknown) => {
    const isSplitArchive = messageOf(error) === ERR_SPLIT_ZIP_FILE
    throw toArchiveError(isSplitArchive || (await hasZipSignature(file)) ? 'damaged' : 'noArchive', error)
  })
  const entries = all.filter((entry) => !entry.directory)
  const faults = entries.map(findFault)
  if (entries.length > 0 && faults.every(Boolean)) throw new BrokenArchiveError(faults[0] as ArchiveFault)
  const readName = createArchiveNameDecoder(
    entries.filter((entry) => !hasNameEncoding(entry)).map(({ rawFilename }) => rawFilename),
  )
  const unpackers = createUnpackers(async (from, to) => {
    return archiveBytes?.subarray(from, to) ?? new Uint8Array(await file.slice(from, to).arrayBuffer())
  })
  return entries.flatMap((entry): ArchivedFile[] => {
    const path = (hasNameEncoding(entry) ? entry.filename : readName(entry.rawFilename)).normalize('NFC')
    if (isMacMetadataFile(path)) return []
    return [{ path, size: entry.uncompressedSize, modified: entry.lastModDate.getTime(), ...unpackers(entry) }]
  })
}

function createUnpackers(readBytes: (from: number, to: number) => Promise<Uint8Array>) {
  const pause = createYieldToMain()
  let queue = Promise.resolve()

  async function unpackInMemory(entry: FileEntry): Promise<Uint8Array> {
    const { filename: path, offset, compressedSize: packedSize, uncompressedSize: size, crc32: checksum = 0 } = entry
    const bytes = await readBytes(offset, offset + maxLocalHeader + packedSize)
    // Concurrent calls take turns, and yield to the main thread between them.
    queue = queue.then(pause)
    await queue
    return unpackEntry(bytes, { path, headerOffset: 0, packedSize, size, method: entry.compressionMethod, checksum })
  }

  async function unpackAsStream(entry: FileEntry): Promise<Blob> {
    const { BlobWriter } = await import('@zip.js/zip.js')
    return entry.getData(new BlobWriter(), { checkSignature: true })
  }

  return (entry: FileEntry): Pick<ArchivedFile, 'unpack' | 'read'> => {
    const fault = findFault(entry)
    if (fault) {
      const refuse = () => Promise.reject(new BrokenArchiveError(fault))
      return { unpack: refuse, read: refuse }
    }
    const { compressedSize, uncompressedSize, compressionMethod } = entry
    const isSmall = Math.max(compressedSize, uncompressedSize) <= maxUnstreamed && compressionMethod !== 9
    function fail(error: unknown): never {
      throw toArchiveError('damaged', error)
    }
    return isSmall
      ? {
          unpack: async () => new Blob([(await unpackInMemory(entry).catch(fail)) as BlobPart]),
          read: () => unpackInMemory(entry).catch(fail),
        }
      : {
          unpack: () => unpackAsStream(entry).catch(fail),
          read: async () => new Uint8Array(await (await unpackAsStream(entry).catch(fail)).arrayBuffer()),
        }
  }
}

/** Why this entry can't be read although it is intact. */
function findFault({ encrypted, compressionMethod, symlink }: FileEntry): ArchiveFault | undefined {
  if (encrypted) return 'locked'
  // The content of a symbolic link is the path of another file.
  return readableMethods.has(compressionMethod) && !symlink ? undefined : 'foreign'
}

const hasNameEncoding = ({ bitFlag, extraFieldUnicodePath }: FileEntry) =>
  bitFlag?.languageEncodingFlag || extraFieldUnicodePath !== undefined

/** `DOMException`: the file can't be read, for example because it was deleted. The archive may be intact. */
function toArchiveError(reason: ArchiveFault, error: unknown): unknown {
  return error instanceof DOMException ? error : new BrokenArchiveError(reason, error)
}

/** All archives begin with "PK", empty ones included. */
const hasZipSignature = async (file: Blob) => (await file.slice(0, 2).text()) === 'PK'
