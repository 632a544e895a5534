import type { LibraryFile } from '@/api/routes/files'
import { getCurrentWorkspace } from '@/api/session'
import { on } from '@/lib/events'

interface CachedPage {
  items: LibraryFile[]
  total: number
}

const maxAge = 30_000
const maxPages = 64
const pages = new Map<string, CachedPage & { storedAt: number }>()
let generation = 0
let isWatching = false

export const fileListCacheKey = (...parts: unknown[]) => JSON.stringify([...parts, getCurrentWorkspace()])

export function readFileListCache(key: string): CachedPage | undefined {
  const page = pages.get(key)
  if (!page || Date.now() - page.storedAt <= maxAge) return page
  pages.delete(key)
  return undefined
}

/** Call before fetching a list. The returned function caches the result unless files have changed in the meantime. */
export function beginFileListRequest(): (key: string, page: CachedPage) => void {
  const startGeneration = generation
  return (key, page) => {
    if (startGeneration !== generation) return
    if (pages.size > maxPages) pages.clear()
    pages.set(key, { ...page, storedAt: Date.now() })
  }
}

export function clearFileListCache(): void {
  generation += 1
  pages.clear()
}

/** Clears the cache after uploads and deletions, also while the file manager is closed. */
export function watchFileChanges(): void {
  if (isWatching) return
  isWatching = true
  on('sorna:storage-changed', clearFileListCache)
}
