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
export function createFairTurns(atOnce: number) {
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
