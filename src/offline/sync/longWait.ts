import { createObservableValue } from '@/lib/observableValue'
import { isFeatureDisabledItem, isVersionConflictItem, loadOfflineQueue, subscribeOfflineQueue } from '../queue/items'
import { listWaitingSharedNotes } from '../shared/sharedNotes'

/*
 * Reports unsent changes only if nothing could be sent for a while, since on a bad connection the second attempt often
 * succeeds. The report stays until everything was sent and nothing new is queued.
 */

interface LongWait {
  /** Number of unsent writes; 0 if there is nothing to report. */
  count: number
  /** Number of writes that can't be sent until notes are enabled again. */
  switchedOffCount: number
}

interface Waiting extends LongWait {
  /** The server's last known version for each unsent item. */
  versions: ReadonlyMap<string, number>
}

const patience = 8000
/** The report ends only after this time (ms) without unsent changes, so that it doesn't flicker while typing. */
const restDelay = 5000
const none: LongWait = { count: 0, switchedOffCount: 0 }
let waiting: Waiting = { ...none, versions: new Map() }

/** Calls `notify` when a wait has become long, and when it is over. */
export function createLongWaitDetector(notify: (isLong: boolean) => void) {
  let isLong = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function stop(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function turn(): void {
    timer = undefined
    isLong = !isLong
    notify(isLong)
  }

  return {
    /** `isCertain`: report at once, since a better connection wouldn't help. */
    waits(isCertain = false): void {
      if (isLong || isCertain) stop()
      if (isLong) return
      if (isCertain) turn()
      // Without a network, report at once.
      else timer ??= setTimeout(turn, navigator.onLine === false ? 0 : patience)
    },
    /** Something was sent, but there may be more. */
    moves(): void {
      if (!isLong) stop()
    },
    arrives(): void {
      if (isLong) timer ??= setTimeout(turn, restDelay)
      else stop()
    },
    /** Ends the report at once. */
    end(): void {
      stop()
      if (isLong) turn()
    },
    stop,
  }
}

/** Changes on this device that have been unsent for a long time. */
export const longWait = createObservableValue(none)
const wait = createLongWaitDetector((isLong) => longWait.set(isLong ? waiting : none))

/** Call while a user is signed in. Returns a function that stops it. */
export function followLongWait(): () => void {
  function look(): void {
    const before = waiting
    waiting = readWaiting()
    if (getsThrough(before, waiting)) wait.moves()
    if (waiting.count === 0) {
      wait.arrives()
      return
    }
    wait.waits(waiting.switchedOffCount > 0)
    const { count, switchedOffCount } = longWait.get()
    const isNews = count !== waiting.count || switchedOffCount !== waiting.switchedOffCount
    if (count > 0 && isNews) longWait.set(waiting)
  }
  look()
  const stop = subscribeOfflineQueue(look)
  return () => {
    stop()
    wait.end()
  }
}

/** Ends the report at once if everything was sent. Call after the user has started a sync. */
export function endLongWait(): void {
  if (readWaiting().count === 0) wait.end()
}

/** Ignores text in conflict, which the next sync turns into a copy. */
function readWaiting(): Waiting {
  const items = loadOfflineQueue().filter((item) => !isVersionConflictItem(item))
  const versions = new Map([
    ...items.map(({ id, body }) => [id, Number(body?.version ?? 0)] as const),
    ...[...listWaitingSharedNotes()].map((noteId) => [noteId, 0] as const),
  ])
  return { count: versions.size, switchedOffCount: items.filter(isFeatureDisabledItem).length, versions }
}

/** Whether something was sent, even if the same note has more unsent changes. */
function getsThrough({ versions: before }: Waiting, { versions }: Waiting): boolean {
  return [...before].some(([id, version]) => (versions.get(id) ?? Number.POSITIVE_INFINITY) > version)
}
