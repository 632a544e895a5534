import type { FileEntry } from '@zip.js/zip.js'
import { createArchiveNameDecoder, isMacMetadataFile } from './archiveNames'
import { messageOf } from './errors'
import { unpackEntry } from './readZipEntries'
import { createYieldToMain } from './yieldToMain'

/** One file of an archive that somebody has picked. */
export interface ArchivedFile {
  path: string
  /** Bytes, as declared. It never unpacks to more. */
  size: number
  /** Milliseconds since 1970. */
  modified: number
  unpack(): Promise<Blob>
  /** All of it at once, as for a text. */
  read(): Promise<Uint8Array>
}

type FaultOfArchive = 'noArchive' | 'damaged' | 'locked' | 'foreign'

/** Why an archive can't be read. Whoever shows it has the words. */
export class BrokenArchiveError extends Error {
  constructor(
    readonly reason: FaultOfArchive,
    cause?: unknown,
  ) {
    super(`The archive can't be read: ${reason}`, { cause })
  }
}

/** Stored as it is, or packed as nearly every program does. The others would need code of their own. */
const readableMethods: ReadonlySet<number> = new Set([0, 8, 9])
/** An archive up to this size is read as a whole: each way to the disk takes longer than a note's text. */
const maxHeld = 64 * 2 ** 20
/** A file up to this size is unpacked at once, without a stream of its own. */
const maxAtOnce = 2 ** 20
/** A file's name stands before it once more, and beside it what its program wanted to add. */
const longestHead = 30 + 2 * 0xffff

/**
 * Reads the list of files, and a large archive no further; each file is unpacked when it is asked for. Each name has its
 * accents as keyboards write them, whichever system has packed it, and may lead outside the archive.
 */
export async function openZipArchive(file: Blob): Promise<ArchivedFile[]> {
  const { BlobReader, ERR_SPLIT_ZIP_FILE, Uint8ArrayReader, ZipReader } = await import('@zip.js/zip.js')
  const held = file.size <= maxHeld ? new Uint8Array(await file.arrayBuffer()) : undefined
  // Archives made piece by piece, as by a page, often tell more in their list than before each file: the list holds.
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

/** `readBytes` gives those of the archive. */
function createUnpackers(readBytes: (from: number, to: number) => Promise<Uint8Array>) {
  const pause = createYieldToMain()
  let turn = Promise.resolve()

  async function unpackAtOnce(entry: FileEntry): Promise<Uint8Array> {
    const { filename: path, offset, compressedSize: packed, uncompressedSize: size, crc32: checksum = 0 } = entry
    const bytes = await readBytes(offset, offset + longestHead + packed)
    // Many may be asked for in one moment.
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

/** Why this file can't be had, however whole it is. */
function faultOf({ encrypted, compressionMethod, symlink }: FileEntry): FaultOfArchive | undefined {
  if (encrypted) return 'locked'
  // A link holds the path of another file in place of its text.
  return readableMethods.has(compressionMethod) && !symlink ? undefined : 'foreign'
}

/** Says itself how its name is written. */
const isMarked = ({ bitFlag, extraFieldUnicodePath }: FileEntry) =>
  bitFlag?.languageEncodingFlag || extraFieldUnicodePath !== undefined

/** A file that has gone meanwhile, or may not be read, is no fault of the archive's. */
function toFault(reason: FaultOfArchive, error: unknown): unknown {
  return error instanceof DOMException ? error : new BrokenArchiveError(reason, error)
}

/** How every archive begins, an empty one included. */
const beginsAsArchive = async (file: Blob) => (await file.slice(0, 2).text()) === 'PK'
