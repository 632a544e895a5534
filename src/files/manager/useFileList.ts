import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { LibraryFile } from '@/api/routes/files'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { latest } from '@/lib/latest'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { clearFileListCache, fileListCacheKey, openFileListCache, readFileListCache } from './listCache'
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

interface Shown {
  /** Identifies the query that returned these files. */
  key: string
  items: LibraryFile[]
  total: number
}

const searchDelay = 300
const nothing: Shown = { key: '', items: [], total: 0 }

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
  const [shown, setShown] = useState(nothing)
  const [loadState, setLoad] = useState<'loading' | 'failed' | 'ready'>('loading')
  const [search, setSearch] = useState('')
  const [ask] = useState(latest)
  const now = useLatest({ query, shown, isImageHostMode })

  const loadPage = useCallback(async () => {
    const { query: asked, isImageHostMode: inHost } = now.current
    const { category, reference, sort, q, page, pageSize } = asked
    const isMine = category === 'myUploads'
    const key = fileListCacheKey(category, isMine ? reference : '', sort, q, page, pageSize, inHost)
    const isLatest = ask()
    const cached = readFileListCache(key)
    if (cached) {
      setShown({ key, items: cached.items, total: cached.total })
      setLoad('ready')
      return
    }
    setLoad('loading')
    const keep = openFileListCache()
    try {
      const { items, total } = await api.files.list({
        ...((category === 'image' || category === 'file') && { category }),
        ...((isMine || category === 'unreferenced') && { filter: category }),
        ...(isMine && reference !== 'all' && { myUploadsRef: reference }),
        ...(q && { q }),
        sort,
        page,
        pageSize,
      })
      keep(key, { items, total })
      if (!isLatest()) return
      setShown({ key, items, total })
      setLoad('ready')
    } catch (error) {
      if (!isLatest()) return
      console.error('[FileManager] list failed:', error)
      // Keep the files if they belong to this query; others would look like its result.
      if (now.current.shown.key === key) toast.error(messageOf(error, t('files.loadFailed')))
      else setShown(nothing)
      setLoad(now.current.shown.key === key ? 'ready' : 'failed')
    }
  }, [ask])

  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads when the query changes
  useEffect(() => void loadPage(), [loadPage, query, isImageHostMode])

  // Ignores pending responses after unmounting.
  useEffect(() => () => void ask(), [ask])

  // biome-ignore lint/correctness/useExhaustiveDependencies: only the typed text starts the wait
  useEffect(() => {
    const text = search.trim()
    if (text === now.current.query.q) return
    const timer = setTimeout(() => changeQuery({ q: text }), searchDelay)
    return () => clearTimeout(timer)
  }, [search])

  /** Changes the query and returns to the first page. */
  const changeQuery = (change: Partial<FileQuery>): void => {
    onQueryChange()
    setQuery((before) => ({ ...before, page: 1, ...change }))
  }

  const resetList = useCallback(() => {
    setShown(nothing)
    setQuery((before) => ({ ...before, page: 1 }))
  }, [])

  return {
    query,
    shown,
    loadState,
    search,
    setSearch,
    loadPage,
    changeQuery,
    resetList,
    pages: Math.max(1, Math.ceil(shown.total / query.pageSize)),
    removeFromList: (deleted: readonly string[]) => {
      clearFileListCache()
      const { shown: before, query: asked } = now.current
      const items = before.items.filter(({ id }) => !deleted.includes(id))
      setShown({ ...before, items, total: Math.max(0, before.total - deleted.length) })
      if (items.length === 0 && asked.page > 1) setQuery((before) => ({ ...before, page: before.page - 1 }))
    },
    renameShown: (id: string, filename: string) => {
      clearFileListCache()
      setShown((before) => ({
        ...before,
        items: before.items.map((item) => (item.id === id ? { ...item, filename } : item)),
      }))
    },
  }
}
