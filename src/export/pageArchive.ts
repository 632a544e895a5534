import { Zip, ZipDeflate, ZipPassThrough } from 'fflate'
import { t } from '@/i18n'
import { createPauses } from '@/lib/pauses'
import './texts'

/** Archives made here have no entries for more. */
export const maxArchive = 2 ** 32 - 2 ** 24

const packed = /\.(?:png|jpe?g|gif|webp|avif|heic|mp4|mov|webm|m4[av]|mp3|ogg|zip|docx|xlsx|pptx|pdf|gz|7z|rar)$/i
const slice = 2 ** 18
const held = 2 ** 23

/** An archive that grows file by file. What is packed leaves this page's memory soon. */
export class PageArchive {
  private readonly done: Blob[] = []
  private fresh: Uint8Array<ArrayBuffer>[] = []
  private freshSize = 0
  private size = 0
  private failure: Error | null = null
  private readonly pause = createPauses()
  private last: Promise<unknown> = Promise.resolve()
  private readonly zip = new Zip((error, chunk) => {
    this.failure ??= error
    this.take(chunk as Uint8Array<ArrayBuffer>)
  })

  private take(chunk: Uint8Array<ArrayBuffer>): void {
    this.fresh.push(chunk)
    this.freshSize += chunk.length
    this.size += chunk.length
    if (this.freshSize > held) this.store()
  }

  private store(): void {
    this.done.push(new Blob(this.fresh))
    this.fresh = []
    this.freshSize = 0
  }

  /** One after the other, whoever asks. */
  add(path: string, content: string | Uint8Array): Promise<void> {
    const added = this.last.then(() => this.pack(path, content))
    this.last = added.catch(() => {})
    return added
  }

  private async pack(path: string, content: string | Uint8Array): Promise<void> {
    const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content
    if (this.size + bytes.length > maxArchive) throw new Error(t('export.tooLarge'))
    const file = packed.test(path) ? new ZipPassThrough(path) : new ZipDeflate(path, { level: 6 })
    this.zip.add(file)
    for (let at = 0; at === 0 || at < bytes.length; at += slice) {
      file.push(bytes.slice(at, at + slice), at + slice >= bytes.length)
      await this.pause()
    }
    if (this.failure) throw this.failure
  }

  async finish(): Promise<Blob> {
    await this.last
    this.zip.end()
    if (this.failure) throw this.failure
    this.store()
    return new Blob(this.done, { type: 'application/zip' })
  }
}
