import { nameOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { requestJson } from './plainRequest'
import type { SearchHit } from './records'
import { withQuery, workspaceQuery } from './routeHelpers'

const shortQueryDelay = 420

/** Milliseconds. One or two letters match very many notes, but a single Chinese character is a word. */
export function searchDelayFor(query: string): number {
  const text = query.normalize('NFKC').trim().toLocaleLowerCase()
  const isShort = text.length <= 2 && /^[\p{L}\p{Nd}_]+$/u.test(text)
  return isShort && !/[\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff]/.test(text) ? shortQueryDelay : 0
}

interface SearchOptions {
  /** Search at once, even if the query is short. */
  skipProgressiveDelay?: boolean
  signal?: AbortSignal
}

/** Each call, even with an empty query, aborts the previous one. If the request fails, `fallbackSearch` is used. */
export function createSupersedingSearch(fallbackSearch: (query: string) => Promise<SearchHit[]>) {
  const startRequest = trackLatestRequest()
  let cancelPending = () => {}

  async function request(query: string, isLatest: () => boolean, signal?: AbortSignal): Promise<SearchHit[]> {
    const controller = new AbortController()
    const abort = () => controller.abort()
    cancelPending = abort
    if (signal?.aborted) abort()
    else signal?.addEventListener('abort', abort, { once: true })
    try {
      const path = withQuery('/search', { q: query, ...workspaceQuery() })
      return await requestJson<SearchHit[]>(path, { signal: controller.signal })
    } catch (error) {
      if (nameOf(error) === 'AbortError') throw error
      const hits = await fallbackSearch(query)
      if (controller.signal.aborted) throw superseded()
      return hits
    } finally {
      signal?.removeEventListener('abort', abort)
      if (isLatest()) cancelPending = () => {}
    }
  }

  /** Resolves after the delay. Rejects when a newer call or the caller's signal aborts it. */
  function pause(delay: number, signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      function end(settle: () => void): void {
        clearTimeout(timer)
        signal?.removeEventListener('abort', cancel)
        settle()
      }
      const cancel = () => end(() => reject(superseded()))
      const timer = setTimeout(() => end(resolve), delay)
      cancelPending = cancel
      if (signal?.aborted) cancel()
      else signal?.addEventListener('abort', cancel, { once: true })
    })
  }

  return async (text: string, options: SearchOptions = {}): Promise<SearchHit[]> => {
    const query = text.trim()
    const isLatest = startRequest()
    cancelPending()
    cancelPending = () => {}
    if (!query) return []
    const delay = options.skipProgressiveDelay ? 0 : searchDelayFor(query)
    if (delay > 0) {
      await pause(delay, options.signal)
      if (!isLatest()) throw superseded()
    }
    return request(query, isLatest, options.signal)
  }
}

const superseded = () => new DOMException('Search superseded', 'AbortError')
