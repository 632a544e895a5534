/*
 * Wraps a ZIP writer so that files are added one after another and the archive stays within a size
 * limit. Calls to add form a promise chain, and finish waits for its end before it completes the
 * archive.
 */
import { t } from '@/i18n'
import { createZipWriter } from '@/lib/zipWriter'
import './texts'

export type PageArchive = ReturnType<typeof createPageArchive>

/** In bytes: just below 4 GB, the limit of ZIP without Zip64. */
export const maxArchive = 2 ** 32 - 2 ** 24
const packed = /\.(?:png|jpe?g|gif|webp|avif|heic|mp4|mov|webm|m4[av]|mp3|ogg|zip|docx|xlsx|pptx|pdf|gz|7z|rar)$/i

export function createPageArchive() {
  const writer = createZipWriter()
  let last: Promise<unknown> = Promise.resolve()

  async function pack(path: string, content: string | Uint8Array): Promise<void> {
    const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content
    if (writer.getSize() + bytes.length > maxArchive) throw new Error(t('export.tooLarge'))
    await writer.add(path, bytes, { isPacked: packed.test(path) })
  }

  return {
    /** Concurrent calls are queued. */
    add(path: string, content: string | Uint8Array): Promise<void> {
      const added = last.then(() => pack(path, content))
      // A failed add rejects for its own caller only. The chain goes on, so later files are still
      // added and finish doesn't throw for it.
      last = added.catch(() => {})
      return added
    },
    async finish(): Promise<Blob> {
      await last
      return writer.finish()
    },
  }
}
