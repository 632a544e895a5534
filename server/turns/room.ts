import type { Socket } from 'node:net'
import { getHeapStatistics } from 'node:v8'
import { clamp } from '@/lib/clamp'

/** Something long that comes or goes: a request's body, or an answer. */
interface Load {
  who: string
  size: number
  socket: Pick<Socket, 'bytesRead' | 'bytesWritten' | 'destroy'>
  /** It has arrived, and its answer isn't there yet: nobody else can hurry that. */
  isWorkedOn(): boolean
  /** Until it has its place. */
  begin?(): void
  /** How far it was, and when. */
  moved: number
  since: number
}

type Arriving = Pick<Load, 'who' | 'size' | 'socket' | 'isWorkedOn'>

export type Room = ReturnType<typeof createRoom>

/** Bytes of one account at once. */
const maxOfOne = 64 * 2 ** 20
/** A request takes up to a dozen times its own length while it is read, stored and answered. */
const share = 12
const lookEvery = 1000
/** While others wait, a load has to move so many bytes in that time: the worst line that anybody works on brings more. */
const patience = 20_000
const minMoved = 50_000

/** Of the memory that the server has. */
const roomOfServer = () => clamp(getHeapStatistics().heap_size_limit / share, 2 ** 26, 2 ** 29)

/**
 * What all have on the way: each account has its limit, and all together have theirs, or a few dozen of them would end the
 * server. Beyond it, whoever holds most waits first, and what stands still loses its place.
 */
export function createRoom(most = roomOfServer()) {
  const loads = new Set<Load>()
  const held = new Map<string, number>()
  const waiting = new Map<string, Load[]>()
  let total = 0
  let watch: NodeJS.Timeout | undefined

  const heldBy = (who: string) => held.get(who) ?? 0

  function hold(load: Load): void {
    loads.add(load)
    held.set(load.who, heldBy(load.who) + load.size)
    total += load.size
    load.moved = load.socket.bytesRead + load.socket.bytesWritten
    load.since = performance.now()
  }

  /** Begins at once, or when there is room. Answers with what ends it. */
  function enter(arriving: Arriving, begin: () => void): () => void {
    const load: Load = { ...arriving, begin, moved: 0, since: 0 }
    const own = waiting.get(load.who) ?? []
    waiting.set(load.who, own)
    own.push(load)
    letIn()
    return () => leave(load)
  }

  /** An answer is there already. */
  function count(leaving: Arriving): () => void {
    const load: Load = { ...leaving, moved: 0, since: 0 }
    hold(load)
    return () => leave(load)
  }

  function leave(load: Load): void {
    const own = waiting.get(load.who)
    if (own?.includes(load)) {
      own.splice(own.indexOf(load), 1)
      if (own.length === 0) waiting.delete(load.who)
    }
    if (loads.delete(load)) {
      const left = heldBy(load.who) - load.size
      if (left > 0) held.set(load.who, left)
      else held.delete(load.who)
      total -= load.size
    }
    letIn()
  }

  /** The first in line of whoever holds least. */
  function nextIn(): Load | undefined {
    let next: Load | undefined
    for (const [first] of waiting.values()) {
      if (!first) continue
      const own = heldBy(first.who)
      const hasRoom = own === 0 || own + first.size <= maxOfOne
      if (hasRoom && (!next || own < heldBy(next.who))) next = first
    }
    return next && (total === 0 || total + next.size <= most) ? next : undefined
  }

  function letIn(): void {
    for (let next = nextIn(); next; next = nextIn()) {
      const own = waiting.get(next.who) as Load[]
      own.shift()
      if (own.length === 0) waiting.delete(next.who)
      hold(next)
      const { begin } = next
      next.begin = undefined
      begin?.()
    }
    if (waiting.size === 0) {
      clearInterval(watch)
      watch = undefined
    } else watch ??= setInterval(dropStanding, lookEvery).unref()
  }

  /** Its page sends it again, or asks again. */
  function dropStanding(): void {
    const now = performance.now()
    for (const load of loads) {
      const moved = load.socket.bytesRead + load.socket.bytesWritten
      if (load.isWorkedOn() || moved - load.moved >= minMoved) Object.assign(load, { moved, since: now })
      else if (now - load.since > patience) load.socket.destroy()
    }
  }

  return {
    enter,
    count,
    waitingOf: (who: string) => waiting.get(who)?.length ?? 0,
    heldBy,
    /** Twice as much as there should be: no long answer more. */
    isCrammed: (size: number) => total + size > 2 * most && total > 0,
  }
}
