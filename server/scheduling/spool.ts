import { randomUUID } from 'node:crypto'
import { type FileHandle, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { freeBytes } from '../data/freeBytes'
import { isUuid } from '../httpError'
import { tooManyRequests } from './scheduler'

interface UsageCounter {
  total: number
  of(client: string): number
  add(client: string, size: number): void
}

export interface SpooledBody {
  readonly size: number
  write(piece: Uint8Array): Promise<void>
  /** Streams the whole body. Can be called once: the buffer is released afterwards. */
  read(): Readable
  discard(): void
}

/** Bytes in memory: of one body, of one client, of all. */
const maxInMemory = 2 ** 20
const maxMemoryPerClient = 16 * maxInMemory
const maxTotalMemory = 64 * maxInMemory
const maxDiskPerAccount = 2 ** 30
const maxDiskPerGuest = 64 * 2 ** 20

/** Slow clients can't exhaust the memory: bodies over 1 MB, or over 64 MB in all, go into unlinked temporary files. */
export function createSpool(folder: string) {
  const inMemory = createUsageCounter()
  const onDisk = createUsageCounter()

  const fitsInMemory = (client: string, size: number) =>
    inMemory.of(client) + size <= maxMemoryPerClient && inMemory.total + size <= maxTotalMemory

  /** Whether the disk has enough free space. Throws if the client exceeds its own limit. */
  function checkDisk(client: string, size: number): boolean {
    if (onDisk.of(client) + size > (isUuid(client) ? maxDiskPerAccount : maxDiskPerGuest)) throw tooManyRequests()
    return onDisk.total + size <= (freeBytes(folder) + onDisk.total) / 2
  }

  function create(client: string): SpooledBody {
    let pieces: Uint8Array[] = []
    let file: FileHandle | undefined
    let size = 0
    let isDiscarded = false

    async function write(piece: Uint8Array): Promise<void> {
      const staysInMemory = size + piece.length <= maxInMemory && fitsInMemory(client, piece.length)
      if (!file && !staysInMemory) await moveToDisk(piece.length)
      if (file) {
        if (!checkDisk(client, piece.length)) throw diskFull()
        onDisk.add(client, piece.length)
        size += piece.length
        await file.appendFile(piece)
        return
      }
      // The disk is full. Memory is still used, since requests to delete notes can be long, too.
      if (inMemory.total + piece.length > maxTotalMemory) throw diskFull()
      inMemory.add(client, piece.length)
      size += piece.length
      pieces.push(piece)
    }

    async function moveToDisk(nextSize: number): Promise<void> {
      if (!checkDisk(client, size + nextSize)) return
      const path = join(folder, randomUUID())
      file = await open(path, 'wx+', 0o600)
      await rm(path)
      const buffered = pieces
      pieces = []
      inMemory.add(client, -size)
      onDisk.add(client, size)
      for (const piece of buffered) await file.appendFile(piece)
    }

    function discard(): void {
      if (isDiscarded) return
      isDiscarded = true
      pieces = []
      ;(file ? onDisk : inMemory).add(client, -size)
      file?.close().catch(() => {}) // the stream that read it has done so
    }

    return {
      get size() {
        return size
      },
      write,
      discard,
      read() {
        const stream = file?.createReadStream({ start: 0 }) ?? Readable.from(pieces, { objectMode: false })
        return stream.once('close', discard)
      },
    }
  }

  /** Counts a response that is already in memory. Returns its release function, or undefined if it must be spooled. */
  function reserveMemory(client: string, size: number): (() => void) | undefined {
    if (size > maxInMemory || !fitsInMemory(client, size)) return undefined
    inMemory.add(client, size)
    return () => inMemory.add(client, -size)
  }

  return { create, reserveMemory }
}

const diskFull = () => Object.assign(new Error('The disk is full.'), { code: 'ENOSPC' })

function createUsageCounter(): UsageCounter {
  const sizes = new Map<string, number>()
  return {
    total: 0,
    of: (client) => sizes.get(client) ?? 0,
    add(client, size) {
      this.total += size
      const newSize = this.of(client) + size
      if (newSize > 0) sizes.set(client, newSize)
      else sizes.delete(client)
    },
  }
}
