import { decodeText } from './decodeText'

/** One file of an archive that somebody has picked. */
export interface ArchivedFile {
  path: string
  /** Bytes, as declared. It never unpacks to more. */
  size: number
  /** Milliseconds since 1970. */
  modified: number
  unpack(type?: string): Promise<Blob>
}

/**
 * Reads the list of files alone, whatever the archive's size; each is unpacked when it is asked for. Names of a Chinese
 * Windows are read as such.
 */
export async function openZipArchive(file: Blob): Promise<ArchivedFile[]> {
  const { BlobReader, BlobWriter, ZipReader } = await import('@zip.js/zip.js')
  // Archives made piece by piece, as by a page, often tell more in their list than before each file: the list holds.
  const reader = new ZipReader(new BlobReader(file), { decodeText, useWebWorkers: false, checkLocalDirectory: false })
  const files: ArchivedFile[] = []
  for await (const entry of reader.getEntriesGenerator()) {
    if (entry.directory) continue
    files.push({
      path: entry.filename,
      size: entry.uncompressedSize,
      modified: entry.lastModDate.getTime(),
      unpack: (type) => entry.getData(new BlobWriter(type)),
    })
  }
  return files
}
