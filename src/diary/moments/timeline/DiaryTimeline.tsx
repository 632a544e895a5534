import clsx from 'clsx'
import { CalendarDays, Clapperboard, ListFilter, MessageCircle } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'
import type { DiaryFilters, DiaryPost } from '@/api/routes/diary'
import type { DayRange } from '@/api/routes/habits'
import { getCurrentWorkspace, getTokenUserId } from '@/api/session'
import type { TextKey } from '@/i18n'
import { useToday } from '@/lib/clock'
import { addDaysToDateKey, dateKeyFromToday } from '@/lib/dateKeys'
import { groupBy } from '@/lib/groupBy'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { lazyComponent } from '@/ui/lazyComponent'
import { SearchField } from '@/ui/SearchField'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner } from '@/ui/Spinner'
import { useMayManageSpace, useMayWriteInSpace } from '@/workspace/workspaces'
import { DiaryReportButton } from '../../report/DiaryReportButton'
import { MomentCard } from '../card/MomentCard'
import { DiaryComposer } from '../composer/DiaryComposer'
import { UnsentMomentList } from '../composer/UnsentMomentList'
import { convertChangeToNewMoment } from '../momentChange'
import { momentDay } from '../momentTime'
import { openNewMoment } from '../newMoment'
import { lastSent, onSending } from '../sending'
import { type DatePreset, DiaryDateFilterBar } from './DiaryDateFilterBar'
import { MomentsStatsSidebar } from './MomentsStatsSidebar'
import { useMoments } from './useMoments'
import '@/diary/texts'

export type LocatedMoment = Pick<DiaryPost, 'id' | 'createdAt'>

interface DiaryTimelineProps {
  onOpenCalendar(): void
  /** A moment to scroll to. The list starts with its day. */
  located: LocatedMoment | null
  isWriting: boolean
}

const VideoFeed = lazyComponent(async () => (await import('../MomentVideoFeed')).VideoFeed, { Waiting: () => null })

const mediaTypes: readonly [NonNullable<DiaryFilters['mediaType']>, TextKey][] = [
  ['all', 'diary.filterMediaAll'],
  ['text', 'diary.filterMediaText'],
  ['image', 'diary.filterMediaImage'],
  ['video', 'diary.filterMediaVideo'],
]

const searchDelay = 300

