/*
 * Collects files into one ZIP blob: `add` chains each write to the one before, and `finish` waits
 * for the last write before it closes the archive.
 */
import { t } from '@/i18n'
import { createZipWriter } from '@/lib/zipWriter'
import './texts'

export type ArchiveWriter = ReturnType<typeof createArchiveWriter>

/** In bytes: just below 4 GB, the limit of ZIP without Zip64. */
export const maxArchiveSize = 2 ** 32 - 2 ** 24
const compressed = /\.(?:png|jpe?g|gif|webp|avif|heic|mp4|mov|webm|m4[av]|mp3|ogg|zip|docx|xlsx|pptx|pdf|gz|7z|rar)$/i

export function createArchiveWriter() {
  const writer = createZipWriter()
  let lastWrite: Promise<unknown> = Promise.resolve()

  async function writeFile(path: string, content: string | Uint8Array): Promise<void> {
    const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content
    // Checked when the file's turn comes, so the size includes all earlier writes.
    if (writer.getSize() + bytes.length > maxArchiveSize) throw new Error(t('export.tooLarge'))
    await writer.add(path, bytes, { isCompressed: compressed.test(path) })
  }

  return {
    /** Concurrent calls are queued. */
    add(path: string, content: string | Uint8Array): Promise<void> {
      const added = lastWrite.then(() => writeFile(path, content))
      // A failed file rejects its own `add`, but mustn't block the files queued after it.
      lastWrite = added.catch(() => {})
      return added
    },
    async finish(): Promise<Blob> {
      await lastWrite
      return writer.finish()
    },
  }
}
