import { isShadow, nameReader } from './archiveNames'
import { messageOf } from './errors'

/** One file of an archive that somebody has picked. */
export interface ArchivedFile {
  path: string
  /** Bytes, as declared. It never unpacks to more. */
  size: number
  /** Milliseconds since 1970. */
  modified: number
  unpack(type?: string): Promise<Blob>
}

/** Why an archive can't be read. Whoever shows it has the words. */
export class BrokenArchiveError extends Error {
  constructor(
    readonly reason: 'noArchive' | 'damaged' | 'locked' | 'foreign',
    cause?: unknown,
  ) {
    super(`The archive can't be read: ${reason}`, { cause })
  }
}

/** Stored as it is, or packed as nearly every program does. The others would need code of their own. */
const readableMethods: ReadonlySet<number> = new Set([0, 8, 9])

/**
 * Reads the list of files alone, whatever the archive's size; each is unpacked when it is asked for. Each name has its
 * accents as keyboards write them, whichever system has packed it, and may lead outside the archive.
 */
export async function openZipArchive(file: Blob): Promise<ArchivedFile[]> {
  const { BlobReader, BlobWriter, ERR_SPLIT_ZIP_FILE, ZipReader } = await import('@zip.js/zip.js')
  // Archives made piece by piece, as by a page, often tell more in their list than before each file: the list holds.
  const reader = new ZipReader(new BlobReader(file), { useWebWorkers: false, checkLocalDirectory: false })
  const all = await reader.getEntries({ filenameValidation: 'tolerant' }).catch(async (error: unknown) => {
    const isPart = messageOf(error) === ERR_SPLIT_ZIP_FILE
    throw toFault(isPart || (await beginsAsArchive(file)) ? 'damaged' : 'noArchive', error)
  })
  const entries = all.filter((entry) => !entry.directory)
  if (entries.some(({ encrypted }) => encrypted)) throw new BrokenArchiveError('locked')
  const isReadable = ({ compressionMethod }: (typeof entries)[number]) => readableMethods.has(compressionMethod)
  if (entries.length > 0 && !entries.some(isReadable)) throw new BrokenArchiveError('foreign')
  function isMarked({ bitFlag, extraFieldUnicodePath }: (typeof entries)[number]): boolean {
    return bitFlag?.languageEncodingFlag || extraFieldUnicodePath !== undefined
  }
  const readName = nameReader(entries.filter((entry) => !isMarked(entry)).map(({ rawFilename }) => rawFilename))
  return entries.flatMap((entry): ArchivedFile[] => {
    const name = isMarked(entry) ? entry.filename : readName(entry.rawFilename)
    const path = name.normalize('NFC')
    if (isShadow(path)) return []
    return [
      {
        path,
        size: entry.uncompressedSize,
        modified: entry.lastModDate.getTime(),
        unpack: (type) =>
          entry.getData(new BlobWriter(type), { checkSignature: true }).catch((error: unknown) => {
            throw toFault(isReadable(entry) ? 'damaged' : 'foreign', error)
          }),
      },
    ]
  })
}

/** A file that has gone meanwhile, or may not be read, is no fault of the archive's. */
function toFault(reason: BrokenArchiveError['reason'], error: unknown): unknown {
  return error instanceof DOMException ? error : new BrokenArchiveError(reason, error)
}

/** How every archive begins, an empty one included. */
const beginsAsArchive = async (file: Blob) => (await file.slice(0, 2).text()) === 'PK'
