/*
 * Loads the moments and statistics of a workspace and keeps them current. A full load replaces the
 * list, `loadMore` appends to it, and a refresh merges a new beginning into it. Full loads and
 * `loadMore` share one request tracker, so the later of them wins; refreshes and statistics have
 * their own. Deleting and updating change the list locally and count as changes, which makes a
 * refresh that was already under way ask again.
 */
import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { DiaryFilters, DiaryPost, DiaryStats } from '@/api/routes/diary'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { useToday } from '@/lib/clock'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLatest } from '@/lib/useLatest'
import { rejectIfServerOffline } from '@/offline'
import { toast } from '@/shell/feedback'
import { refusalText } from '@/workspace/workspaces'
import { discardChange } from '../momentChange'
import { addMomentListener, getLastSent } from '../sending'
import '@/diary/texts'

interface Page {
  items: DiaryPost[]
  hasMore: boolean
  nextCursor: string | null
  /** The day with which the list starts; `null` for the newest moments. */
  newestDay?: string | null
  /**
   * The very object with which the page was loaded. It is compared by identity to see whether the
   * list still fits the current filters.
   */
  listFilters?: DiaryFilters
}

const pageSize = 20
/**
 * The largest number of moments one refresh requests. Older ones in a longer list are kept as they
 * are.
 */
const maxPageSize = 200

