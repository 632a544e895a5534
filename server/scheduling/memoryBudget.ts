import { AsyncLocalStorage } from 'node:async_hooks'
import { getHeapStatistics } from 'node:v8'
import { clamp } from '@/lib/clamp'

/** What a long request takes of the server's memory. */
export interface MemoryReservation {
  /** Holds it until this has ended, too, whether or not anybody still waits for an answer. */
  until(work: Promise<unknown>): void
  /** Nothing has begun, or will. */
  end(): void
}

interface Waiting {
  who: string
  size: number
  begin(place: MemoryReservation): void
}

export type MemoryBudget = ReturnType<typeof createMemoryBudget>

/** Bytes of one account at once. */
const maxOfOne = 64 * 2 ** 20
/** A request takes up to a dozen times its own length while it is read, stored and answered. */
const share = 12

/** Of the memory that the server has. */
const roomOfServer = () => clamp(getHeapStatistics().heap_size_limit / share, 2 ** 26, 2 ** 29)

/** The place of the request that is being worked on, for work that goes on after its answer. */
export const currentReservation = new AsyncLocalStorage<MemoryReservation>()

/**
 * Long requests that have arrived whole, and are worked on: each account has its limit, and all together have theirs, or a few
 * dozen of them would end the server. Beyond it, whoever holds most waits first.
 */
export function createMemoryBudget(most = roomOfServer()) {
  const held = new Map<string, number>()
  const waiting = new Map<string, Waiting[]>()
  let total = 0

  const heldBy = (who: string) => held.get(who) ?? 0

  function hold(who: string, size: number): void {
    if (heldBy(who) + size > 0) held.set(who, heldBy(who) + size)
    else held.delete(who)
    total += size
  }

  function enter(who: string, size: number): Promise<MemoryReservation> {
    return new Promise((begin) => {
      waiting.set(who, [...(waiting.get(who) ?? []), { who, size, begin }])
      letIn()
    })
  }

  /** The first in line of whoever holds least. */
  function nextIn(): Waiting | undefined {
    let next: Waiting | undefined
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
      const { who, size, begin } = next
      const others = (waiting.get(who) ?? []).slice(1)
      if (others.length > 0) waiting.set(who, others)
      else waiting.delete(who)
      hold(who, size)
      begin(placeFor(who, size))
    }
  }

  function placeFor(who: string, size: number): MemoryReservation {
    let unfinished = 0
    let isHeld = true
    function end(): void {
      if (!isHeld || unfinished > 0) return
      isHeld = false
      hold(who, -size)
      letIn()
    }
    return {
      end,
      until(work) {
        unfinished += 1
        const finish = () => {
          unfinished -= 1
          end()
        }
        work.then(finish, finish)
      },
    }
  }

  return { enter, waitingOf: (who: string) => waiting.get(who)?.length ?? 0 }
}
