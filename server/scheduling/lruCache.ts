export type LruCache<T> = ReturnType<typeof createLruCache<T>>

/** Holds at most `most` entries, and drops the least recently used one. Use it for keys that clients can choose. */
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
