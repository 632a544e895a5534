import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { DiaryFilters, DiaryPost, DiaryStats } from '@/api/routes/diary'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { useToday } from '@/lib/clock'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { latest } from '@/lib/latest'
import { useLatest } from '@/lib/useLatest'
import { rejectIfServerOffline } from '@/offline'
import { toast } from '@/shell/feedback'
import { refusalText } from '@/workspace/workspaces'
import { endChange } from '../momentChange'
import { lastSent, onSending } from '../sending'
import '@/diary/texts'

interface Page {
  items: DiaryPost[]
  hasMore: boolean
  nextCursor: string | null
  /** The day with which the list starts; `null` for the newest moments. */
  upTo?: string | null
  listed?: DiaryFilters
}

const pageSize = 20
const maxPageSize = 200

/**
 * Loads the moments of a space with the given filters, starting with the newest ones or those of the day `upTo`. The
 * previous list stays until the answer arrives.
 */
export function useMoments(workspaceId: string, filters: DiaryFilters, upTo: string | null) {
  const [page, setPage] = useState<Page>({ items: [], hasMore: false, nextCursor: null })
  const [stats, setStats] = useState<DiaryStats | null>(null)
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  const [isLoadingMore, setLoadingMore] = useState(false)
  const [ask] = useState(latest)
  const [askStats] = useState(latest)
  const [askAgain] = useState(latest)
  const shown = useLatest(page)
  /** Number of local changes. Answers requested before a change are outdated. */
  const changed = useRef(0)

  /** `to` is exclusive on the server, so it is the following day. */
  const listed = useMemo(() => (upTo ? { ...filters, to: addDaysToDateKey(upTo, 1) } : filters), [filters, upTo])

  const reloadStats = useCallback(async () => {
    const isLatest = askStats()
    const loaded = await api.getDiaryStats(filters, workspaceId).catch(() => null)
    if (loaded && isLatest()) setStats(loaded)
  }, [askStats, filters, workspaceId])

  const reload = useCallback(async (): Promise<boolean> => {
    const isLatest = ask()
    askAgain()
    setLoadingMore(false)
    void reloadStats()
    try {
      const loaded = await rejectIfServerOffline(api.getDiaryTimeline(null, pageSize, listed, workspaceId))
      if (!isLatest()) return true
      setPage({ ...loaded, upTo, listed })
      setState('ready')
      return true
    } catch (error) {
      console.error('Load timeline failed:', error)
      if (!isLatest()) return true
      setState('failed')
      return false
    }
  }, [ask, askAgain, listed, upTo, workspaceId, reloadStats])

  useEffect(() => {
    void reload()
    return () => void ask()
  }, [reload, ask])

  /** Loads changes by others, and keeps the number of loaded moments. */
  const readAgain = useCallback(async (): Promise<boolean> => {
    if (shown.current.listed !== listed) return reload()
    const isLatest = askAgain()
    const before = changed.current
    void reloadStats()
    const size = clamp(shown.current.items.length, pageSize, maxPageSize)
    const loaded = await api.getDiaryTimeline(null, size, listed, workspaceId).catch(() => null)
    if (!isLatest()) return true
    if (!loaded) return false
    if (before !== changed.current) return readAgain()
    setPage((now) => renewed(now, loaded))
    setState('ready')
    return true
  }, [askAgain, listed, workspaceId, reload, reloadStats])

  useEffect(() => {
    const stop = followList('moments', readAgain)
    return () => {
      stop()
      askAgain()
    }
  }, [readAgain, askAgain])

  // The statistics of "today" change with the date.
  const today = useToday()
  const countedDay = useRef(today)
  useEffect(() => {
    if (today === countedDay.current) return
    countedDay.current = today
    void readAgain()
  }, [today, readAgain])

  const sent = useSyncExternalStore(onSending, () => lastSent(workspaceId))
  const shownSent = useRef(sent)
  useEffect(() => {
    if (sent === shownSent.current) return
    shownSent.current = sent
    void reload()
  }, [sent, reload])

  const loadMore = useCallback(async () => {
    const isLatest = ask()
    setLoadingMore(true)
    try {
      const more = await api.getDiaryTimeline(shown.current.nextCursor, pageSize, listed, workspaceId)
      if (!isLatest()) return
      const known = new Set(shown.current.items.map(({ id }) => id))
      setPage({
        ...more,
        upTo,
        listed,
        items: [...shown.current.items, ...more.items.filter(({ id }) => !known.has(id))],
      })
    } catch (error) {
      console.error('Load timeline failed:', error)
      if (isLatest()) toast.error(t('diary.loadFailed'))
    }
    if (isLatest()) setLoadingMore(false)
  }, [ask, listed, upTo, workspaceId])

  const changes = useMemo(
    () => ({
      remove: async (id: string) => {
        try {
          await api.deleteDiary(id)
          endChange(id)
          changed.current += 1
          setPage((before) => ({ ...before, items: before.items.filter((item) => item.id !== id) }))
          void reloadStats()
        } catch (error) {
          console.error('Delete failed:', error)
          toast.error(refusalText(error, t('diary.deleteFailed')))
        }
      },
      update: (post: DiaryPost) => {
        changed.current += 1
        setPage((before) => ({ ...before, items: before.items.map((item) => (item.id === post.id ? post : item)) }))
      },
    }),
    [reloadStats],
  )

  return { ...page, stats, state, isLoadingMore, reload, loadMore, ...changes }
}

/** Replaces the beginning of a list and keeps the rest. Unchanged moments keep their identity, to save renders. */
function renewed(page: Page, { items, ...loaded }: Page): Page {
  const known = new Map(page.items.map((item) => [item.id, item]))
  const first = items.map((item) => {
    const before = known.get(item.id)
    return before && JSON.stringify(before) === JSON.stringify(item) ? before : item
  })
  const last = items.at(-1)
  const isBelow = ({ createdAt, id }: DiaryPost) =>
    !!last && (createdAt < last.createdAt || (createdAt === last.createdAt && id < last.id))
  const rest = loaded.hasMore ? page.items.filter(isBelow) : []
  return rest.length > 0 ? { ...page, items: [...first, ...rest] } : { ...page, ...loaded, items: first }
}
