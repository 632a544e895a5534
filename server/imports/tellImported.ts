import { spaceValue } from '../notes/tree'
import type { Services } from '../services'
import type { Thing } from '../types'

type Realtime = Services['realtime']

const tellDelay = 2000
const waiting = new WeakMap<Realtime, Map<string, boolean>>()

/**
 * An import comes in many lists, and each would have all pages load their folders again: the first is told at once, those
 * right after it together.
 */
export function tellImported(realtime: Realtime, space: Thing): void {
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
    if (hasMore) tellImported(realtime, space)
  }, tellDelay).unref()
}
