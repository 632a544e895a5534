import { Zip, ZipDeflate, ZipPassThrough } from 'fflate'
import { createYieldToMain } from './yieldToMain'

interface ZipFileOptions {
  /** What is packed already, such as photos, goes in as it is. */
  isPacked?: boolean
  onPercent?(percent: number): void
}

const slice = 2 ** 18
const maxHeld = 2 ** 23
/**
 * What the archive says of each file. Without the sign of this system, some programs read names in an old encoding of
 * Windows; it wants rights for each file. The flag says that sizes stand behind the files: the library would leave it out
 * of the list at the end, and other programs would call the archive damaged.
 */
const signs = { os: 3, attrs: 0o100644 << 16, flag: 8 >> 1 }

/** An archive that grows file by file, one after the other. What is in it leaves this page's memory soon. */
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
    /** In pieces, so that the page stays quick. */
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
