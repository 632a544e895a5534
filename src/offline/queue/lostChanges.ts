import { on } from '@/lib/events'
import { dispatchToPage, isOtherPageOpen, pageId } from '../device/page'
import { getOfflineScope } from '../device/scope'
import { changeQueue, type OfflineQueueItem, onLocalQueueChange, payloadKey, queueKey } from './items'

/*
 * All windows share one stored queue, and may overwrite each other's changes when they write it at the same time. So
 * each page remembers its changes for a while, and repeats them if another window has stored the queue without them.
 */

interface Change {
  scope: string
  /** The item before each of this page's last changes; undefined if it didn't exist. */
  earlierItems: (OfflineQueueItem | undefined)[]
  currentItem: OfflineQueueItem | undefined
  changedAt: number
}

const maxChangeAge = 10_000
/** Limits the memory used when a user types offline for hours: each state contains the whole text. */
const maxEarlierItems = 8
/** Wait (ms) before changes are repeated: other windows may have sent and removed an item, and report it just now. */
const checkDelay = 300
const changes = new Map<string, Change>()
let timer: ReturnType<typeof setTimeout> | undefined

export function watchLostChanges(): void {
  onLocalQueueChange(rememberChanges)
  on('sorna:offline-write-ended', (ended) => {
    const currentItem = ended && changes.get(ended.id)?.currentItem
    if (currentItem && payloadKey(currentItem) === ended.payload) changes.delete(ended.id)
  })
  window.addEventListener('storage', ({ key }) => {
    if (key === queueKey()) timer ??= setTimeout(repeatLostChanges, checkDelay + Math.random() * checkDelay)
  })
  window.addEventListener('pagehide', () => timer && repeatLostChanges())
}

function rememberChanges(before: readonly OfflineQueueItem[], after: readonly OfflineQueueItem[], scope: string): void {
  const changedAt = Date.now()
  for (const [id, change] of changes) if (changedAt - change.changedAt > maxChangeAge) changes.delete(id)
  const [old, next] = [before, after].map((items) => new Map(items.map((item) => [item.id, item])))
  for (const id of new Set([...(old?.keys() ?? []), ...(next?.keys() ?? [])])) {
    const [earlier, currentItem] = [old?.get(id), next?.get(id)]
    if (earlier === currentItem) continue
    const earlierItems = [...(changes.get(id)?.earlierItems ?? []), earlier].slice(-maxEarlierItems)
    changes.set(id, { scope, earlierItems, currentItem, changedAt })
    const writer = earlier?.page
    if (!earlier || currentItem || writer === pageId || !isOtherPageOpen(writer)) continue
    dispatchToPage(writer, 'sorna:offline-write-ended', { id, payload: payloadKey(earlier) })
  }
}

function repeatLostChanges(): void {
  clearTimeout(timer)
  timer = undefined
  const scope = getOfflineScope()
  changeQueue((items) => withLostChanges(items, scope), scope)
}

/** Returns null if no change was lost. */
function withLostChanges(items: readonly OfflineQueueItem[], scope: string): OfflineQueueItem[] | null {
  const keyOf = (item: OfflineQueueItem | undefined) => item && payloadKey(item)
  let next: OfflineQueueItem[] | null = null
  for (const [id, { earlierItems, currentItem, ...change }] of changes) {
    if (change.scope !== scope || Date.now() - change.changedAt > maxChangeAge) continue
    const stored = items.find((item) => item.id === id)
    const key = keyOf(stored)
    // Another window may have changed it further.
    const isLost = key !== keyOf(currentItem) && (!stored || earlierItems.some((earlier) => keyOf(earlier) === key))
    if (!isLost) continue
    next ??= [...items]
    const index = next.findIndex((item) => item.id === id)
    if (index !== -1) next.splice(index, 1, ...(currentItem ? [currentItem] : []))
    else if (currentItem) {
      const laterIndex = next.findIndex(({ enqueuedAt }) => enqueuedAt > currentItem.enqueuedAt)
      next.splice(laterIndex === -1 ? next.length : laterIndex, 0, currentItem)
    }
  }
  return next
}