/** Starts with the newest moments, or with the day `newestDay`. The previous list stays until the answer arrives. */
export function useMoments(workspaceId: string, filters: DiaryFilters, newestDay: string | null) {
  const [page, setPage] = useState<Page>({ items: [], hasMore: false, nextCursor: null })
  const [stats, setStats] = useState<DiaryStats | null>(null)
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  const [isLoadingMore, setLoadingMore] = useState(false)
  // Passing the function itself makes React call it once, so each tracker lasts as long as the
  // component.
  const [beginRequest] = useState(trackLatestRequest)
  const [beginStatsRequest] = useState(trackLatestRequest)
  const [beginRefresh] = useState(trackLatestRequest)
  // Lets the callbacks read the current page without depending on it. Otherwise each new page
  // would renew `refresh` and with it the subscription.
  const latestPage = useLatest(page)
  /** Number of local changes. Answers requested before a change are outdated. */
  const changeCount = useRef(0)

  /** `to` is exclusive on the server, so it is the following day. */
  const listFilters = useMemo(
    () => (newestDay ? { ...filters, to: addDaysToDateKey(newestDay, 1) } : filters),
    [filters, newestDay],
  )

  // Uses `filters` without the starting day, so the totals don't shrink when the list begins
  // further back. On failure, the previous statistics stay.
  const reloadStats = useCallback(async () => {
    const isLatest = beginStatsRequest()
    const loaded = await api.getDiaryStats(filters, workspaceId).catch(() => null)
    if (loaded && isLatest()) setStats(loaded)
  }, [beginStatsRequest, filters, workspaceId])

  // Returns `false` only if this load itself failed. If a newer request has replaced it, the
  // result no longer matters and counts as success.
  const reload = useCallback(async (): Promise<boolean> => {
    const isLatest = beginRequest()
    beginRefresh() // drops the response of a running refresh
    // A `loadMore` replaced by this load no longer resets the flag itself.
    setLoadingMore(false)
    void reloadStats()
    try {
      const loaded = await rejectIfServerOffline(api.getDiaryTimeline(null, pageSize, listFilters, workspaceId))
      if (!isLatest()) return true
      setPage({ ...loaded, newestDay, listFilters })
      setState('ready')
      return true
    } catch (error) {
      console.error('Load timeline failed:', error)
      if (!isLatest()) return true
      setState('failed')
      return false
    }
  }, [beginRequest, beginRefresh, listFilters, newestDay, workspaceId, reloadStats])

  useEffect(() => {
    void reload()
    // Beginning a request without sending one makes the pending answer outdated, so it can't
    // arrive after the filters changed or the component was removed.
    return () => void beginRequest()
  }, [reload, beginRequest])

  /** Loads changes by others, and keeps the number of loaded moments. */
  const refresh = useCallback(async (): Promise<boolean> => {
    // The list still belongs to other filters or was never loaded, so there is nothing to merge
    // with.
    if (latestPage.current.listFilters !== listFilters) return reload()
    const isLatest = beginRefresh()
    const before = changeCount.current
    void reloadStats()
    // With 0 loaded moments 20 are requested, with 45 exactly 45, and with 350 only 200.
    const size = clamp(latestPage.current.items.length, pageSize, maxPageSize)
    const loaded = await api.getDiaryTimeline(null, size, listFilters, workspaceId).catch(() => null)
    if (!isLatest()) return true
    if (!loaded) return false
    // A moment was deleted or updated in the meantime, and the answer could bring back its old
    // state.
    if (before !== changeCount.current) return refresh()
    setPage((now) => mergeRefreshedPage(now, loaded))
    setState('ready')
    return true
  }, [beginRefresh, listFilters, workspaceId, reload, reloadStats])

  useEffect(() => {
    const unsubscribe = followList('moments', refresh)
    return () => {
      unsubscribe()
      beginRefresh() // drops pending responses
    }
  }, [refresh, beginRefresh])

  // The statistics of "today" change with the date.
  const today = useToday()
  // Remembers the day already covered, so the first run doesn't repeat the initial load.
  const statsDay = useRef(today)
  useEffect(() => {
    if (today === statsDay.current) return
    statsDay.current = today
    void refresh()
  }, [today, refresh])

  const lastSentPost = useSyncExternalStore(addMomentListener, () => getLastSent(workspaceId))
  const handledPost = useRef(lastSentPost)
  useEffect(() => {
    if (lastSentPost === handledPost.current) return
    handledPost.current = lastSentPost
    void reload()
  }, [lastSentPost, reload])

  const loadMore = useCallback(async () => {
    const isLatest = beginRequest()
    setLoadingMore(true)
    try {
      const more = await api.getDiaryTimeline(latestPage.current.nextCursor, pageSize, listFilters, workspaceId)
      if (!isLatest()) return
      // The pages can overlap if the list has changed since the cursor was issued. A repeated
      // moment would appear twice and share its React key.
      const listedIds = new Set(latestPage.current.items.map(({ id }) => id))
      setPage({
        ...more,
        newestDay,
        listFilters,
        items: [...latestPage.current.items, ...more.items.filter(({ id }) => !listedIds.has(id))],
      })
    } catch (error) {
      console.error('Load timeline failed:', error)
      if (isLatest()) toast.error(t('diary.loadFailed'))
    }
    // A replaced request leaves the flag alone, because it then belongs to the newer one.
    if (isLatest()) setLoadingMore(false)
  }, [beginRequest, listFilters, newestDay, workspaceId])

  const actions = useMemo(
    () => ({
      // The moment leaves the list only after the server has deleted it, so a failure needs no
      // undoing.
      remove: async (id: string) => {
        try {
          await api.deleteDiary(id)
          discardChange(id)
          changeCount.current += 1
          setPage((before) => ({ ...before, items: before.items.filter((item) => item.id !== id) }))
          void reloadStats()
        } catch (error) {
          console.error('Delete failed:', error)
          toast.error(refusalText(error, t('diary.deleteFailed')))
        }
      },
      update: (post: DiaryPost) => {
        changeCount.current += 1
        setPage((before) => ({ ...before, items: before.items.map((item) => (item.id === post.id ? post : item)) }))
      },
    }),
    [reloadStats],
  )

  return { ...page, stats, state, isLoadingMore, reload, loadMore, ...actions }
}

/** Replaces the beginning of a list and keeps the rest. Unchanged moments keep their identity, to save renders. */
function mergeRefreshedPage(page: Page, { items, ...loaded }: Page): Page {
  const itemsById = new Map(page.items.map((item) => [item.id, item]))
  const refreshed = items.map((item) => {
    const before = itemsById.get(item.id)
    return before && JSON.stringify(before) === JSON.stringify(item) ? before : item
  })
  // The order is by time and then by id, both descending. `last` marks where the new answer ends;
  // listed moments up to there that it lacks are dropped.
  const last = items.at(-1)
  const isOlder = ({ createdAt, id }: DiaryPost) =>
    !!last && (createdAt < last.createdAt || (createdAt === last.createdAt && id < last.id))
  const rest = loaded.hasMore ? page.items.filter(isOlder) : []
  // With 250 listed moments and an answer of 200, the 50 older ones stay, and so does the old
  // cursor, which continues after them. Without a rest, the cursor of the answer applies.
  return rest.length > 0 ? { ...page, items: [...refreshed, ...rest] } : { ...page, ...loaded, items: refreshed }
}
