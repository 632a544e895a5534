import { createReadStream, createWriteStream, statfsSync } from 'node:fs'
import { type Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import { Entry, getFileNameLowLevel, openPromise, type ZipFile as ZipSource } from 'yauzl'
import { ZipFile } from 'yazl'
import { createArchiveNameDecoder, isMacMetadataFile } from '@/lib/archiveNames'
import { HttpError } from '../httpError'
import { parseJson } from '../requests/json'

/** Streams are opened when the entry is written. `isCompressed`: stored as it is; by default, the extension decides. */
export type ZipPart = { name: string; time?: Date; isCompressed?: boolean } & (
  | { bytes: Buffer | string }
  | { path: string }
  | { open(): Readable | Promise<Readable> }
)

interface ArchiveEntry {
  name: string
  /** Declared size in bytes. The stream never returns more. */
  size: number
  crc32: number
  /** The stream fails at its end if the checksum doesn't match. */
  open(): Promise<Readable>
  /** Throws if the entry is larger than `maxSize` bytes, by default 64 MB. */
  bytes(maxSize?: number): Promise<Buffer>
  /** undefined if `parseJson` refuses the content. */
  json(maxSize?: number): Promise<unknown>
}

export interface Archive {
  /** By path. Finds names in any Unicode normalization. */
  entries: ReadonlyMap<string, ArchiveEntry>
  close(): void
}

const compressedExtensions =
  /\.(?:png|jpe?g|gif|webp|avif|heic|mp4|mov|webm|m4[av]|mp3|ogg|zip|docx|xlsx|pptx|pdf|woff2?|gz|7z|rar)$/i

/** Limits for uploaded archives: entries, bytes of an entry in memory, bytes that are read even on a full disk. */
const maxFiles = 1_000_000
const maxInMemory = 64 * 2 ** 20
const maxAlwaysRead = 2 ** 20
/** The flag and the extra field that declare a name as UTF-8. */
const utf8 = 0x800
const utf8Name = 0x7075

/** Whether files with this extension are compressed already. */
export const isCompressed = (filename: string) => compressedExtensions.test(filename)

/**
 * Creates an archive of any size as a stream. Requests the parts one by one, so that they never have to be in memory or
 * on the disk all at once. If a part fails, the stream fails with its error.
 */
export function zipStream(parts: Iterable<ZipPart> | AsyncIterable<ZipPart>): Readable {
  const archive = new ZipFile()
  const output = archive.outputStream as Readable
  const fail = (error: unknown) => output.destroy(error as Error)
  archive.on('error', fail)
  addParts(archive, parts, output).catch(fail)
  return output
}

async function addParts(
  archive: ZipFile,
  parts: Iterable<ZipPart> | AsyncIterable<ZipPart>,
  output: Readable,
): Promise<void> {
  for await (const part of parts) {
    if (output.destroyed) return
    const options = {
      mtime: part.time ?? new Date(),
      compress: !(part.isCompressed ?? isCompressed(part.name)),
      mode: 0o100644,
    }
    if ('bytes' in part) {
      archive.addBuffer(Buffer.from(part.bytes), part.name, options)
      continue
    }
    const source = 'path' in part ? createReadStream(part.path) : await part.open()
    await new Promise<void>((resolve, reject) => {
      function finishPart(): void {
        output.off('close', finishPart)
        // Still open if the client has disconnected.
        source.destroy()
        resolve()
      }
      source.once('error', reject)
      source.once('close', finishPart)
      output.once('close', finishPart)
      archive.addReadStream(source, part.name, options)
    })
  }
  archive.end()
}

export async function writeZip(path: string, parts: Iterable<ZipPart> | AsyncIterable<ZipPart>): Promise<void> {
  await pipeline(zipStream(parts), createWriteStream(path, { mode: 0o600, flush: true }))
}

/** The archive is damaged, or breaks a limit. */
export class ArchiveError extends Error {}

/** `maxBytes`: by how much the inflated content may exceed the archive, by default half of the free disk space. */
export async function openZip(path: string, { maxBytes }: { maxBytes?: number } = {}): Promise<Archive> {
  const source = await openPromise(path, { autoClose: false, decodeStrings: false, validateEntrySizes: true }).catch(
    () => {
      throw new ArchiveError('no archive')
    },
  )
  try {
    if (source.entryCount > maxFiles) throw new ArchiveError('too many files')
    const entries = await readEntries(source, maxBytes ?? availableBytes(path))
    return { entries, close: () => source.close() }
  } catch (error) {
    source.close()
    throw error instanceof ArchiveError ? error : new ArchiveError('damaged list of files')
  }
}

/** Half of the free disk space, since others write at the same time. */
function availableBytes(path: string): number {
  const { bavail, bsize, blocks } = statfsSync(path)
  // Some file systems report no sizes.
  return blocks === 0 ? Number.POSITIVE_INFINITY : (bavail * bsize) / 2
}

async function readEntries(source: ZipSource, maxBytes: number): Promise<Entries> {
  const entries = new Entries()
  const undeclaredNames: { name: Buffer; entry: ZippedFile }[] = []
  const totals = { inflatedSize: -source.fileSize, maxBytes }
  function addEntry(rawName: string, entry: ZippedFile): void {
    const name = rawName.replaceAll('\\', '/').normalize('NFC')
    if (name.endsWith('/') || isMacMetadataFile(name)) return
    if (name.startsWith('/') || /^[a-z]:/i.test(name) || name.split('/').includes('..')) {
      throw new ArchiveError(`a file leads out of the archive: ${name}`)
    }
    entry.name = name
    entries.set(name, entry)
  }
  for await (const zipEntry of source.eachEntry()) {
    const { fileNameRaw, extraFields, generalPurposeBitFlag: flags } = zipEntry
    if (zipEntry.isEncrypted()) throw new ArchiveError('behind a password')
    totals.inflatedSize += zipEntry.uncompressedSize
    const entry = new ZippedFile(source, totals, zipEntry)
    if ((flags & utf8) !== 0 || extraFields.some(({ id }) => id === utf8Name)) {
      addEntry(getFileNameLowLevel(flags, fileNameRaw, extraFields, false), entry)
    } else if (fileNameRaw.every((byte) => byte < 0x80)) addEntry(fileNameRaw.toString('latin1'), entry)
    else undeclaredNames.push({ name: fileNameRaw, entry })
  }
  const readName = createArchiveNameDecoder(undeclaredNames.map(({ name }) => name))
  for (const { name, entry } of undeclaredNames) addEntry(readName(name), entry)
  return entries
}

class Entries extends Map<string, ArchiveEntry> {
  override get(name: string) {
    return super.get(name.normalize('NFC'))
  }
  override has(name: string) {
    return super.has(name.normalize('NFC'))
  }
}

type EntryLocation = Pick<
  Entry,
  'compressionMethod' | 'compressedSize' | 'uncompressedSize' | 'relativeOffsetOfLocalHeader' | 'generalPurposeBitFlag'
>

/** Keeps only the necessary fields, since an archive may have a million entries. */
class ZippedFile implements ArchiveEntry {
  name = ''
  readonly size: number
  readonly crc32: number
  private readonly location: EntryLocation

  constructor(
    private readonly source: ZipSource,
    private readonly totals: { inflatedSize: number; maxBytes: number },
    entry: Entry,
  ) {
    const { compressionMethod, compressedSize, uncompressedSize, relativeOffsetOfLocalHeader } = entry
    this.size = uncompressedSize
    this.crc32 = entry.crc32
    this.location = Object.assign(Object.create(Entry.prototype), {
      compressionMethod,
      compressedSize,
      uncompressedSize,
      relativeOffsetOfLocalHeader,
      generalPurposeBitFlag: entry.generalPurposeBitFlag,
    })
  }

  async open() {
    this.requireDiskSpace()
    return this.read()
  }

  private requireDiskSpace() {
    if (this.totals.inflatedSize > this.totals.maxBytes) throw diskSpaceError()
  }

  async bytes(maxSize = maxInMemory) {
    if (this.size > maxSize) throw new ArchiveError(`too large: ${this.name}`)
    // Small entries such as manifests can be read on a full disk, too.
    if (this.size > maxAlwaysRead) this.requireDiskSpace()
    return collect(await this.read())
  }

  async json(maxSize?: number) {
    return parseJson(await this.bytes(maxSize))
  }

  private async read() {
    const toArchiveError = (error: Error) => ('syscall' in error ? error : new ArchiveError(`damaged: ${this.name}`))
    const stream = await this.source.openReadStreamPromise(this.location as Entry).catch((error) => {
      throw toArchiveError(error)
    })
    const checked = createChecksumVerifier(this.crc32, this.name)
    stream.on('error', (error) => checked.destroy(toArchiveError(error)))
    // If a reader stops early, the archive's file would stay open.
    checked.on('close', () => stream.destroy())
    return stream.pipe(checked)
  }
}

function diskSpaceError(): HttpError {
  return new HttpError(507, 'ARCHIVE_TOO_LARGE', {
    en: 'The server does not have enough disk space to unpack this archive.',
    zh: '该压缩包解压后过大，服务器磁盘空间不足',
  })
}

function createChecksumVerifier(expected: number, name: string): Transform {
  let sum = 0
  return new Transform({
    transform(chunk: Buffer, _, done) {
      sum = crc32(chunk, sum)
      done(null, chunk)
    },
    flush: (done) => done(sum === expected ? null : new ArchiveError(`damaged: ${name}`)),
  })
}

async function collect(stream: Readable): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of stream as AsyncIterable<Buffer>) chunks.push(chunk)
  return Buffer.concat(chunks)
}
