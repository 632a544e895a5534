import { randomUUID } from 'node:crypto'
import { type FileHandle, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ConvertedText } from '@/content/conversionJobs'
import { parseStoredJson } from '../requests/json'

/** Below the data folder's `work`. Created by `openWorkFolder`. */
export const textSpoolFolder = 'imports'
/** Characters. Most imports stay below, and never use the disk. */
const maxInMemory = 4 * 2 ** 20
/** Characters that are counted for each text in addition, for its overhead in memory. */
const overheadPerText = 500

export type SpooledText<T> = () => Promise<T>

/**
 * Buffers the texts of an import until they are stored: 4 million characters in memory, the rest in a temporary file.
 * `add` returns a function that reads the text. Call `close` at the end.
 */
export function createTextSpool<T extends object = ConvertedText>(dataFolder: string) {
  const path = join(dataFolder, 'work', textSpoolFolder, randomUUID())
  let file: Promise<FileHandle> | undefined
  let inMemory = 0
  let end = 0

  async function add(text: T): Promise<SpooledText<T>> {
    const length = Object.values(text).reduce((sum, value) => sum + String(value ?? '').length, overheadPerText)
    if (inMemory + length <= maxInMemory) {
      inMemory += length
      return async () => text
    }
    const bytes = Buffer.from(JSON.stringify(text))
    const offset = end
    end += bytes.length
    file ??= open(path, 'wx+', 0o600)
    const handle = await file
    // A single call may write only a part.
    for (let done = 0; done < bytes.length; ) {
      done += (await handle.write(bytes, done, bytes.length - done, offset + done)).bytesWritten
    }
    return () => read(handle, offset, bytes.length)
  }

  async function read(handle: FileHandle, offset: number, length: number): Promise<T> {
    const bytes = Buffer.alloc(length)
    for (let done = 0; done < length; ) {
      const { bytesRead } = await handle.read(bytes, done, length - done, offset + done)
      if (bytesRead === 0) throw new Error('A text that was held is no longer whole.')
      done += bytesRead
    }
    return parseStoredJson(bytes.toString())
  }

  async function close(): Promise<void> {
    const handle = await file?.catch(() => undefined)
    await handle?.close().catch(() => {})
    if (file)
      await rm(path, { force: true }).catch((error) => console.error('A temporary file could not be deleted:', error))
  }

  return { add, close }
}
