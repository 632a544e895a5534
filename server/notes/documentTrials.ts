import * as Y from 'yjs'
import type { YjsRefusal } from '@/api/realtime'
import { createWorkQueue, TookTooLongError } from '../scheduling/workQueue'
import { originOf, sharedTextOf } from './documentStore'

/*
 * A Yjs update of a few kilobytes can take minutes to apply, because each character searches its position among
 * concurrent insertions. Unless an update is certainly fast, it is therefore tested in a worker thread first.
 */

/** Milliseconds. */
const maxTestTime = 1000
/** Stricter, since a document is loaded often. Even after years of editing, loading takes a tenth of this. */
const maxLoadTime = 300
/** Documents below these sizes, in bytes and in structs, load in less than a tenth of `maxLoadTime`. */
const maxLightSize = 256 * 2 ** 10
const maxLightParts = 500
/** Limits of ordinary edits, in bytes and in structs: typing, pasting, replacing a word in several places. */
const maxQuickSize = 16 * 2 ** 10
const maxQuickParts = 20
/** Maximum number of concurrent items at the position of an insertion. */
const maxConcurrent = 50

const runInWorker = createWorkQueue<{ updates: readonly Uint8Array[]; change?: Uint8Array }>(
  new URL('./documentTrialStart.mjs', import.meta.url),
  maxTestTime,
)

/** Returns why the document that consists of `updates` refuses the change, or undefined. */
export async function tryChange(updates: readonly Uint8Array[], change: Uint8Array): Promise<YjsRefusal | undefined> {
  try {
    return (await runInWorker({ updates, change })) as YjsRefusal | undefined
  } catch (error) {
    if (error instanceof TookTooLongError) return 'too_large'
    throw error
  }
}

export async function takesTooLongToLoad(updates: readonly Uint8Array[]): Promise<boolean> {
  try {
    return ((await runInWorker({ updates })) as number) > maxLoadTime
  } catch (error) {
    if (error instanceof TookTooLongError) return true
    throw error
  }
}

/** Whether a document is certainly fast to load. false: unknown. */
export function isFastToLoad(updates: readonly Uint8Array[]): boolean {
  if (updates.reduce((size, { length }) => size + length, 0) > maxLightSize) return false
  return updates.reduce((count, update) => count + countParts(update), 0) <= maxLightParts
}

function countParts(update: Uint8Array): number {
  const decoded = decode(update)
  return decoded ? decoded.structs.length + deletedRangesOf(decoded).length : Number.POSITIVE_INFINITY
}

function decode(update: Uint8Array): ReturnType<typeof Y.decodeUpdate> | null {
  try {
    return Y.decodeUpdate(update)
  } catch {
    return null
  }
}

const deletedRangesOf = ({ ds }: ReturnType<typeof Y.decodeUpdate>) =>
  [...ds.clients].flatMap(([client, ranges]) => ranges.map(({ clock, len }) => ({ client, clock, len })))

/** Whether an update is certainly valid and fast to apply: a small text change with few concurrent insertions. */
export function isFastToApply(doc: Y.Doc, update: Uint8Array): boolean {
  const decoded = update.length <= maxQuickSize ? decode(update) : null
  if (!decoded) return false
  const { structs } = decoded
  const deletedRanges = deletedRangesOf(decoded)
  const isKnown = (client: number, end: number) => end <= Y.getState(doc.store, client)
  return (
    structs.length + deletedRanges.length <= maxQuickParts &&
    deletedRanges.every((range) => isKnown(range.client, range.clock + range.len) && !deletesOrigin(doc, range)) &&
    structs.every(
      (struct, index) =>
        struct instanceof Y.Item &&
        // The structs of one client are contiguous, so only the first needs a check.
        (struct.id.client === structs[index - 1]?.id.client || isKnown(struct.id.client, struct.id.clock)) &&
        hasFewConcurrentItems(doc, struct),
    )
  )
}

function deletesOrigin(doc: Y.Doc, { client, clock, len }: { client: number; clock: number; len: number }): boolean {
  const origin = originOf(doc)._start?.id
  return origin?.client === client && clock <= origin.clock && origin.clock < clock + len
}

function hasFewConcurrentItems(doc: Y.Doc, { content, parent, origin, rightOrigin }: Y.Item): boolean {
  const text = sharedTextOf(doc)
  const itemAt = (id: Y.ID | null) => {
    const found = id && id.clock < Y.getState(doc.store, id.client) ? Y.getItem(doc.store, id) : null
    return found instanceof Y.Item && found.parent === text ? found : null
  }
  const [left, right] = [itemAt(origin), itemAt(rightOrigin)]
  const isInText =
    origin || rightOrigin ? !!origin === !!left && !!rightOrigin === !!right : (parent as unknown) === 'content'
  if (!(content instanceof Y.ContentString) || !isInText) return false
  if (left && left === right) return true
  let next = left ? left.right : text._start
  for (let count = 0; next && next !== right; count += 1) {
    if (count === maxConcurrent) return false
    next = next.right
  }
  return true
}
