import { Zip, ZipDeflate, ZipPassThrough } from 'fflate'
import { t } from '@/i18n'
import { createPauses } from '@/lib/pauses'
import './texts'

export type PageArchive = ReturnType<typeof createPageArchive>

/** Archives made here have no entries for more. */
export const maxArchive = 2 ** 32 - 2 ** 24
const packed = /\.(?:png|jpe?g|gif|webp|avif|heic|mp4|mov|webm|m4[av]|mp3|ogg|zip|docx|xlsx|pptx|pdf|gz|7z|rar)$/i
const slice = 2 ** 18
const maxHeld = 2 ** 23

/** An archive that grows file by file. What is packed leaves this page's memory soon. */
export function createPageArchive() {
  const done: Blob[] = []
  let fresh: Uint8Array<ArrayBuffer>[] = []
  let freshSize = 0
  let size = 0
  let failure: Error | null = null
  let last: Promise<unknown> = Promise.resolve()
  const pause = createPauses()
  const zip = new Zip((error, chunk) => {
    failure ??= error
    take(chunk as Uint8Array<ArrayBuffer>)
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

  async function pack(path: string, content: string | Uint8Array): Promise<void> {
    const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content
    if (size + bytes.length > maxArchive) throw new Error(t('export.tooLarge'))
    const file = packed.test(path) ? new ZipPassThrough(path) : new ZipDeflate(path, { level: 6 })
    zip.add(file)
    for (let at = 0; at === 0 || at < bytes.length; at += slice) {
      file.push(bytes.slice(at, at + slice), at + slice >= bytes.length)
      await pause()
    }
    if (failure) throw failure
  }

  return {
    /** One after the other, whoever asks. */
    add(path: string, content: string | Uint8Array): Promise<void> {
      const added = last.then(() => pack(path, content))
      last = added.catch(() => {})
      return added
    },
    async finish(): Promise<Blob> {
      await last
      zip.end()
      if (failure) throw failure
      store()
      return new Blob(done, { type: 'application/zip' })
    },
  }
}
