export type LruCache<T> = ReturnType<typeof createLruCache<T>>

/**
 * What is remembered for callers, such as the time zones that they name: so many things at most, or somebody who names a
 * new one with each request would fill the memory. What nobody has asked for in the longest time goes first.
 */
export function createLruCache<T>(most: number) {
  const known = new Map<string, T>()

  function get(key: string): T | undefined {
    const value = known.get(key)
    if (value !== undefined) set(key, value)
    return value
  }

  function set(key: string, value: T): void {
    known.delete(key)
    known.set(key, value)
    const [oldest = ''] = known.keys()
    if (known.size > most) known.delete(oldest)
  }

  return { get, set, forget: (key: string) => void known.delete(key) }
}
