import { randomBytes } from 'node:crypto'
import { rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { finished } from 'node:stream'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { Scheduler } from '../scheduling/scheduler'
import type { Database, Principal, Settings, Transaction } from '../types'
import { checkpointWal } from './db'
import { freeBytes } from './freeBytes'

/** What deletes texts needs of the server. */
export interface TextRemoval {
  db: Database
  transaction: Transaction
  turns: Scheduler
  settings: Settings
}

const maxKept = 8 * 2 ** 20
/** Files take a little more than their content. */
const margin = 128 * 2 ** 10
/** Pages that leave the database at once: 8 MB, which nobody notices. */
const pagesAtOnce = 2000
/** Of texts that go, in bytes. */
const maxAtOnce = 2 ** 20
const maxTexts = 100
/** Requests that delete without being called with DELETE say so in their address. */
const roomyRoute = /\/auth\/(?:login|logout|2fa\/verify)$|[/-](?:delete|cleanup|empty|remove|undo)(?:[/-]|$)/

/**
 * Deleting needs space, too: the database writes down what it does. On a full disk nobody could make room, so a few
 * megabytes are kept, and lent to whoever deletes or signs in. The start of the server is lent them here, before
 * anything is opened.
 */
export function lendDiskReserve(folder: string): { size: number } {
  const size = sizeOf(pathOf(folder))
  if (size > 0 && freeBytes(folder) < maxKept) rmSync(pathOf(folder))
  return { size }
}

const pathOf = (folder: string) => join(folder, 'reserve')

/** 0 for what isn't there. */
const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0

/** `before`: what the start was lent. */
export function keepDiskReserve(app: FastifyInstance, db: Database, folder: string, before: { size: number }): void {
  const path = pathOf(folder)
  /** What has to be there again once it comes back. */
  let wanted = before.size
  let kept = sizeOf(path)
  let borrowed = 0

  function lend(): void {
    rmSync(path, { force: true })
    kept = 0
  }

  /** As much as before, and of what is free beyond that never more than half: writing has to go on as well. */
  function fill(): void {
    const left = freeBytes(folder) + kept - margin
    const size = Math.min(maxKept, Math.max(Math.floor(left / 2), Math.min(wanted, left)))
    if (size <= kept) return
    try {
      // Random, since some disks store blanks nowhere.
      writeFileSync(path, randomBytes(size), { mode: 0o600 })
      kept = size
      wanted = Math.max(wanted, size)
    } catch (error) {
      lend()
      console.warn('No space could be kept for deleting:', error)
    }
  }

  /** What was deleted goes back to the disk. */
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
      // What everybody else has been waiting to save would use it up in this moment.
      throw Object.assign(new Error('The disk is full.'), { code: 'ENOSPC' })
    }
    const isFull = freeBytes(folder) < maxKept
    if (!isFull && kept === maxKept) return
    if (isFull) lend()
    borrowed += 1
    // Also when whoever asked has left in the middle.
    finished(reply.raw, () => {
      borrowed -= 1
      if (borrowed > 0 || !db.open) return
      giveBack()
      fill()
    })
  })
}

/**
 * Who deletes texts, into the trash or for good, has the database write down about as much as they hold. A full disk has no
 * room for all of it together, and everybody else would wait for the end: `work` gets them a portion at a time, each in a
 * transaction of its own, and has to look whether they are still to go.
 */
export async function deleteTexts<T extends { size: number }>(
  { db, transaction, turns, settings }: TextRemoval,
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
        // It may still have room of its own.
        console.warn('The log of the database could not be emptied:', error)
      }
    }
    await turns.inTurn(user.id, () => transaction(() => work(portion, isLast)))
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

/** Whoever deletes, into the trash or for good, and whoever signs in to do so, or out again. */
function makesRoom({ method, body, routeOptions: { url = '' } }: FastifyRequest): boolean {
  if (method === 'GET' || method === 'HEAD') return false
  const { isTrashed, action } = (body ?? {}) as { isTrashed?: unknown; action?: unknown }
  return method === 'DELETE' || !!isTrashed || action === 'delete' || roomyRoute.test(url)
}
