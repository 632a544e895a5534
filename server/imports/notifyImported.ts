import { spaceIdOf } from '../notes/tree'
import type { Services } from '../services'
import type { Resource } from '../types'

type Realtime = Services['realtime']

/** Milliseconds. */
const firstDelay = 2000
const longestDelay = 8000
/** For each space: whether another import has ended since the last notification. */
const pendingNotifications = new WeakMap<Realtime, Map<string, boolean>>()

/** Long imports arrive in many requests: the first one notifies at once, later ones are combined, up to 8 seconds. */
export function notifyImported(realtime: Realtime, space: Resource, delay = firstDelay): void {
  const spaces = pendingNotifications.get(realtime) ?? new Map<string, boolean>()
  pendingNotifications.set(realtime, spaces)
  const key = spaceIdOf(space)
  if (spaces.has(key)) {
    spaces.set(key, true)
    return
  }
  spaces.set(key, false)
  realtime.publishTreeChanged(space, 'notes-imported')
  setTimeout(() => {
    const hasMore = spaces.get(key)
    spaces.delete(key)
    if (hasMore) notifyImported(realtime, space, Math.min(2 * delay, longestDelay))
  }, delay).unref()
}
