export function createFairQueue<T>() {
  const waiting = new Map<string, T[]>()

  return {
    add(client: string, item: T) {
      const own = waiting.get(client)
      if (own) own.push(item)
      else waiting.set(client, [item])
    },
    take(): T | undefined {
      const [first] = waiting
      if (!first) return undefined
      const [client, items] = first
      const item = items.shift()
      waiting.delete(client)
      if (items.length > 0) waiting.set(client, items)
      return item
    },
  }
}

/** Runs at most `atOnce` jobs at the same time. The others wait, and clients take turns. */
export function createFairSemaphore(atOnce: number) {
  const waiting = createFairQueue<() => void>()
  let running = 0

  return async <T>(client: string, work: () => Promise<T>): Promise<T> => {
    if (running < atOnce) running += 1
    else await new Promise<void>((start) => waiting.add(client, start))
    try {
      return await work()
    } finally {
      const next = waiting.take()
      if (next) next()
      else running -= 1
    }
  }
}

/** Lets each client run at most `most` jobs. Resolves when the next may begin, with a function that frees its slot. */
export function createClientSemaphore(most: number): (client: string) => Promise<() => void> {
  const taken = new Map<string, { count: number; waiting: (() => void)[] }>()

  return async (client) => {
    const own = taken.get(client) ?? { count: 0, waiting: [] }
    taken.set(client, own)
    if (own.count < most) own.count += 1
    else await new Promise<void>((begin) => own.waiting.push(begin))
    return () => {
      const next = own.waiting.shift()
      if (next) next()
      else own.count -= 1
      if (own.count === 0) taken.delete(client)
    }
  }
}
