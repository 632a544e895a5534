import { createObservableValue } from '@/lib/observableValue'
import { isFeatureDisabledItem, isVersionConflictItem, loadOfflineQueue, subscribeOfflineQueue } from '../queue/items'
import { listWaitingSharedNotes } from '../shared/sharedNotes'

/*
 * On a bad line, many a write arrives only at the second try, a moment later: that isn't worth a word. It is once nothing
 * has got through for a while. Then it stays said until everything has arrived and nothing new waits.
 */

interface LongWait {
  /** How many writes there are. 0: nothing is to be said. */
  count: number
  /** Those of them that wait until notes are switched on again. */
  switchedOffCount: number
}

interface Waiting extends LongWait {
  /** By what waits, the version that the server was last known to have. */
  versions: ReadonlyMap<string, number>
}

const patience = 8000
/** Who writes on over the same line will soon have something waiting again. */
const restDelay = 5000
const none: LongWait = { count: 0, switchedOffCount: 0 }
let waiting: Waiting = { ...none, versions: new Map() }

/** Tells when a wait has become long, and when it is over. */
export function createLongWaitDetector(tell: (isLong: boolean) => void) {
  let isLong = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function stop(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function turn(): void {
    timer = undefined
    isLong = !isLong
    tell(isLong)
  }

  return {
    /** `isCertain`: no better line would help. */
    waits(isCertain = false): void {
      if (isLong || isCertain) stop()
      if (isLong) return
      if (isCertain) turn()
      // Without a network, nothing else can be expected.
      else timer ??= setTimeout(turn, navigator.onLine === false ? 0 : patience)
    },
    /** Something has got through, and more may wait. */
    moves(): void {
      if (!isLong) stop()
    },
    arrives(): void {
      if (isLong) timer ??= setTimeout(turn, restDelay)
      else stop()
    },
    /** The wait is over without a rest. */
    end(): void {
      stop()
      if (isLong) turn()
    },
    stop,
  }
}

/** What has waited for long on this device. */
export const longWait = createObservableValue(none)
const wait = createLongWaitDetector((isLong) => longWait.set(isLong ? waiting : none))

/** For as long as somebody is signed in. */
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

/** For whoever was asked to send everything: nobody has to wait for the good news. */
export function endLongWait(): void {
  if (readWaiting().count === 0) wait.end()
}

/** Text in conflict counts for nothing: the next run makes a copy of it. */
function readWaiting(): Waiting {
  const items = loadOfflineQueue().filter((item) => !isVersionConflictItem(item))
  const versions = new Map([
    ...items.map(({ id, body }) => [id, Number(body?.version ?? 0)] as const),
    ...[...listWaitingSharedNotes()].map((noteId) => [noteId, 0] as const),
  ])
  return { count: versions.size, switchedOffCount: items.filter(isFeatureDisabledItem).length, versions }
}

/** Something has arrived, though more of the same note may wait. */
function getsThrough({ versions: before }: Waiting, { versions }: Waiting): boolean {
  return [...before].some(([id, version]) => (versions.get(id) ?? Number.POSITIVE_INFINITY) > version)
}
