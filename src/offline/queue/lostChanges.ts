import { on } from '@/lib/events'
import { dispatchToPage, isOtherPageOpen, pageId } from '../device/page'
import { getOfflineScope } from '../device/scope'
import { changeQueue, type OfflineQueueItem, onOwnChange, payloadKey, queueKey } from './items'

/*
 * All windows share one stored queue, and may overwrite each other's changes when they write it at the same time. So
 * each page remembers its changes for a while, and repeats them if another window has stored the queue without them.
 */

interface Change {
  scope: string
  /** The item before each of this page's last changes; undefined if it didn't exist. */
  past: (OfflineQueueItem | undefined)[]
  now: OfflineQueueItem | undefined
  changedAt: number
}

const keptFor = 10_000
/** Limits the memory used when a user types offline for hours: each state contains the whole text. */
const maxPast = 8
/** After this time (ms), windows have reported the writes that they have completed. */
const checkDelay = 300
const changes = new Map<string, Change>()
let timer: ReturnType<typeof setTimeout> | undefined

export function watchLostChanges(): void {
  onOwnChange(remember)
  on('sorna:offline-write-ended', (ended) => {
    const now = ended && changes.get(ended.id)?.now
    if (now && payloadKey(now) === ended.payload) changes.delete(ended.id)
  })
  window.addEventListener('storage', ({ key }) => {
    if (key === queueKey()) timer ??= setTimeout(makeAgain, checkDelay + Math.random() * checkDelay)
  })
  window.addEventListener('pagehide', () => timer && makeAgain())
}

function remember(before: readonly OfflineQueueItem[], after: readonly OfflineQueueItem[], scope: string): void {
  const changedAt = Date.now()
  for (const [id, change] of changes) if (changedAt - change.changedAt > keptFor) changes.delete(id)
  const [old, next] = [before, after].map((items) => new Map(items.map((item) => [item.id, item])))
  for (const id of new Set([...(old?.keys() ?? []), ...(next?.keys() ?? [])])) {
    const [earlier, now] = [old?.get(id), next?.get(id)]
    if (earlier === now) continue
    const past = [...(changes.get(id)?.past ?? []), earlier].slice(-maxPast)
    changes.set(id, { scope, past, now, changedAt })
    const writer = earlier?.page
    if (!earlier || now || writer === pageId || !isOtherPageOpen(writer)) continue
    dispatchToPage(writer, 'sorna:offline-write-ended', { id, payload: payloadKey(earlier) })
  }
}

function makeAgain(): void {
  clearTimeout(timer)
  timer = undefined
  const scope = getOfflineScope()
  changeQueue((items) => withLostChanges(items, scope), scope)
}

/** Returns null if no change was lost. */
function withLostChanges(items: readonly OfflineQueueItem[], scope: string): OfflineQueueItem[] | null {
  const keyOf = (item: OfflineQueueItem | undefined) => item && payloadKey(item)
  let next: OfflineQueueItem[] | null = null
  for (const [id, { past, now, ...change }] of changes) {
    if (change.scope !== scope || Date.now() - change.changedAt > keptFor) continue
    const stored = items.find((item) => item.id === id)
    const key = keyOf(stored)
    // Another window may have changed it further.
    const isLost = key !== keyOf(now) && (!stored || past.some((earlier) => keyOf(earlier) === key))
    if (!isLost) continue
    next ??= [...items]
    const at = next.findIndex((item) => item.id === id)
    if (at !== -1) next.splice(at, 1, ...(now ? [now] : []))
    else if (now) {
      const later = next.findIndex(({ enqueuedAt }) => enqueuedAt > now.enqueuedAt)
      next.splice(later === -1 ? next.length : later, 0, now)
    }
  }
  return next
}
