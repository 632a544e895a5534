import { createReadStream, createWriteStream } from 'node:fs'
import { type Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import { type Entry, openPromise, type ZipFile as ZipSource } from 'yauzl'
import { ZipFile } from 'yazl'

/**
 * One file of an archive: bytes at hand, a file on the disk, or a stream that is opened when its turn comes. `isPacked`:
 * its content is squeezed already, which otherwise its name tells.
 */
export type ZipPart = { name: string; time?: Date; isPacked?: boolean } & (
  | { bytes: Buffer | string }
  | { path: string }
  | { open: () => Readable | Promise<Readable> }
)

const packed =
  /\.(?:png|jpe?g|gif|webp|avif|heic|mp4|mov|webm|m4[av]|mp3|ogg|zip|docx|xlsx|pptx|pdf|woff2?|gz|7z|rar)$/i

/** Squeezing such a file again costs time and saves nothing. */
export const isPacked = (filename: string) => packed.test(filename)

/**
 * An archive of any size as a stream. Its parts are asked for one after the other, so that neither memory nor disk has
 * to hold them all. A part that fails ends the stream with that error.
 */
export function zipStream(parts: Iterable<ZipPart> | AsyncIterable<ZipPart>): Readable {
  const archive = new ZipFile()
  const output = archive.outputStream as Readable
  const fail = (error: unknown) => output.destroy(error as Error)
  archive.on('error', fail)
  void addAll(archive, parts, output).catch(fail)
  return output
}

async function addAll(archive: ZipFile, parts: Iterable<ZipPart> | AsyncIterable<ZipPart>, output: Readable) {
  for await (const part of parts) {
    if (output.destroyed) return
    const options = {
      mtime: part.time ?? new Date(),
      compress: !(part.isPacked ?? isPacked(part.name)),
      mode: 0o100644,
    }
    if ('bytes' in part) {
      archive.addBuffer(Buffer.from(part.bytes), part.name, options)
      continue
    }
    const source = 'path' in part ? createReadStream(part.path) : await part.open()
    await new Promise<void>((resolve, reject) => {
      const end = () => {
        output.off('close', end)
        // Whoever leaves in the middle leaves it open.
        source.destroy()
        resolve()
      }
      source.once('error', reject)
      source.once('close', end)
      output.once('close', end)
      archive.addReadStream(source, part.name, options)
    })
  }
  archive.end()
}

/** Writes a whole archive to the disk and waits until it is safe there. */
export async function writeZip(path: string, parts: Iterable<ZipPart> | AsyncIterable<ZipPart>): Promise<void> {
  await pipeline(zipStream(parts), createWriteStream(path, { mode: 0o600, flush: true }))
}

export interface ArchiveLimits {
  files?: number
  /** Bytes of one entry, and of all together, once unpacked. */
  entryBytes?: number
  totalBytes?: number
}

export interface ArchiveEntry {
  name: string
  /** Bytes, as declared. The stream never gives more. */
  size: number
  crc32: number
  /** Fails at its end when the content isn't what the archive declares. */
  open(): Promise<Readable>
  /** For what fits into one text: a small archive may declare more than there is memory. */
  bytes(): Promise<Buffer>
}

export interface Archive {
  entries: ReadonlyMap<string, ArchiveEntry>
  close(): void
}

const largestInMemory = 2 ** 29

/** The archive is damaged, or breaks a limit. */
export class ArchiveError extends Error {}

/** Opens an archive on the disk by its directory; entries are unpacked one at a time, when they are asked for. */
export async function openZip(path: string, limits: ArchiveLimits = {}): Promise<Archive> {
  const source = await openPromise(path, { autoClose: false, decodeStrings: false, validateEntrySizes: true }).catch(
    () => {
      throw new ArchiveError('no archive')
    },
  )
  try {
    return { entries: await readEntries(source, limits), close: () => source.close() }
  } catch (error) {
    source.close()
    throw error instanceof ArchiveError ? error : new ArchiveError('damaged list of files')
  }
}

async function readEntries(source: ZipSource, limits: ArchiveLimits): Promise<Map<string, ArchiveEntry>> {
  const { files = 1_000_000, entryBytes = Infinity, totalBytes = Infinity } = limits
  if (source.entryCount > files) throw new ArchiveError('too many files')
  const entries = new Map<string, ArchiveEntry>()
  let total = 0
  for await (const entry of source.eachEntry()) {
    const name = nameOf(entry)
    if (name.endsWith('/')) continue
    if (name.startsWith('/') || /^[a-z]:/i.test(name) || name.split('/').includes('..')) {
      throw new ArchiveError(`a file leads out of the archive: ${name}`)
    }
    const size = entry.uncompressedSize
    total += size
    if (size > entryBytes) throw new ArchiveError(`too large: ${name}`)
    if (total > totalBytes) throw new ArchiveError('too large altogether')
    if (entry.isEncrypted()) throw new ArchiveError(`behind a password: ${name}`)
    const fault = (error: Error) => ('syscall' in error ? error : new ArchiveError(`damaged: ${name}`))
    const open = async () => {
      const stream = await source.openReadStreamPromise(entry).catch((error) => {
        throw fault(error)
      })
      const checked = checksummed(entry.crc32, name)
      stream.on('error', (error) => checked.destroy(fault(error)))
      // The archive would stay open behind a reader that gave up.
      checked.on('close', () => stream.destroy())
      return stream.pipe(checked)
    }
    const bytes = async () => {
      if (size > largestInMemory) throw new ArchiveError(`too large: ${name}`)
      return collect(await open())
    }
    entries.set(name, { name, size, crc32: entry.crc32, open, bytes })
  }
  return entries
}

/** Names without the mark for UTF-8 are often UTF-8 all the same, or come from a Chinese Windows. */
function nameOf(entry: Entry): string {
  const raw = entry.fileName as unknown as Buffer
  const decode = () => {
    try {
      return new TextDecoder('utf-8', { fatal: true }).decode(raw)
    } catch {
      return new TextDecoder('gb18030').decode(raw)
    }
  }
  return decode().replaceAll('\\', '/')
}

function checksummed(expected: number, name: string): Transform {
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
