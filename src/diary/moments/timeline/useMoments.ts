import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { api } from '@/api'
import type { DiaryFilters, DiaryPost, DiaryStats } from '@/api/routes/diary'
import { t } from '@/i18n'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { latest } from '@/lib/latest'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { endChange } from '../momentChange'
import { lastSent, onSending } from '../sending'
import '@/diary/texts'

interface Page {
  items: DiaryPost[]
  hasMore: boolean
  nextCursor: string | null
  permission?: string
  /** The day that it begins with; null: the newest. */
  upTo?: string | null
}

const pageSize = 20

/**
 * The moments of one space under the filters in force, from the newest one on, or from those of the day `upTo`. What
 * stands there stays until the answer is there.
 */
export function useMoments(workspaceId: string, filters: DiaryFilters, upTo: string | null) {
  const [page, setPage] = useState<Page>({ items: [], hasMore: false, nextCursor: null })
  const [stats, setStats] = useState<DiaryStats | null>(null)
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  const [isLoadingMore, setLoadingMore] = useState(false)
  const [ask] = useState(latest)
  const [askStats] = useState(latest)
  const shown = useLatest(page)

  /** The server's own end is the beginning of the day after. */
  const listed = useMemo(() => (upTo ? { ...filters, to: addDaysToDateKey(upTo, 1) } : filters), [filters, upTo])

  const reloadStats = useCallback(async () => {
    const isLatest = askStats()
    const loaded = await api.getDiaryStats(filters, workspaceId).catch(() => null)
    if (loaded && isLatest()) setStats(loaded)
  }, [askStats, filters, workspaceId])

  const reload = useCallback(async () => {
    const isLatest = ask()
    setLoadingMore(false)
    void reloadStats()
    try {
      const loaded = await api.getDiaryTimeline(null, pageSize, listed, workspaceId)
      if (!isLatest()) return
      setPage({ ...loaded, upTo })
      setState('ready')
    } catch (error) {
      console.error('Load timeline failed:', error)
      if (isLatest()) setState('failed')
    }
  }, [ask, listed, upTo, workspaceId, reloadStats])

  useEffect(() => {
    void reload()
    return () => void ask()
  }, [reload, ask])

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
      setPage({ ...more, upTo, items: [...shown.current.items, ...more.items.filter(({ id }) => !known.has(id))] })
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
          setPage((before) => ({ ...before, items: before.items.filter((item) => item.id !== id) }))
          void reloadStats()
        } catch (error) {
          console.error('Delete failed:', error)
          toast.error(t('diary.deleteFailed'))
        }
      },
      update: (post: DiaryPost) => {
        setPage((before) => ({ ...before, items: before.items.map((item) => (item.id === post.id ? post : item)) }))
      },
    }),
    [reloadStats],
  )

  return { ...page, stats, state, isLoadingMore, reload, loadMore, ...changes }
}
