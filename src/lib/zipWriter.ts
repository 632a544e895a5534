import { Zip, ZipDeflate, ZipPassThrough } from 'fflate'
import { createYieldToMain } from './yieldToMain'

interface ZipFileOptions {
  /** Already compressed, as photos are: the file is stored as it is. */
  isCompressed?: boolean
  onPercent?(percent: number): void
}

const sliceLength = 2 ** 18
const maxBuffered = 2 ** 23
/**
 * `os: 3` (Unix) keeps Windows programs from reading names in an old code page; it needs permissions in `attrs`. `flag`
 * marks sizes that follow the data: without it in the central directory, some programs call the archive damaged.
 */
const headerFields = { os: 3, attrs: 0o100644 << 16, flag: 8 >> 1 }

/** Writes an archive, one file at a time. Finished parts become blobs, which browsers keep on disk. */
export function createZipWriter() {
  const blobs: Blob[] = []
  let pendingChunks: Uint8Array<ArrayBuffer>[] = []
  let pendingSize = 0
  let size = 0
  let failure: Error | null = null
  const pause = createYieldToMain()
  const zip = new Zip((error, chunk) => {
    failure ??= error
    if (!error) addChunk(chunk as Uint8Array<ArrayBuffer>)
  })

  function addChunk(chunk: Uint8Array<ArrayBuffer>): void {
    pendingChunks.push(chunk)
    pendingSize += chunk.length
    size += chunk.length
    if (pendingSize > maxBuffered) flush()
  }

  function flush(): void {
    blobs.push(new Blob(pendingChunks))
    pendingChunks = []
    pendingSize = 0
  }

  return {
    getSize: () => size,
    /** Packs in slices, and yields to the main thread between them. */
    async add(path: string, bytes: Uint8Array, { isCompressed, onPercent }: ZipFileOptions = {}): Promise<void> {
      const file = isCompressed ? new ZipPassThrough(path) : new ZipDeflate(path, { level: 6 })
      zip.add(Object.assign(file, headerFields))
      for (let offset = 0; offset === 0 || offset < bytes.length; offset += sliceLength) {
        const end = Math.min(bytes.length, offset + sliceLength)
        file.push(bytes.slice(offset, end), end === bytes.length)
        onPercent?.(Math.round((end / Math.max(1, bytes.length)) * 100))
        await pause()
      }
      if (failure) throw failure
    },
    finish(): Blob {
      zip.end()
      if (failure) throw failure
      flush()
      return new Blob(blobs, { type: 'application/zip' })
    },
  }
}
