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
  disabledCount: number
}

interface UnsentWrites extends LongWait {
  /** The server's last known version for each unsent item. */
  versions: ReadonlyMap<string, number>
}

const reportDelay = 8000
/** The report ends only after this time (ms) without unsent changes, so that it doesn't flicker while typing. */
const endDelay = 5000
const none: LongWait = { count: 0, disabledCount: 0 }
let unsent: UnsentWrites = { ...none, versions: new Map() }

export function createLongWaitDetector(notify: (isLong: boolean) => void) {
  let isLong = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function stop(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function toggle(): void {
    timer = undefined
    isLong = !isLong
    notify(isLong)
  }

  return {
    /** `isCertain`: report at once, since a better connection wouldn't help. */
    onUnsent(isCertain = false): void {
      if (isLong || isCertain) stop()
      if (isLong) return
      if (isCertain) toggle()
      // Without a network, report at once.
      else timer ??= setTimeout(toggle, navigator.onLine === false ? 0 : reportDelay)
    },
    /** Something was sent, but there may be more. */
    onProgress(): void {
      if (!isLong) stop()
    },
    onAllSent(): void {
      if (isLong) timer ??= setTimeout(toggle, endDelay)
      else stop()
    },
    end(): void {
      stop()
      if (isLong) toggle()
    },
    stop,
  }
}

/** Changes on this device that have been unsent for a long time. */
export const longWait = createObservableValue(none)
const detector = createLongWaitDetector((isLong) => longWait.set(isLong ? unsent : none))

/** Call while a user is signed in. Returns a function that stops it. */
export function followLongWait(): () => void {
  function update(): void {
    const before = unsent
    unsent = readUnsent()
    if (hasProgress(before, unsent)) detector.onProgress()
    if (unsent.count === 0) {
      detector.onAllSent()
      return
    }
    detector.onUnsent(unsent.disabledCount > 0)
    const { count, disabledCount } = longWait.get()
    const hasChanged = count !== unsent.count || disabledCount !== unsent.disabledCount
    if (count > 0 && hasChanged) longWait.set(unsent)
  }
  update()
  const stop = subscribeOfflineQueue(update)
  return () => {
    stop()
    detector.end()
  }
}

/** Ends the report at once if everything was sent. Call after the user has started a sync. */
export function endLongWait(): void {
  if (readUnsent().count === 0) detector.end()
}

/** Ignores text in conflict, which the next sync turns into a copy. */
function readUnsent(): UnsentWrites {
  const items = loadOfflineQueue().filter((item) => !isVersionConflictItem(item))
  const versions = new Map([
    ...items.map(({ id, body }) => [id, Number(body?.version ?? 0)] as const),
    ...[...listWaitingSharedNotes()].map((noteId) => [noteId, 0] as const),
  ])
  return { count: versions.size, disabledCount: items.filter(isFeatureDisabledItem).length, versions }
}

/** Whether something was sent, even if the same note has more unsent changes. */
function hasProgress({ versions: before }: UnsentWrites, { versions }: UnsentWrites): boolean {
  return [...before].some(([id, version]) => (versions.get(id) ?? Number.POSITIVE_INFINITY) > version)
}
