import { randomUUID } from 'node:crypto'
import { type FileHandle, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { freeBytes } from '../data/freeBytes'
import { isUuid } from '../refusal'
import { tooMuchAtOnce } from './scheduler'

/** Bytes that lie somewhere, of each and of all. */
interface Tally {
  total: number
  of(who: string): number
  add(who: string, size: number): void
}

/** Something long that is still coming, or that nobody takes. */
export interface SpooledBody {
  readonly size: number
  write(piece: Uint8Array): Promise<void>
  /** All of it, once. Then it is gone. */
  read(): Readable
  drop(): void
}

export type Spool = ReturnType<typeof createSpool>

/** In memory, while there is room: most texts are shorter, and their writers wait. */
const maxShort = 2 ** 20
const maxOfOne = 16 * maxShort
const maxOfAll = 64 * maxShort
/** On the disk. */
const maxOfAccount = 2 ** 30
const maxOfStranger = 64 * 2 ** 20

/**
 * Whatever goes by the speed of somebody's line waits aside: what is short in memory, all else in files that nobody sees, and
 * that go with the server. So nobody keeps the memory busy by sending slowly, or by never reading.
 */
export function createSpool(folder: string) {
  const inMemory = createTally()
  const onDisk = createTally()

  const hasMemory = (who: string, size: number) =>
    inMemory.of(who) + size <= maxOfOne && inMemory.total + size <= maxOfAll

  function hasDisk(who: string, size: number): boolean {
    if (onDisk.of(who) + size > (isUuid(who) ? maxOfAccount : maxOfStranger)) throw tooMuchAtOnce()
    return onDisk.total + size <= (freeBytes(folder) + onDisk.total) / 2
  }

  function lay(who: string): SpooledBody {
    let pieces: Uint8Array[] = []
    let file: FileHandle | undefined
    let size = 0
    let isGone = false

    async function write(piece: Uint8Array): Promise<void> {
      const isShort = size + piece.length <= maxShort && hasMemory(who, piece.length)
      if (!file && !isShort) await moveToDisk(piece.length)
      if (file) {
        if (!hasDisk(who, piece.length)) throw diskFull()
        onDisk.add(who, piece.length)
        size += piece.length
        await file.appendFile(piece)
        return
      }
      // A full disk must still let people delete, which may take a long list.
      if (inMemory.total + piece.length > maxOfAll) throw diskFull()
      inMemory.add(who, piece.length)
      size += piece.length
      pieces.push(piece)
    }

    async function moveToDisk(more: number): Promise<void> {
      if (!hasDisk(who, size + more)) return
      const path = join(folder, randomUUID())
      file = await open(path, 'wx+', 0o600)
      await rm(path)
      const before = pieces
      pieces = []
      inMemory.add(who, -size)
      onDisk.add(who, size)
      for (const piece of before) await file.appendFile(piece)
    }

    function drop(): void {
      if (isGone) return
      isGone = true
      pieces = []
      ;(file ? onDisk : inMemory).add(who, -size)
      file?.close().catch(() => {}) // the stream that read it has done so
    }

    return {
      get size() {
        return size
      },
      write,
      drop,
      read() {
        const stream = file?.createReadStream({ start: 0 }) ?? Readable.from(pieces, { objectMode: false })
        return stream.once('close', drop)
      },
    }
  }

  /** An answer that is there already. Gives what forgets it, or nothing if it has to lie on the disk. */
  function keepShort(who: string, size: number): (() => void) | undefined {
    if (size > maxShort || !hasMemory(who, size)) return undefined
    inMemory.add(who, size)
    return () => inMemory.add(who, -size)
  }

  return { lay, keepShort }
}

const diskFull = () => Object.assign(new Error('The disk is full.'), { code: 'ENOSPC' })

function createTally(): Tally {
  const sizes = new Map<string, number>()
  return {
    total: 0,
    of: (who) => sizes.get(who) ?? 0,
    add(who, size) {
      this.total += size
      const left = this.of(who) + size
      if (left > 0) sizes.set(who, left)
      else sizes.delete(who)
    },
  }
}
