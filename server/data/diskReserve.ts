import { randomBytes } from 'node:crypto'
import { rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { finished } from 'node:stream'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { Scheduler } from '../scheduling/scheduler'
import type { Database, Principal, Settings, Transaction } from '../types'
import { checkpointWal } from './db'
import { freeBytes } from './freeBytes'

export interface TextRemoval {
  db: Database
  transaction: Transaction
  scheduler: Scheduler
  settings: Settings
}

/** Bytes. */
const maxKept = 8 * 2 ** 20
/** Bytes that the file system needs in addition to the file's content. */
const margin = 128 * 2 ** 10
/** Database pages that are released at once: 8 MB, which is too fast to delay requests. */
const pagesAtOnce = 2000
/** Bytes of text per transaction on a tight disk. */
const maxAtOnce = 2 ** 20
const maxTexts = 100
/** Routes that may use the reserve, in addition to those with the method DELETE. */
const roomyRoute = /\/auth\/(?:login|logout|2fa\/verify)$|[/-](?:delete|cleanup|empty|remove|undo)(?:[/-]|$)/

/**
 * Deleting needs disk space, too, for the database's write-ahead log. A reserve file of up to 8 MB is therefore removed
 * while a request deletes or signs in on a full disk, and written again afterwards.
 *
 * This function removes it for the start of the server. Call before the database is opened.
 */
export function lendDiskReserve(folder: string): { size: number } {
  const size = sizeOf(pathOf(folder))
  if (size > 0 && freeBytes(folder) < maxKept) rmSync(pathOf(folder))
  return { size }
}

const pathOf = (folder: string) => join(folder, 'reserve')

/** 0 if the file doesn't exist. */
const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0

/** Maintains the reserve while the server runs. `before`: the result of `lendDiskReserve`. */
export function keepDiskReserve(app: FastifyInstance, db: Database, folder: string, before: { size: number }): void {
  const path = pathOf(folder)
  /** Size to restore after the reserve was used. */
  let wanted = before.size
  let kept = sizeOf(path)
  let borrowed = 0

  function lend(): void {
    rmSync(path, { force: true })
    kept = 0
  }

  /** Writes the reserve in its former size. It only grows to half of the free space, so that others can write. */
  function fill(): void {
    const left = freeBytes(folder) + kept - margin
    const size = Math.min(maxKept, Math.max(Math.floor(left / 2), Math.min(wanted, left)))
    if (size <= kept) return
    try {
      // Random bytes, since some file systems allocate nothing for zeros.
      writeFileSync(path, randomBytes(size), { mode: 0o600 })
      kept = size
      wanted = Math.max(wanted, size)
    } catch (error) {
      lend()
      console.warn('No space could be kept for deleting:', error)
    }
  }

  /** Returns free pages of the database to the disk. */
  function giveBack(): void {
    try {
      db.pragma(`incremental_vacuum(${pagesAtOnce})`)
      checkpointWal(db)
    } catch (error) {
      console.warn('The disk is full, and the database could not get smaller:', error)
    }
  }

  if (kept < before.size) giveBack()
  fill()
  app.addHook('preHandler', async (request, reply) => {
    if (!makesRoom(request)) {
      if (borrowed === 0 || request.method === 'GET' || freeBytes(folder) >= wanted) return
      // Other writes would use up the reserve while it is lent.
      throw Object.assign(new Error('The disk is full.'), { code: 'ENOSPC' })
    }
    const isFull = freeBytes(folder) < maxKept
    if (!isFull && kept === maxKept) return
    if (isFull) lend()
    borrowed += 1
    // Also runs if the client disconnects.
    finished(reply.raw, () => {
      borrowed -= 1
      if (borrowed > 0 || !db.open) return
      giveBack()
      fill()
    })
  })
}

/**
 * Deletes texts in portions, each in a transaction of its own. Deleting, also into the trash, writes about as much as the
 * texts contain: a full disk has no space for all of it in one transaction, and other users would have to wait. `work` has
 * to check whether each text still has to be deleted, since others may change it between the portions.
 */
export async function deleteTexts<T extends { size: number }>(
  { db, transaction, scheduler, settings }: TextRemoval,
  user: Pick<Principal, 'id'>,
  texts: readonly T[],
  work: (portion: readonly T[], isLast: boolean) => void,
): Promise<void> {
  const total = texts.reduce((sum, { size }) => sum + size, 0)
  const isTight = total > maxAtOnce && freeBytes(settings.dataFolder) <= 4 * total
  let portion: T[] = []
  let size = 0
  async function finish(isLast: boolean): Promise<void> {
    if (isTight) {
      try {
        checkpointWal(db)
      } catch (error) {
        // The log may still have free space, so the deletion goes on.
        console.warn('The log of the database could not be emptied:', error)
      }
    }
    await scheduler.runTask(user.id, () => transaction(() => work(portion, isLast)))
    portion = []
    size = 0
  }
  for (const text of texts) {
    if (portion.length === maxTexts || (isTight && portion.length > 0 && size + text.size > maxAtOnce))
      await finish(false)
    portion.push(text)
    size += text.size
  }
  await finish(true)
}

/** Whether the request may use the reserve: it deletes, moves to the trash, signs in or signs out. */
function makesRoom({ method, body, routeOptions: { url = '' } }: FastifyRequest): boolean {
  if (method === 'GET' || method === 'HEAD') return false
  const { isTrashed, action } = (body ?? {}) as { isTrashed?: unknown; action?: unknown }
  return method === 'DELETE' || !!isTrashed || action === 'delete' || roomyRoute.test(url)
}
