import { createHash, randomUUID } from 'node:crypto'
import { createWriteStream, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { copyFile, link, mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { freeBytes } from '../data/freeBytes'
import { HttpError, type LocalizedText } from '../httpError'

/** Files from a bucket leave these bytes of the disk free, so that notes can still be saved. */
const minFreeBytes = 100 * 2 ** 20
/** Bytes. If the disk has no space for them, unused local copies are deleted after a minute instead of an hour. */
const minFreeForCopies = 400 * 2 ** 20
const minute = 60_000
const hour = 60 * minute

export const diskTooFull: LocalizedText = {
  en: "The server's disk is too full for files from the bucket.",
  zh: '服务器磁盘空间不足，无法从存储桶取回文件',
}

/** A complete upload without an id. Call `commit` or `discard`. */
export interface IncomingFile {
  size: number
  /** Its temporary path, relative to the store's folder. */
  relativePath: string
  /** SHA-256 of the content. */
  hash: string
  /** The first bytes as latin1. */
  readStart(length: number): Promise<string>
  /** Stores it under this id. Stored files never change. */
  commit(id: string): Promise<void>
  discard(): Promise<void>
}

interface RemoteFiles {
  /** undefined: the file doesn't exist there. */
  fetch(id: string): Promise<Readable | undefined>
  /** The size in the database. undefined: the file isn't known to be there. */
  sizeOf(id: string): number | undefined
  /** Asks the buckets. undefined: the file doesn't exist there. */
  findSize(id: string): Promise<number | undefined>
  remove(id: string): Promise<void>
}

export type FileStore = ReturnType<typeof createFileStore>

/** Stores uploaded files by id. Their names and types are in the database. */
export function createFileStore(dataFolder: string) {
  const folder = join(dataFolder, 'files')
  const incomingFolder = join(folder, 'incoming')
  mkdirSync(incomingFolder, { recursive: true, mode: 0o700 })
  // Deletes the remains of interrupted uploads. Newer files may belong to a running upload.
  for (const name of readdirSync(incomingFolder)) {
    if (statSync(join(incomingFolder, name)).mtimeMs < Date.now() - 86_400_000) rmSync(join(incomingFolder, name))
  }

  let remote: RemoteFiles | undefined

  /** Path relative to `folder`, also used as the key in buckets. */
  const relativePath = (id: string): string => `${id.slice(0, 2)}/${id}`

  const relativeThumbnailPath = (id: string) => `small/${relativePath(id)}`

  /** `name`: the later id if it is known, so that `remove` also deletes an interrupted upload. */
  async function receive(stream: Readable, name: string = randomUUID()): Promise<IncomingFile> {
    const path = join(incomingFolder, name)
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
      relativePath: `incoming/${name}`,
      hash: hash.digest('hex'),
      discard: drop,
      readStart: (length) => readFirstBytes(path, length),
      async commit(id) {
        await mkdir(dirname(join(folder, relativePath(id))), { recursive: true })
        await rename(path, join(folder, relativePath(id)))
      },
    }
  }

  let activePostponements = 0
  const postponed = new Set<string>()

  /** For backups and exports: keeps deleted files on the disk until the returned function is called. */
  function postponeRemovals(): () => void {
    activePostponements += 1
    return () => {
      activePostponements -= 1
      if (activePostponements > 0) return
      const due = [...postponed]
      postponed.clear()
      for (const id of due) remove(id).catch((error) => console.error('A deleted file could not be removed:', error))
    }
  }

  /** Whether a backup or an export is being made, or a restore prepared: files must stay where they are. */
  const areRemovalsPostponed = () => activePostponements > 0

  async function remove(id: string): Promise<void> {
    if (activePostponements > 0) {
      postponed.add(id)
      return
    }
    await rm(diskPath(id), { force: true })
    await rm(join(folder, relativeThumbnailPath(id)), { force: true })
    await rm(join(incomingFolder, id), { force: true })
    await remote?.remove(id)
  }

  const readStart = async (id: string, length: number) => readFirstBytes(await localPath(id), length)

  const sizeOnDisk = async (id: string) => (await stat(diskPath(id)).catch(() => undefined))?.size

  /** Bytes. undefined: the file is missing. Doesn't ask the bucket, which may have lost the file: see `findSize`. */
  const sizeOf = async (id: string) => (await sizeOnDisk(id)) ?? remote?.sizeOf(id)

  /** Like `sizeOf`, but asks the buckets about files that aren't on the disk. Throws if one doesn't answer. */
  const findSize = async (id: string) => (await sizeOnDisk(id)) ?? remote?.findSize(id)

  /** Returns the relative path of the picture's thumbnail. `create` creates it at the first request. */
  async function ensureThumbnail(id: string, create: (from: string, to: string) => Promise<void>): Promise<string> {
    const path = join(folder, relativeThumbnailPath(id))
    if (!existsSync(path)) {
      const tempPath = join(incomingFolder, randomUUID())
      try {
        await create(await localPath(id), tempPath)
        await mkdir(dirname(path), { recursive: true })
        await rename(tempPath, path)
      } finally {
        await rm(tempPath, { force: true })
      }
    }
    return relativeThumbnailPath(id)
  }

  const diskPath = (id: string) => join(folder, relativePath(id))
  const downloads = new Map<string, Promise<void>>()
  /** When `localPath` last returned the path of each file, for those of the last hour, in this order. */
  const lastUses = new Map<string, number>()

  /**
   * Path of the file on the disk. Files in object storage are downloaded first, and cached for an hour. Open the path
   * within a minute: the copy may be deleted then if the disk is nearly full.
   */
  async function localPath(id: string): Promise<string> {
    if (remote && !existsSync(diskPath(id))) await download(id)
    lastUses.delete(id)
    lastUses.set(id, Date.now())
    for (const [usedId, time] of lastUses) {
      if (Date.now() - time < hour) break
      lastUses.delete(usedId)
    }
    return diskPath(id)
  }

  /** Downloads a file from object storage to the disk, unless it is missing there, too. */
  function download(id: string): Promise<void> {
    const running = downloads.get(id) ?? cacheRemote(id).finally(() => downloads.delete(id))
    downloads.set(id, running)
    return running
  }

  /** Whether the disk has no space for another `size` bytes from a bucket. */
  const isFull = (size: number) => freeBytes(folder) < minFreeBytes + size

  const cacheRemote = async (id: string) => (await fetchRemote(id))?.commit(id)

  /** A copy from object storage, which the caller has to discard. undefined: the file doesn't exist there. */
  async function fetchRemote(id: string): Promise<IncomingFile | undefined> {
    if (isFull(remote?.sizeOf(id) ?? 0)) throw new HttpError(507, 'DISK_FULL', diskTooFull)
    const content = await remote?.fetch(id)
    return content && receive(content)
  }

  /** Whether somebody may be about to open the local copy, or to open it again. */
  function isCopyInUse(id: string): boolean {
    const unusedFor = Date.now() - (lastUses.get(id) ?? 0)
    return activePostponements > 0 || unusedFor < minute || (unusedFor < hour && !isFull(minFreeForCopies))
  }

  /** Deletes the local copy of a file that is in a bucket, unless it is in use. Open downloads aren't interrupted. */
  function deleteLocalCopy(id: string): void {
    if (!isCopyInUse(id)) rmSync(diskPath(id), { force: true })
  }

  /** The files on the disk whose copies `deleteLocalCopy` would delete now. */
  async function findUnused(isIncluded: (id: string) => boolean): Promise<string[]> {
    // Only the folders of stored files have two characters: thumbnails and `incomingFolder` are skipped.
    const groups = (await readdir(folder)).filter((name) => name.length === 2)
    const ids = await Promise.all(groups.map((group) => readdir(join(folder, group))))
    return ids.flat().filter((id) => isIncluded(id) && !isCopyInUse(id))
  }

  /** Creates a hard link where possible, since files never change. */
  async function copy(id: string, newId: string): Promise<void> {
    const target = join(folder, relativePath(newId))
    await mkdir(dirname(target), { recursive: true })
    const source = await localPath(id)
    await link(source, target).catch(() => copyFile(source, target))
  }

  return {
    folder,
    relativePath,
    diskPath,
    localPath,
    download,
    fetchRemote,
    isFull,
    findUnused,
    deleteLocalCopy,
    connectRemote(next: RemoteFiles) {
      remote = next
    },
    copy,
    receive,
    remove,
    postponeRemovals,
    areRemovalsPostponed,
    readStart,
    sizeOf,
    sizeOnDisk,
    findSize,
    ensureThumbnail,
  }
}

async function readFirstBytes(path: string, length: number): Promise<string> {
  const file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0).finally(() => file.close())
  return buffer.toString('latin1', 0, bytesRead)
}
