/** Of those who wait, each gets one before anybody gets the next. */
export function createFairQueue<Item>() {
  const waiting = new Map<string, Item[]>()

  return {
    add(who: string, item: Item) {
      const own = waiting.get(who)
      if (own) own.push(item)
      else waiting.set(who, [item])
    },
    take(): Item | undefined {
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
