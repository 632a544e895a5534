/** Of those who wait, each gets one before anybody gets the next. */
export function createFairQueue<T>() {
  const waiting = new Map<string, T[]>()

  return {
    add(who: string, item: T) {
      const own = waiting.get(who)
      if (own) own.push(item)
      else waiting.set(who, [item])
    },
    take(): T | undefined {
      const [first] = waiting
      if (!first) return undefined
      const [who, items] = first
      const item = items.shift()
      waiting.delete(who)
      if (items.length > 0) waiting.set(who, items)
      return item
    },
  }
}

/** Does so much at once; whoever asks for more waits in turns with all others. */
export function createFairSemaphore(atOnce: number) {
  const waiting = createFairQueue<() => void>()
  let running = 0

  return async <T>(who: string, work: () => Promise<T>): Promise<T> => {
    if (running < atOnce) running += 1
    else await new Promise<void>((begin) => waiting.add(who, begin))
    try {
      return await work()
    } finally {
      const next = waiting.take()
      if (next) next()
      else running -= 1
    }
  }
}

/** Lets everybody have so much under way. Answers with what ends it; whoever begins more waits for that. */
export function createClientSemaphore(most: number): (who: string) => Promise<() => void> {
  const taken = new Map<string, { count: number; waiting: (() => void)[] }>()

  return async (who) => {
    const own = taken.get(who) ?? { count: 0, waiting: [] }
    taken.set(who, own)
    if (own.count < most) own.count += 1
    else await new Promise<void>((begin) => own.waiting.push(begin))
    return () => {
      const next = own.waiting.shift()
      if (next) next()
      else own.count -= 1
      if (own.count === 0) taken.delete(who)
    }
  }
}
