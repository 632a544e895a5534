import { spaceValue } from '../notes/tree'
import type { Services } from '../services'
import type { Resource } from '../types'

type Realtime = Services['realtime']

const firstDelay = 2000
const longestDelay = 8000
const waiting = new WeakMap<Realtime, Map<string, boolean>>()

/**
 * An import comes in many lists, and each would have all pages load their folders again: the first is told at once, those
 * right after it together, and the longer it goes on, the more of them. The page that imports loads its own at the end.
 */
export function notifyImported(realtime: Realtime, space: Resource, delay = firstDelay): void {
  const spaces = waiting.get(realtime) ?? new Map<string, boolean>()
  waiting.set(realtime, spaces)
  const key = spaceValue(space)
  if (spaces.has(key)) {
    spaces.set(key, true)
    return
  }
  spaces.set(key, false)
  realtime.publishNotesImported(space, 'notes-imported')
  setTimeout(() => {
    const hasMore = spaces.get(key)
    spaces.delete(key)
    if (hasMore) notifyImported(realtime, space, Math.min(2 * delay, longestDelay))
  }, delay).unref()
}
