/*
 * Holds the file manager's query and loads the matching page of files, from the cache if possible.
 * Each new query object triggers `loadPage` through an effect, so changing the query is enough to
 * reload. Responses that a newer request has overtaken may fill the cache but don't reach the
 * screen. Deletions and renames are applied to the loaded page directly, after clearing the cache.
 */
import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { LibraryFile } from '@/api/routes/files'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { beginFileListRequest, clearFileListCache, fileListCacheKey, readFileListCache } from './listCache'
import { loadFileManagerPageSize } from './preferences'
import '../texts'

export type FileManagerCategory = 'all' | 'image' | 'file' | 'myUploads' | 'unreferenced'
export type ReferenceFilter = 'all' | 'referenced' | 'unreferenced'
export type FileSort = 'created_desc' | 'created_asc' | 'size_desc' | 'size_asc' | 'name_asc' | 'name_desc'

export interface FileQuery {
  category: FileManagerCategory
  reference: ReferenceFilter
  sort: FileSort
  q: string
  page: number
  pageSize: number
}

interface LoadedPage {
  /** Identifies the query that returned these files. */
  key: string
  items: LibraryFile[]
  total: number
}

const searchDelay = 300
const emptyPage: LoadedPage = { key: '', items: [], total: 0 }

/** The current query and its page of files. `onQueryChange` is called when the query changes. */
export function useFileList({ isImageHostMode, onQueryChange }: { isImageHostMode: boolean; onQueryChange(): void }) {
  const [query, setQuery] = useState<FileQuery>(() => ({
    category: 'all',
    reference: 'all',
    sort: 'created_desc',
    q: '',
    page: 1,
    pageSize: loadFileManagerPageSize(),
  }))
  const [loadedPage, setLoadedPage] = useState(emptyPage)
  const [loadState, setLoadState] = useState<'loading' | 'failed' | 'ready'>('loading')
  const [search, setSearch] = useState('')
  const [beginRequest] = useState(trackLatestRequest)
  // Lets `loadPage` and the delayed search read current values without depending on them, so
  // `loadPage` keeps its identity between renders.
  const latestState = useLatest({ query, loadedPage, isImageHostMode })

  const loadPage = useCallback(async () => {
    const { query: currentQuery, isImageHostMode: isHostMode } = latestState.current
    const { category, reference, sort, q, page, pageSize } = currentQuery
    const isMyUploads = category === 'myUploads'
    // The reference filter is sent for `myUploads` only. Leaving it out of the key otherwise lets
    // queries that differ just in that filter share an entry.
    const key = fileListCacheKey(category, isMyUploads ? reference : '', sort, q, page, pageSize, isHostMode)
    // Has to come before the cache lookup, so that a cached page also outdates a request still
    // running for an earlier query.
    const isLatest = beginRequest()
    const cached = readFileListCache(key)
    if (cached) {
      setLoadedPage({ key, items: cached.items, total: cached.total })
      setLoadState('ready')
      return
    }
    setLoadState('loading')
    // Must be called before the request, so that a result fetched while files were changing isn't
    // cached.
    const cacheResult = beginFileListRequest()
    try {
      const { items, total } = await api.files.list({
        ...((category === 'image' || category === 'file') && { category }),
        ...((isMyUploads || category === 'unreferenced') && { filter: category }),
        ...(isMyUploads && reference !== 'all' && { myUploadsRef: reference }),
        ...(q && { q }),
        sort,
        page,
        pageSize,
      })
      cacheResult(key, { items, total })
      if (!isLatest()) return
      setLoadedPage({ key, items, total })
      setLoadState('ready')
    } catch (error) {
      if (!isLatest()) return
      console.error('[FileManager] list failed:', error)
      // Keep the files if they belong to this query; others would look like its result.
      if (latestState.current.loadedPage.key === key) toast.error(messageOf(error, t('files.loadFailed')))
      else setLoadedPage(emptyPage)
      setLoadState(latestState.current.loadedPage.key === key ? 'ready' : 'failed')
    }
  }, [beginRequest])

  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads when the query changes
  useEffect(() => void loadPage(), [loadPage, query, isImageHostMode])

  // Ignores pending responses after unmounting.
  useEffect(() => () => void beginRequest(), [beginRequest])

  // biome-ignore lint/correctness/useExhaustiveDependencies: only the typed text starts the wait
  useEffect(() => {
    const text = search.trim()
    // Covers the first render and added spaces, neither of which needs a new search. Each edit
    // clears the previous timer, so the query changes 300 ms after the last one.
    if (text === latestState.current.query.q) return
    const timer = setTimeout(() => changeQuery({ q: text }), searchDelay)
    return () => clearTimeout(timer)
  }, [search])

  const changeQuery = (change: Partial<FileQuery>): void => {
    onQueryChange()
    // `page: 1` comes before the change so that it can be overridden: a new sort order returns to
    // page 1, while `{ page: 3 }` leads to page 3.
    setQuery((before) => ({ ...before, page: 1, ...change }))
  }

  const resetList = useCallback(() => {
    setLoadedPage(emptyPage)
    // Creates a new object even on page 1, which makes the effect load the list again.
    setQuery((before) => ({ ...before, page: 1 }))
  }, [])

  return {
    query,
    loadedPage,
    loadState,
    search,
    setSearch,
    loadPage,
    changeQuery,
    resetList,
    pages: Math.max(1, Math.ceil(loadedPage.total / query.pageSize)),
    removeFromList: (deleted: readonly string[]) => {
      clearFileListCache()
      const { loadedPage: before, query: currentQuery } = latestState.current
      const items = before.items.filter(({ id }) => !deleted.includes(id))
      setLoadedPage({ ...before, items, total: Math.max(0, before.total - deleted.length) })
      // Deleting the last file on page 3 moves to page 2, which the effect then loads. On page 1
      // the empty list stays.
      if (items.length === 0 && currentQuery.page > 1) setQuery((before) => ({ ...before, page: before.page - 1 }))
    },
    renameInList: (id: string, filename: string) => {
      // Cached pages still hold the old name. The loaded page is updated in place, so the file
      // keeps its position even when sorted by name.
      clearFileListCache()
      setLoadedPage((before) => ({
        ...before,
        items: before.items.map((item) => (item.id === id ? { ...item, filename } : item)),
      }))
    },
  }
}
