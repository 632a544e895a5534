export type LruCache<T> = ReturnType<typeof createLruCache<T>>

/** Holds at most `maxEntries` entries, and drops the least recently used one. Use it for keys that clients can choose. */
export function createLruCache<T>(maxEntries: number) {
  const entries = new Map<string, T>()

  function get(key: string): T | undefined {
    const value = entries.get(key)
    if (value !== undefined) set(key, value)
    return value
  }

  function set(key: string, value: T): void {
    entries.delete(key)
    entries.set(key, value)
    const [oldest = ''] = entries.keys()
    if (entries.size > maxEntries) entries.delete(oldest)
  }

  return { get, set, forget: (key: string) => void entries.delete(key) }
}
