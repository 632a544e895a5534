export function createRoundRobinQueue<T>() {
  const waiting = new Map<string, T[]>()

  return {
    add(client: string, item: T) {
      const clientItems = waiting.get(client)
      if (clientItems) clientItems.push(item)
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

/** Runs at most `maxRunning` jobs at the same time. The others wait, and clients take turns. */
export function createFairSemaphore(maxRunning: number) {
  const waiting = createRoundRobinQueue<() => void>()
  let running = 0

  return async <T>(client: string, work: () => Promise<T>): Promise<T> => {
    if (running < maxRunning) running += 1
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

/** Lets each client run at most `maxJobs` jobs. Resolves when the next may begin, with a function that frees its slot. */
export function createClientSemaphore(maxJobs: number): (client: string) => Promise<() => void> {
  const jobsByClient = new Map<string, { count: number; waiting: (() => void)[] }>()

  return async (client) => {
    const clientJobs = jobsByClient.get(client) ?? { count: 0, waiting: [] }
    jobsByClient.set(client, clientJobs)
    if (clientJobs.count < maxJobs) clientJobs.count += 1
    else await new Promise<void>((begin) => clientJobs.waiting.push(begin))
    return () => {
      const next = clientJobs.waiting.shift()
      if (next) next()
      else clientJobs.count -= 1
      if (clientJobs.count === 0) jobsByClient.delete(client)
    }
  }
}
