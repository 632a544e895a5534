import { spaceIdOf } from '../notes/tree'
import type { Services } from '../services'
import type { Resource } from '../types'

type ImportServices = Pick<Services, 'db' | 'realtime'>

/** Milliseconds. */
const firstDelay = 2000
const longestDelay = 8000
/** For each space: whether another import has ended since the last notification. */
const pendingNotifications = new WeakMap<ImportServices['realtime'], Map<string, boolean>>()

/** Long imports arrive in many requests: the first one notifies at once, later ones are combined, up to 8 seconds. */
export function notifyImported(services: ImportServices, space: Resource, delay = firstDelay): void {
  const { db, realtime } = services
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
    // The server may have stopped or restarted in the meantime.
    if (hasMore && db.open) notifyImported(services, space, Math.min(2 * delay, longestDelay))
  }, delay).unref()
}
