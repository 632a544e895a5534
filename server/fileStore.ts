import { randomUUID } from 'node:crypto'
import { createWriteStream, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { mkdir, open, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'

/** A file that has arrived whole, but belongs to nothing yet. */
export interface IncomingFile {
  size: number
  /** Its first bytes, one character each. */
  start(length: number): Promise<string>
  /** Puts it in its place; from then on it never changes. */
  keep(id: string): Promise<void>
  drop(): Promise<void>
}

export type FileStore = ReturnType<typeof createFileStore>

/** Uploaded files, each under its id. Names and types stand in the database. */
export function createFileStore(dataFolder: string) {
  const folder = join(dataFolder, 'files')
  const incoming = join(folder, 'incoming')
  mkdirSync(incoming, { recursive: true })
  // What an interrupted upload left behind. Younger ones may belong to a server that still runs here.
  for (const name of readdirSync(incoming)) {
    if (statSync(join(incoming, name)).mtimeMs < Date.now() - 86_400_000) rmSync(join(incoming, name))
  }

  function place(id: string): string {
    return `${id.slice(0, 2)}/${id}`
  }

  async function receive(stream: Readable): Promise<IncomingFile> {
    const path = join(incoming, randomUUID())
    const drop = () => rm(path, { force: true })
    const target = createWriteStream(path, { flush: true })
    try {
      await pipeline(stream, target)
    } catch (error) {
      await drop()
      throw error
    }
    return {
      size: target.bytesWritten,
      drop,
      async start(length) {
        const file = await open(path)
        const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0).finally(() => file.close())
        return buffer.toString('latin1', 0, bytesRead)
      },
      async keep(id) {
        await mkdir(dirname(join(folder, place(id))), { recursive: true })
        await rename(path, join(folder, place(id)))
      },
    }
  }

  async function remove(id: string) {
    await rm(join(folder, place(id)), { force: true })
  }

  return { folder, place, receive, remove }
}
