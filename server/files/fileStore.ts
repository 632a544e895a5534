import { createHash, randomUUID } from 'node:crypto'
import { createWriteStream, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { copyFile, link, mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'

/** A file that has arrived whole, but belongs to nothing yet. */
export interface IncomingFile {
  size: number
  /** Where it lies until then, below the store's folder. */
  place: string
  /** SHA-256 of the content. */
  hash: string
  /** Its first bytes, one character each. */
  start(length: number): Promise<string>
  /** Puts it in its place; from then on it never changes. */
  keep(id: string): Promise<void>
  drop(): Promise<void>
}

/** Files that don't lie on this disk. */
interface RemoteFiles {
  /** undefined: it isn't there either. */
  fetch(id: string): Promise<Readable | undefined>
  sizeOf(id: string): number
  remove(id: string): Promise<void>
}

export type FileStore = ReturnType<typeof createFileStore>

/** Uploaded files, each under its id. Names and types stand in the database. */
export function createFileStore(dataFolder: string) {
  const folder = join(dataFolder, 'files')
  const incoming = join(folder, 'incoming')
  mkdirSync(incoming, { recursive: true, mode: 0o700 })
  // What an interrupted upload left behind. Younger ones may belong to a server that still runs here.
  for (const name of readdirSync(incoming)) {
    if (statSync(join(incoming, name)).mtimeMs < Date.now() - 86_400_000) rmSync(join(incoming, name))
  }

  let remote: RemoteFiles | undefined

  const place = (id: string): string => `${id.slice(0, 2)}/${id}`

  const placeOfSmall = (id: string) => `small/${place(id)}`

  /** `name`: its later id, where that is known already, so that `remove` finds what a stopped server left of it. */
  async function receive(stream: Readable, name: string = randomUUID()): Promise<IncomingFile> {
    const path = join(incoming, name)
    const drop = () => rm(path, { force: true })
    const target = createWriteStream(path, { flush: true })
    const hash = createHash('sha256')
    try {
      await pipeline(
        stream,
        async function* (chunks: AsyncIterable<Buffer>) {
          for await (const chunk of chunks) {
            hash.update(chunk)
            yield chunk
          }
        },
        target,
      )
    } catch (error) {
      await drop()
      throw error
    }
    return {
      size: target.bytesWritten,
      place: `incoming/${name}`,
      hash: hash.digest('hex'),
      drop,
      start: (length) => startOf(path, length),
      async keep(id) {
        await mkdir(dirname(join(folder, place(id))), { recursive: true })
        await rename(path, join(folder, place(id)))
      },
    }
  }

  let holds = 0
  const postponed = new Set<string>()

  /** Until the answer is called, files that are deleted only seem to be: somebody copies all that there is. */
  function postponeRemovals(): () => void {
    holds += 1
    return () => {
      holds -= 1
      if (holds > 0) return
      const due = [...postponed]
      postponed.clear()
      for (const id of due) remove(id).catch((error) => console.error('A deleted file is still on the disk:', error))
    }
  }

  async function remove(id: string): Promise<void> {
    if (holds > 0) {
      postponed.add(id)
      return
    }
    await rm(diskPath(id), { force: true })
    await rm(join(folder, placeOfSmall(id)), { force: true })
    await rm(join(incoming, id), { force: true })
    await remote?.remove(id)
  }

  /** The first bytes, one character each. */
  const start = async (id: string, length: number) => startOf(await localPath(id), length)

  /** Bytes; 0 for what is nowhere. */
  async function sizeOf(id: string): Promise<number> {
    return (await stat(diskPath(id)).catch(() => undefined))?.size ?? remote?.sizeOf(id) ?? 0
  }

  /** Where a small copy of a picture stands. `draw` makes it from one path to another when it is first asked for. */
  async function small(id: string, draw: (from: string, to: string) => Promise<void>): Promise<string> {
    const path = join(folder, placeOfSmall(id))
    if (!existsSync(path)) {
      const drawn = join(incoming, randomUUID())
      try {
        await draw(await localPath(id), drawn)
        await mkdir(dirname(path), { recursive: true })
        await rename(drawn, path)
      } finally {
        await rm(drawn, { force: true })
      }
    }
    return placeOfSmall(id)
  }

  const diskPath = (id: string) => join(folder, place(id))
  const arriving = new Map<string, Promise<void>>()

  /** Where a file can be read on this machine. One that lies elsewhere comes here first, and stays for a while. */
  async function localPath(id: string): Promise<string> {
    if (remote && !existsSync(diskPath(id))) {
      const under = arriving.get(id) ?? bring(id).finally(() => arriving.delete(id))
      arriving.set(id, under)
      await under
    }
    return diskPath(id)
  }

  async function bring(id: string): Promise<void> {
    const content = await remote?.fetch(id)
    if (content) await (await receive(content)).keep(id)
  }

  /** Takes the copies off the disk that nobody has used for so long. `isSafe`: the file lies elsewhere, too. */
  async function leaveUnused(age: number, isSafe: (id: string) => boolean): Promise<void> {
    // Beside them lie small copies, which stay, and what is arriving: their folders have longer names.
    for (const group of (await readdir(folder)).filter((name) => name.length === 2)) {
      for (const id of (await readdir(join(folder, group))).filter(isSafe)) {
        const { atimeMs, mtimeMs } = await stat(diskPath(id))
        if (Date.now() - Math.max(atimeMs, mtimeMs) > age) await rm(diskPath(id), { force: true })
      }
    }
  }

  /** Files never change, so on one disk both names stand for the same bytes. */
  async function copy(id: string, newId: string): Promise<void> {
    const target = join(folder, place(newId))
    await mkdir(dirname(target), { recursive: true })
    const source = await localPath(id)
    await link(source, target).catch(() => copyFile(source, target))
  }

  return {
    folder,
    place,
    diskPath,
    localPath,
    leaveUnused,
    /** The file is safe elsewhere. Whoever reads it now reads on. */
    leaveDisk: (id: string) => rm(diskPath(id), { force: true }),
    connectRemote(next: RemoteFiles) {
      remote = next
    },
    copy,
    receive,
    remove,
    postponeRemovals,
    start,
    sizeOf,
    small,
  }
}

async function startOf(path: string, length: number): Promise<string> {
  const file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0).finally(() => file.close())
  return buffer.toString('latin1', 0, bytesRead)
}
