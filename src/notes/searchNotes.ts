import { api } from '@/api'
import type { SearchHit } from '@/api/records'
import { getCurrentWorkspace } from '@/api/session'
import { wait } from '@/lib/wait'

const typingDelay = 180
let pending: { key: string; hits: Promise<SearchHit[]> } | null = null

/** Searches after a pause in typing. Calls with the same text share one search; a new text aborts the previous one. */
export function searchNotes(query: string): Promise<SearchHit[]> {
  const text = query.trim()
  const key = `${getCurrentWorkspace()} ${text}`
  if (pending?.key === key) return pending.hits
  const search = { key, hits: run() }
  pending = search

  function clearPending(): void {
    if (pending === search) pending = null
  }

  search.hits.then(clearPending, clearPending)
  return search.hits

  async function run(): Promise<SearchHit[]> {
    await wait(typingDelay)
    if (pending !== search) throw new DOMException('Search superseded', 'AbortError')
    return api.search(text)
  }
}
