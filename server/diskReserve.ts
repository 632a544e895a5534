import { randomBytes } from 'node:crypto'
import { rmSync, statfsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { Database } from './db'

const mostKept = 8 * 2 ** 20

/**
 * Deleting needs space, too: the database writes down what it does. On a full disk nobody could make room, so a few
 * megabytes are kept, and lent to whatever deletes.
 */
export function keepDiskReserve(app: FastifyInstance, db: Database, folder: string) {
  const path = join(folder, 'reserve')
  let kept = 0

  function free(): number {
    const { bavail, bsize } = statfsSync(folder)
    return bavail * bsize
  }

  function lend() {
    rmSync(path, { force: true })
    kept = 0
  }

  /** Never more than half of what is left, so that writing can go on as well. */
  function fill() {
    const size = Math.min(mostKept, Math.floor((free() + kept) / 2))
    if (size <= kept) return
    try {
      // Random, since some disks store blanks nowhere.
      writeFileSync(path, randomBytes(size), { mode: 0o600 })
      kept = size
    } catch (error) {
      lend()
      console.warn('No space could be kept for deleting:', error)
    }
  }

  fill()
  app.addHook('preHandler', async (request) => {
    if (isDeleting(request) && free() < mostKept) lend()
  })
  app.addHook('onResponse', async (request) => {
    if (kept === mostKept || !isDeleting(request)) return
    db.pragma('wal_checkpoint(TRUNCATE)')
    fill()
  })
}

/** Into the trash, or for good. */
function isDeleting({ method, body }: FastifyRequest): boolean {
  return method === 'DELETE' || (method === 'PUT' && Boolean((body as { isTrashed?: unknown } | undefined)?.isTrashed))
}
