import { Zip, ZipDeflate, ZipPassThrough } from 'fflate'
import { createYieldToMain } from './yieldToMain'

interface ZipFileOptions {
  /** Already compressed, as photos are: the file is stored as it is. */
  isPacked?: boolean
  onPercent?(percent: number): void
}

const slice = 2 ** 18
const maxHeld = 2 ** 23
/**
 * Header fields of each entry. `os: 3` (Unix) keeps Windows programs from reading names in an old code page, and needs
 * file permissions in `attrs`. `flag` marks sizes that follow the data: the library omits it in the central directory,
 * and some programs then call the archive damaged.
 */
const signs = { os: 3, attrs: 0o100644 << 16, flag: 8 >> 1 }

/** Writes an archive, one file at a time. Finished parts become blobs, which browsers keep on disk. */
export function createZipWriter() {
  const done: Blob[] = []
  let fresh: Uint8Array<ArrayBuffer>[] = []
  let freshSize = 0
  let size = 0
  let failure: Error | null = null
  const pause = createYieldToMain()
  const zip = new Zip((error, chunk) => {
    failure ??= error
    if (!error) take(chunk as Uint8Array<ArrayBuffer>)
  })

  function take(chunk: Uint8Array<ArrayBuffer>): void {
    fresh.push(chunk)
    freshSize += chunk.length
    size += chunk.length
    if (freshSize > maxHeld) store()
  }

  function store(): void {
    done.push(new Blob(fresh))
    fresh = []
    freshSize = 0
  }

  return {
    getSize: () => size,
    /** Packs in slices, and yields to the main thread between them. */
    async add(path: string, bytes: Uint8Array, { isPacked, onPercent }: ZipFileOptions = {}): Promise<void> {
      const file = isPacked ? new ZipPassThrough(path) : new ZipDeflate(path, { level: 6 })
      zip.add(Object.assign(file, signs))
      for (let at = 0; at === 0 || at < bytes.length; at += slice) {
        const end = Math.min(bytes.length, at + slice)
        file.push(bytes.slice(at, end), end === bytes.length)
        onPercent?.(Math.round((end / Math.max(1, bytes.length)) * 100))
        await pause()
      }
      if (failure) throw failure
    },
    finish(): Blob {
      zip.end()
      if (failure) throw failure
      store()
      return new Blob(done, { type: 'application/zip' })
    },
  }
}
