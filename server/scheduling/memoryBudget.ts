import { AsyncLocalStorage } from 'node:async_hooks'
import { getHeapStatistics } from 'node:v8'
import { clamp } from '@/lib/clamp'

export interface MemoryReservation {
  /** Keeps the reservation until `work` has settled, even if the client disconnects. */
  holdUntil(work: Promise<unknown>): void
  /** Releases the memory, unless work is still running. */
  release(): void
}

interface QueuedRequest {
  client: string
  size: number
  resolve(reservation: MemoryReservation): void
}

/** Bytes of one client. */
const maxPerClient = 64 * 2 ** 20
/** Parsing, storing and answering a request takes up to twelve times its length. */
const memoryFactor = 12

const defaultBudget = () => clamp(getHeapStatistics().heap_size_limit / memoryFactor, 2 ** 26, 2 ** 29)

/** The reservation of the current request, for work that continues after its response. */
export const currentReservation = new AsyncLocalStorage<MemoryReservation>()

/**
 * Limits the bytes of all large requests that are processed at the same time, for each client and in total: a few dozen
 * could otherwise exhaust the heap. Clients with the smallest reservations go first.
 */
export function createMemoryBudget(capacity = defaultBudget()) {
  const reserved = new Map<string, number>()
  const waiting = new Map<string, QueuedRequest[]>()
  let total = 0

  const reservedBy = (client: string) => reserved.get(client) ?? 0

  function changeReserved(client: string, size: number): void {
    if (reservedBy(client) + size > 0) reserved.set(client, reservedBy(client) + size)
    else reserved.delete(client)
    total += size
  }

  function reserve(client: string, size: number): Promise<MemoryReservation> {
    return new Promise((resolve) => {
      waiting.set(client, [...(waiting.get(client) ?? []), { client, size, resolve }])
      startNext()
    })
  }

  /** The first request of the client that holds the least memory, if it fits. */
  function findNext(): QueuedRequest | undefined {
    let next: QueuedRequest | undefined
    for (const [first] of waiting.values()) {
      if (!first) continue
      const clientTotal = reservedBy(first.client)
      const fits = clientTotal === 0 || clientTotal + first.size <= maxPerClient
      if (fits && (!next || clientTotal < reservedBy(next.client))) next = first
    }
    return next && (total === 0 || total + next.size <= capacity) ? next : undefined
  }

  function startNext(): void {
    for (let next = findNext(); next; next = findNext()) {
      const { client, size, resolve } = next
      const laterRequests = (waiting.get(client) ?? []).slice(1)
      if (laterRequests.length > 0) waiting.set(client, laterRequests)
      else waiting.delete(client)
      changeReserved(client, size)
      resolve(createReservation(client, size))
    }
  }

  function createReservation(client: string, size: number): MemoryReservation {
    let unfinished = 0
    let isReserved = true
    function release(): void {
      if (!isReserved || unfinished > 0) return
      isReserved = false
      changeReserved(client, -size)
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
