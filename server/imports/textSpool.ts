import { randomUUID } from 'node:crypto'
import { type FileHandle, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ConvertedText } from '@/content/conversionJobs'
import { parseStoredJson } from '../requests/json'

/** Below the data folder's `work`; `openWorkFolder` has made it. */
export const textSpoolFolder = 'imports'
/** Characters: most imports have fewer, and never touch the disk. */
const maxInMemory = 4 * 2 ** 20
/** What stands beside a text takes room, too. */
const shortest = 500

export type SpooledText<T> = () => Promise<T>

/**
 * The texts of an import until they are stored, or whatever else has one: a small archive may hold more than there is
 * memory. `hold` answers with what gives the text back, until `drop`.
 */
export function createTextSpool<T extends object = ConvertedText>(dataFolder: string) {
  const path = join(dataFolder, 'work', textSpoolFolder, randomUUID())
  let file: Promise<FileHandle> | undefined
  let inMemory = 0
  let end = 0

  async function hold(text: T): Promise<SpooledText<T>> {
    const length = Object.values(text).reduce((sum, value) => sum + String(value ?? '').length, shortest)
    if (inMemory + length <= maxInMemory) {
      inMemory += length
      return async () => text
    }
    const bytes = Buffer.from(JSON.stringify(text))
    const at = end
    end += bytes.length
    file ??= open(path, 'wx+', 0o600)
    const opened = await file
    // More than one call, where a disk takes only a part.
    for (let done = 0; done < bytes.length; ) {
      done += (await opened.write(bytes, done, bytes.length - done, at + done)).bytesWritten
    }
    return () => read(opened, at, bytes.length)
  }

  async function read(opened: FileHandle, at: number, length: number): Promise<T> {
    const bytes = Buffer.alloc(length)
    for (let done = 0; done < length; ) {
      const { bytesRead } = await opened.read(bytes, done, length - done, at + done)
      if (bytesRead === 0) throw new Error('A text that was held is no longer whole.')
      done += bytesRead
    }
    return parseStoredJson(bytes.toString())
  }

  async function drop(): Promise<void> {
    const opened = await file?.catch(() => undefined)
    await opened?.close().catch(() => {}) // it goes in any case
    if (file) await rm(path, { force: true }).catch((error) => console.error('A text is still on the disk:', error))
  }

  return { hold, drop }
}
