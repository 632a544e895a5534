import { randomBytes } from 'node:crypto'
import { rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { finished } from 'node:stream'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { Scheduler } from '../scheduling/scheduler'
import type { Database, Principal, Settings, Transaction } from '../types'
import { checkpointWal } from './db'
import { freeBytes } from './freeBytes'

export interface DeletionServices {
  db: Database
  transaction: Transaction
  scheduler: Scheduler
  settings: Settings
}

/** Bytes. */
const maxReserveSize = 8 * 2 ** 20
/** Bytes that the file system needs in addition to the file's content. */
const margin = 128 * 2 ** 10
/** Database pages that are released at once: 8 MB, which is too fast to delay requests. */
const pagesPerVacuum = 2000
/** Bytes of text per transaction on a tight disk. */
const maxTransactionSize = 2 ** 20
const maxTexts = 100
/** Routes that may use the reserve, in addition to those with the method DELETE. */
const reserveRoutes = /\/auth\/(?:login|logout|2fa\/verify)$|[/-](?:delete|cleanup|empty|remove|undo)(?:[/-]|$)/

/**
 * Deleting needs disk space, too, for the database's write-ahead log. A reserve file of up to 8 MB is therefore removed
 * while a request deletes or signs in on a full disk, and written again afterwards.
 *
 * This function removes it for the start of the server. Call before the database is opened.
 */
export function releaseDiskReserve(folder: string): { size: number } {
  const size = sizeOf(reservePath(folder))
  if (size > 0 && freeBytes(folder) < maxReserveSize) rmSync(reservePath(folder))
  return { size }
}

const reservePath = (folder: string) => join(folder, 'reserve')

/** 0 if the file doesn't exist. */
const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0

/** Maintains the reserve while the server runs. `initial`: the result of `releaseDiskReserve`. */
export function manageDiskReserve(app: FastifyInstance, db: Database, folder: string, initial: { size: number }): void {
  const path = reservePath(folder)
  /** Size to restore after the reserve was used. */
  let targetSize = initial.size
  let currentSize = sizeOf(path)
  let requestsUsingReserve = 0

  function removeReserve(): void {
    rmSync(path, { force: true })
    currentSize = 0
  }

  /** Writes the reserve in its former size. It only grows to half of the free space, so that others can write. */
  function writeReserve(): void {
    const available = freeBytes(folder) + currentSize - margin
    const size = Math.min(maxReserveSize, Math.max(Math.floor(available / 2), Math.min(targetSize, available)))
    if (size <= currentSize) return
    try {
      // Random bytes, since some file systems allocate nothing for zeros.
      writeFileSync(path, randomBytes(size), { mode: 0o600 })
      currentSize = size
      targetSize = Math.max(targetSize, size)
    } catch (error) {
      removeReserve()
      console.warn('No space could be kept for deleting:', error)
    }
  }

  function shrinkDatabase(): void {
    try {
      db.pragma(`incremental_vacuum(${pagesPerVacuum})`)
      checkpointWal(db)
    } catch (error) {
      console.warn('The disk is full, and the database could not get smaller:', error)
    }
  }

  if (currentSize < initial.size) shrinkDatabase()
  writeReserve()
  app.addHook('preHandler', async (request, reply) => {
    if (!canUseReserve(request)) {
      if (requestsUsingReserve === 0 || request.method === 'GET' || freeBytes(folder) >= targetSize) return
      // Other writes would fill the space that was released for a deletion.
      throw Object.assign(new Error('The disk is full.'), { code: 'ENOSPC' })
    }
    const isFull = freeBytes(folder) < maxReserveSize
    if (!isFull && currentSize === maxReserveSize) return
    if (isFull) removeReserve()
    requestsUsingReserve += 1
    // Also runs if the client disconnects.
    finished(reply.raw, () => {
      requestsUsingReserve -= 1
      if (requestsUsingReserve > 0 || !db.open) return
      shrinkDatabase()
      writeReserve()
    })
  })
}

/**
 * Deletes texts in portions, each in a transaction of its own. Deleting, also into the trash, writes about as much as
 * the texts contain: a full disk has no space for all of it in one transaction, and other users would have to wait.
 * `work` has to check whether each text still has to be deleted, since others may change it between the portions.
 */
export async function deleteTexts<T extends { size: number }>(
  { db, transaction, scheduler, settings }: DeletionServices,
  user: Pick<Principal, 'id'>,
  texts: readonly T[],
  work: (portion: readonly T[], isLast: boolean) => void,
): Promise<void> {
  const total = texts.reduce((sum, { size }) => sum + size, 0)
  const isDiskTight = total > maxTransactionSize && freeBytes(settings.dataFolder) <= 4 * total
  let portion: T[] = []
  let size = 0
  async function deletePortion(isLast: boolean): Promise<void> {
    if (isDiskTight) {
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
    if (portion.length === maxTexts || (isDiskTight && portion.length > 0 && size + text.size > maxTransactionSize))
      await deletePortion(false)
    portion.push(text)
    size += text.size
  }
  await deletePortion(true)
}

function canUseReserve({ method, body, routeOptions: { url = '' } }: FastifyRequest): boolean {
  if (method === 'GET' || method === 'HEAD') return false
  const { isTrashed, action } = (body ?? {}) as { isTrashed?: unknown; action?: unknown }
  return method === 'DELETE' || !!isTrashed || action === 'delete' || reserveRoutes.test(url)
}