/** Moments by day, with the composer for new ones. */
export function DiaryTimeline({ onOpenCalendar, located, isWriting }: DiaryTimelineProps) {
  const { t } = useTranslation()
  const [workspaceId] = useState(getCurrentWorkspace)
  const [preset, setPreset] = useState<DatePreset>('all')
  const [customRange, setCustomRange] = useState<DayRange>({})
  const [mediaType, setMediaType] = useState<NonNullable<DiaryFilters['mediaType']>>('all')
  const [mood, setMood] = useState('')
  const [typed, setTyped] = useState('')
  const [query, setQuery] = useState('')
  /** On phones, filters are hidden by default, because they would separate the composer from the moments. */
  const [areFiltersOpen, setFiltersOpen] = useState(false)
  const [isFeedOpen, setFeedOpen] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setQuery(typed.trim()), searchDelay)
    return () => clearTimeout(timer)
  }, [typed])

  const today = useToday()
  const first = firstDay(preset, today)
  const range = useMemo(() => presetRange(preset, customRange, first), [preset, customRange, first])
  const filters = useMemo<DiaryFilters>(
    () => ({ ...range, mediaType, ...(mood && { mood }), ...(query && { q: query }) }),
    [range, mediaType, mood, query],
  )

  const [upTo, setUpTo] = useState(() => located && momentDay(located.createdAt))
  const isFiltered = preset !== 'all' || mediaType !== 'all' || mood !== '' || query !== ''
  const moments = useMoments(workspaceId, filters, isFiltered ? null : upTo)
  const { items, stats, state, hasMore, isLoadingMore } = moments
  const groups = useMemo(() => [...groupBy(items, ({ createdAt }) => momentDay(createdAt) || undefined)], [items])
  const mayWrite = useMayWriteInSpace(workspaceId)
  const mayDelete = useMayManageSpace(workspaceId)

  const list = useRef<HTMLDivElement>(null)
  const [sought, setSought] = useState(located)
  const isCurrent = state === 'ready' && !isLoadingMore && moments.upTo === (isFiltered ? null : upTo)
  useEffect(() => {
    if (!sought || !isCurrent) return
    const { id, createdAt } = sought
    const isThere = items.some((item) => item.id === id)
    if (!isThere && hasMore && (items.at(-1)?.createdAt ?? '') >= createdAt) {
      void moments.loadMore()
      return
    }
    setSought(null)
    if (!isThere) convertChangeToNewMoment(id)
    list.current?.querySelector(`[data-diary-id="${CSS.escape(id)}"]`)?.scrollIntoView({ block: 'center' })
  }, [sought, isCurrent, items, hasMore, moments.loadMore])

  const reveal = useCallback((moment: LocatedMoment) => {
    setPreset('all')
    setMediaType('all')
    setMood('')
    setTyped('')
    setQuery('')
    setUpTo(momentDay(moment.createdAt) || null)
    setSought(moment)
  }, [])

  const arrived = useSyncExternalStore(onSending, () => lastSent(workspaceId))
  const shownArrival = useRef(arrived)
  useEffect(() => {
    if (!arrived || arrived === shownArrival.current) return
    shownArrival.current = arrived
    const isListed = upTo === null && items.some(({ createdAt }) => createdAt <= arrived.createdAt)
    if (momentDay(arrived.createdAt) === today) setUpTo(null)
    // Shows a moment written for an earlier day at its place.
    else if (!isListed && !isFiltered) reveal(arrived)
  }, [arrived, items, upTo, isFiltered, reveal, today])

  const yesterday = addDaysToDateKey(today, -1)
  const labelOf = (day: string) => (day === today ? t('diary.today') : day === yesterday ? t('diary.yesterday') : day)
  return (
    <div className="flex min-h-0 flex-1">
      <div ref={list} className="min-w-0 flex-1 overflow-y-auto">
        <div className="mx-auto w-full max-w-[800px] px-4 pb-8 md:px-8">
          <header className="flex h-12 items-center justify-between gap-3">
            <h2 className="flex min-w-0 items-baseline gap-3">
              <span className="font-semibold text-md">{t('diary.title')}</span>
              {stats && (
                <span className="truncate font-normal text-tertiary">
                  {t('diary.statsLine', { total: stats.total, today: stats.todayCount })}
                </span>
              )}
            </h2>
            <div className="flex shrink-0">
              <Button size="sm" variant="ghost" icon={<CalendarDays />} onClick={onOpenCalendar} className="lg:hidden">
                <span className="max-md:sr-only">{t('diary.calendarTitle')}</span>
              </Button>
              <Button
                size="sm"
                variant="ghost"
                icon={<ListFilter />}
                aria-label={t('diary.filters')}
                aria-expanded={areFiltersOpen}
                aria-pressed={isFiltered}
                onClick={() => setFiltersOpen(!areFiltersOpen)}
                className="md:hidden"
              />
              {mayWrite && <DiaryReportButton />}
            </div>
          </header>
          {mayWrite && (
            <>
              <DiaryComposer workspaceId={workspaceId} autoFocus={isWriting} />
              <UnsentMomentList
                unsent={openNewMoment(workspaceId)}
                isListed={(id) => items.some((item) => item.id === id)}
                onShow={reveal}
              />
            </>
          )}
          <div
            className={clsx(
              'flex flex-wrap items-center gap-x-0.5 gap-y-1 py-2.5 md:gap-x-0 md:[&>button]:px-2!',
              !areFiltersOpen && 'max-md:hidden',
            )}
          >
            <DiaryDateFilterBar
              preset={preset}
              customRange={customRange}
              onChange={(next, custom) => {
                setPreset(next)
                setCustomRange(custom)
              }}
            />
            <span
              aria-hidden
              className="mx-1 h-4 border-line border-l max-md:mx-0 max-md:h-0 max-md:basis-full max-md:border-0"
            />
            <SegmentedChoice
              look="plain"
              value={mediaType}
              options={mediaTypes.map(([value, labelKey]) => ({ value, label: t(labelKey) }))}
              onChange={setMediaType}
              className="gap-x-0.5! md:gap-x-0! md:[&>button]:px-2!"
            />
            <span aria-hidden className="mx-1 h-4 border-line border-l" />
            <Button
              size="sm"
              variant="ghost"
              icon={<Clapperboard />}
              title={t('diary.videoFeed')}
              onClick={() => setFeedOpen(true)}
            >
              <span className="max-md:sr-only">{t('diary.enterVideoFeed')}</span>
            </Button>
            <SearchField label={t('diary.searchPlaceholder')} value={typed} onChange={setTyped} className="flex-1" />
          </div>
          {upTo && !isFiltered && (
            <p className="flex items-center gap-2 pb-1 text-sm text-tertiary">
              <span className="tabular-nums">{t('diary.upTo', { day: upTo })}</span>
              <Button size="sm" variant="ghost" onClick={() => setUpTo(null)}>
                {t('diary.showNewest')}
              </Button>
            </p>
          )}
          {state === 'failed' && (
            <EmptyState
              failed
              title={t('diary.loadFailed')}
              action={
                <Button size="sm" variant="outline" onClick={moments.reload}>
                  {t('diary.retry')}
                </Button>
              }
            />
          )}
          {state === 'loading' && (
            <div className="grid h-40 place-items-center text-tertiary">
              <Spinner />
            </div>
          )}
          {state === 'ready' && items.length === 0 && (
            <EmptyState
              icon={<MessageCircle />}
              title={t(isFiltered ? 'diary.emptyFiltered' : 'diary.empty')}
              description={isFiltered ? t('diary.emptyFilteredHint') : mayWrite && t('diary.emptyHint')}
            />
          )}
          {groups.map(([day, posts]) => (
            <section key={day} aria-label={labelOf(day)}>
              <h2 className="sticky top-0 z-10 flex h-10 items-center gap-2.5 bg-bg">
                <span aria-hidden className={clsx('size-2 rounded-full', day === today ? 'bg-accent' : 'bg-faint')} />
                <span className="font-semibold">{labelOf(day)}</span>
                <span className="text-sm text-tertiary">{t('diary.itemsCount', { count: posts.length })}</span>
                <span aria-hidden className="flex-1 border-line border-t" />
              </h2>
              <div className="ml-[3px] border-line border-l pl-5">
                {posts.map((item) => (
                  <MomentCard
                    key={item.id}
                    item={item}
                    workspaceId={workspaceId}
                    mayDelete={mayDelete || (mayWrite && item.userId === getTokenUserId())}
                    mayEdit={mayWrite}
                    onDelete={moments.remove}
                    onUpdate={moments.update}
                  />
                ))}
              </div>
            </section>
          ))}
          {hasMore && (
            <div className="grid place-items-center pt-2">
              <Button variant="outline" busy={isLoadingMore} onClick={moments.loadMore}>
                {t(isLoadingMore ? 'diary.loadingMore' : 'diary.loadMore')}
              </Button>
            </div>
          )}
        </div>
      </div>
      <MomentsStatsSidebar
        stats={stats}
        moodFilter={mood}
        onMoodFilterChange={setMood}
        onOpenCalendar={onOpenCalendar}
        recentItems={items}
      />
      {isFeedOpen && <VideoFeed workspaceId={workspaceId} range={range} onClose={() => setFeedOpen(false)} />}
    </div>
  )
}

function firstDay(preset: DatePreset, today: string): string | undefined {
  const days = { all: null, custom: null, today: 0, week: -6, month: -29 }[preset]
  return days === null ? undefined : addDaysToDateKey(today, days)
}

/** The local days of a filter. The server receives the time zone. */
function presetRange(preset: DatePreset, custom: DayRange, first?: string): DayRange {
  if (preset === 'custom') {
    // `to` is exclusive on the server, so it is the following day.
    return { ...custom, ...(custom.to && { to: nextDay(custom.to) }) }
  }
  return first ? { from: first } : {}
}

function nextDay(key: string): string {
  const [year = 0, month = 1, day = 1] = key.split('-').map(Number)
  return dateKeyFromToday(1, new Date(year, month - 1, day, 12))
}
