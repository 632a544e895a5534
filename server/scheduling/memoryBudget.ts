import { AsyncLocalStorage } from 'node:async_hooks'
import { getHeapStatistics } from 'node:v8'
import { clamp } from '@/lib/clamp'

export interface MemoryReservation {
  /** Keeps the reservation until `work` has settled, even if the client disconnects. */
  holdUntil(work: Promise<unknown>): void
  /** Releases the memory, unless work is still running. */
  release(): void
}

interface Waiting {
  client: string
  size: number
  begin(reservation: MemoryReservation): void
}

/** Bytes of one client. */
const maxOfOne = 64 * 2 ** 20
/** Parsing, storing and answering a request takes up to twelve times its length. */
const memoryFactor = 12

const defaultBudget = () => clamp(getHeapStatistics().heap_size_limit / memoryFactor, 2 ** 26, 2 ** 29)

/** The reservation of the current request, for work that continues after its response. */
export const currentReservation = new AsyncLocalStorage<MemoryReservation>()

/**
 * Limits the bytes of all large requests that are processed at the same time, for each client and in total: a few dozen
 * could otherwise exhaust the heap. Clients with the smallest reservations go first.
 */
export function createMemoryBudget(most = defaultBudget()) {
  const held = new Map<string, number>()
  const waiting = new Map<string, Waiting[]>()
  let total = 0

  const heldBy = (client: string) => held.get(client) ?? 0

  function hold(client: string, size: number): void {
    if (heldBy(client) + size > 0) held.set(client, heldBy(client) + size)
    else held.delete(client)
    total += size
  }

  function reserve(client: string, size: number): Promise<MemoryReservation> {
    return new Promise((begin) => {
      waiting.set(client, [...(waiting.get(client) ?? []), { client, size, begin }])
      startNext()
    })
  }

  /** The first request of the client that holds the least memory, if it fits. */
  function findNext(): Waiting | undefined {
    let next: Waiting | undefined
    for (const [first] of waiting.values()) {
      if (!first) continue
      const own = heldBy(first.client)
      const fits = own === 0 || own + first.size <= maxOfOne
      if (fits && (!next || own < heldBy(next.client))) next = first
    }
    return next && (total === 0 || total + next.size <= most) ? next : undefined
  }

  function startNext(): void {
    for (let next = findNext(); next; next = findNext()) {
      const { client, size, begin } = next
      const others = (waiting.get(client) ?? []).slice(1)
      if (others.length > 0) waiting.set(client, others)
      else waiting.delete(client)
      hold(client, size)
      begin(createReservation(client, size))
    }
  }

  function createReservation(client: string, size: number): MemoryReservation {
    let unfinished = 0
    let isHeld = true
    function release(): void {
      if (!isHeld || unfinished > 0) return
      isHeld = false
      hold(client, -size)
      startNext()
    }
    return {
      release,
      holdUntil(work) {
        unfinished += 1
        const finish = () => {
          unfinished -= 1
          release()
        }
        work.then(finish, finish)
      },
    }
  }

  return { reserve, countWaiting: (client: string) => waiting.get(client)?.length ?? 0 }
}
