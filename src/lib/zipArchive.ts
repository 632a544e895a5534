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

type FaultOfArchive = 'noArchive' | 'damaged' | 'locked' | 'foreign'

/** `reason` is for the caller's message. */
export class BrokenArchiveError extends Error {
  constructor(
    readonly reason: FaultOfArchive,
    cause?: unknown,
  ) {
    super(`The archive can't be read: ${reason}`, { cause })
  }
}

/** Compression methods: stored, Deflate, Deflate64. */
const readableMethods: ReadonlySet<number> = new Set([0, 8, 9])
/** Archives up to this size are read into memory, which is faster than one disk access for each entry. */
const maxHeld = 64 * 2 ** 20
/** Entries up to this size are unpacked without a stream. */
const maxAtOnce = 2 ** 20
/** The longest local header: fixed part, name and extra field. */
const longestHead = 30 + 2 * 0xffff

/**
 * Lists the files of an archive; each is unpacked on demand. Names are normalized to NFC, and may contain "..": check
 * them before you use them as paths.
 */
export async function openZipArchive(file: Blob): Promise<ArchivedFile[]> {
  const { BlobReader, ERR_SPLIT_ZIP_FILE, Uint8ArrayReader, ZipReader } = await import('@zip.js/zip.js')
  const held = file.size <= maxHeld ? new Uint8Array(await file.arrayBuffer()) : undefined
  // The local headers of streamed archives are often incomplete: only the central directory counts.
  const options = { useWebWorkers: false, checkLocalDirectory: false }
  const reader = new ZipReader(held ? new Uint8ArrayReader(held) : new BlobReader(file), options)
  const all = await reader.getEntries({ filenameValidation: 'tolerant' }).catch(async (error: unknown) => {
    const isPart = messageOf(error) === ERR_SPLIT_ZIP_FILE
    throw toFault(isPart || (await beginsAsArchive(file)) ? 'damaged' : 'noArchive', error)
  })
  const entries = all.filter((entry) => !entry.directory)
  const faults = entries.map(faultOf)
  if (entries.length > 0 && faults.every(Boolean)) throw new BrokenArchiveError(faults[0] as FaultOfArchive)
  const readName = createArchiveNameDecoder(
    entries.filter((entry) => !isMarked(entry)).map(({ rawFilename }) => rawFilename),
  )
  const unpackers = createUnpackers(async (from, to) => {
    return held?.subarray(from, to) ?? new Uint8Array(await file.slice(from, to).arrayBuffer())
  })
  return entries.flatMap((entry): ArchivedFile[] => {
    const path = (isMarked(entry) ? entry.filename : readName(entry.rawFilename)).normalize('NFC')
    if (isMacMetadataFile(path)) return []
    return [{ path, size: entry.uncompressedSize, modified: entry.lastModDate.getTime(), ...unpackers(entry) }]
  })
}

/** `readBytes` reads a range of the archive. */
function createUnpackers(readBytes: (from: number, to: number) => Promise<Uint8Array>) {
  const pause = createYieldToMain()
  let turn = Promise.resolve()

  async function unpackAtOnce(entry: FileEntry): Promise<Uint8Array> {
    const { filename: path, offset, compressedSize: packed, uncompressedSize: size, crc32: checksum = 0 } = entry
    const bytes = await readBytes(offset, offset + longestHead + packed)
    // Concurrent calls take turns, and yield to the main thread between them.
    turn = turn.then(pause)
    await turn
    return unpackEntry(bytes, { path, start: 0, packed, size, method: entry.compressionMethod, checksum })
  }

  async function unpackAsStream(entry: FileEntry): Promise<Blob> {
    const { BlobWriter } = await import('@zip.js/zip.js')
    return entry.getData(new BlobWriter(), { checkSignature: true })
  }

  return (entry: FileEntry): Pick<ArchivedFile, 'unpack' | 'read'> => {
    const fault = faultOf(entry)
    if (fault) {
      const refuse = () => Promise.reject(new BrokenArchiveError(fault))
      return { unpack: refuse, read: refuse }
    }
    const { compressedSize, uncompressedSize, compressionMethod } = entry
    const isSmall = Math.max(compressedSize, uncompressedSize) <= maxAtOnce && compressionMethod !== 9
    function fail(error: unknown): never {
      throw toFault('damaged', error)
    }
    return isSmall
      ? {
          unpack: async () => new Blob([(await unpackAtOnce(entry).catch(fail)) as BlobPart]),
          read: () => unpackAtOnce(entry).catch(fail),
        }
      : {
          unpack: () => unpackAsStream(entry).catch(fail),
          read: async () => new Uint8Array(await (await unpackAsStream(entry).catch(fail)).arrayBuffer()),
        }
  }
}

/** Why this entry can't be read although it is intact. */
function faultOf({ encrypted, compressionMethod, symlink }: FileEntry): FaultOfArchive | undefined {
  if (encrypted) return 'locked'
  // The content of a symbolic link is the path of another file.
  return readableMethods.has(compressionMethod) && !symlink ? undefined : 'foreign'
}

/** The entry declares the encoding of its name. */
const isMarked = ({ bitFlag, extraFieldUnicodePath }: FileEntry) =>
  bitFlag?.languageEncodingFlag || extraFieldUnicodePath !== undefined

/** `DOMException`: the file can't be read, for example because it was deleted. The archive may be intact. */
function toFault(reason: FaultOfArchive, error: unknown): unknown {
  return error instanceof DOMException ? error : new BrokenArchiveError(reason, error)
}

/** All archives begin with "PK", empty ones included. */
const beginsAsArchive = async (file: Blob) => (await file.slice(0, 2).text()) === 'PK'
