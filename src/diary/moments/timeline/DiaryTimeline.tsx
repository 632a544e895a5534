/*
 * Shows a workspace's moments as a scrolling list grouped by day, with the composer, the filters
 * and a statistics sidebar around it. The filter controls write local state, from which one
 * memoized filter object is built; `useMoments` loads the list for it and hands back items,
 * statistics and actions for the cards. A second path leads to a single moment: a target sets the
 * starting day, and an effect then loads pages until the moment is there and scrolls to it once. A
 * newly sent moment can start this path too, when it would otherwise lie outside the loaded part
 * of the list.
 */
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
import { addMomentListener, getLastSent } from '../sending'
import { type DatePreset, DiaryDateFilterBar } from './DiaryDateFilterBar'
import { MomentsStatsSidebar } from './MomentsStatsSidebar'
import { useMoments } from './useMoments'
import '@/diary/texts'

/**
 * The `id` finds the card in the page; `createdAt` gives the day to start with and tells how far
 * back the list must be loaded.
 */
export type MomentPosition = Pick<DiaryPost, 'id' | 'createdAt'>

interface DiaryTimelineProps {
  onOpenCalendar(): void
  /** A moment to scroll to. The list starts with its day. */
  scrollTarget: MomentPosition | null
  /**
   * Has an effect only for users who may write, because the composer isn't rendered for others.
   */
  shouldFocusComposer: boolean
}

/**
 * The feed is rendered only while it is open, so its module isn't needed until then. Nothing is
 * shown in its place while it loads.
 */
const VideoFeed = lazyComponent(async () => (await import('../MomentVideoFeed')).VideoFeed, { Waiting: () => null })

/**
 * Holds text keys instead of texts, because the translation is only available through `t` during
 * rendering.
 */
const mediaTypes: readonly [NonNullable<DiaryFilters['mediaType']>, TextKey][] = [
  ['all', 'diary.filterMediaAll'],
  ['text', 'diary.filterMediaText'],
  ['image', 'diary.filterMediaImage'],
  ['video', 'diary.filterMediaVideo'],
]

/**
 * In milliseconds, counted from the last keystroke.
 */
const searchDelay = 300

/** Moments by day, with the composer for new ones. */
export function DiaryTimeline({ onOpenCalendar, scrollTarget, shouldFocusComposer }: DiaryTimelineProps) {
  const { t } = useTranslation()
  // Read once when the component mounts. List, composer and permissions all use this value, so
  // they stay with the same workspace even if the current one changes.
  const [workspaceId] = useState(getCurrentWorkspace)
  const [preset, setPreset] = useState<DatePreset>('all')
  const [customRange, setCustomRange] = useState<DayRange>({})
  const [mediaType, setMediaType] = useState<NonNullable<DiaryFilters['mediaType']>>('all')
  const [mood, setMood] = useState('')
  const [searchText, setSearchText] = useState('')
  const [query, setQuery] = useState('')
  /** On phones, filters are hidden by default, because they would separate the composer from the moments. */
  const [areFiltersOpen, setFiltersOpen] = useState(false)
  const [isFeedOpen, setFeedOpen] = useState(false)
  // Each change of the text cancels the timer of the one before. If "a" and "ab" are typed within
  // 300 ms, only "ab" becomes the query, and the list is loaded once.
  useEffect(() => {
    const timer = setTimeout(() => setQuery(searchText.trim()), searchDelay)
    return () => clearTimeout(timer)
  }, [searchText])

  const today = useToday()
  // A plain string, so the memoized range below changes only when the day or the preset does, and
  // not with each render. At midnight, a preset such as `week` moves on by itself.
  const startDay = getStartDay(preset, today)
  const range = useMemo(() => presetRange(preset, customRange, startDay), [preset, customRange, startDay])
  // The identity of this object matters: `useMoments` loads the list again whenever it is a
  // different one. An empty mood or query is left out, while `mediaType` is passed even when it is
  // `all`.
  const filters = useMemo<DiaryFilters>(
    () => ({ ...range, mediaType, ...(mood && { mood }), ...(query && { q: query }) }),
    [range, mediaType, mood, query],
  )

  // `null` starts with the newest moments. `scrollTarget` is read only for the first render, here
  // and in `pendingTarget`; a later value of the property has no effect.
  const [newestDay, setNewestDay] = useState(() => scrollTarget && momentDay(scrollTarget.createdAt))
  // Uses `query` and not `searchText`, so the list counts as filtered only once the search delay
  // is over. The preset `custom` counts even while its range is empty.
  const isFiltered = preset !== 'all' || mediaType !== 'all' || mood !== '' || query !== ''
  // A starting day would replace the `to` of the filters, so it is set aside while a filter is
  // active.
  const moments = useMoments(workspaceId, filters, isFiltered ? null : newestDay)
  const { items, stats, state, hasMore, isLoadingMore } = moments
  const groups = useMemo(() => [...groupBy(items, ({ createdAt }) => momentDay(createdAt) || undefined)], [items])
  const mayWrite = useMayWriteInSpace(workspaceId)
  // Managers may delete all moments. For other writers, each card below also compares the author
  // with the signed-in user.
  const mayDelete = useMayManageSpace(workspaceId)

  const scroller = useRef<HTMLDivElement>(null)
  const [pendingTarget, setPendingTarget] = useState(scrollTarget)
  // After a new starting day is set, the previous list stays visible and `state` is still `ready`.
  // Comparing the day of the loaded page with the requested one keeps the effect below from
  // searching that old list and giving up too early.
  const isListCurrent = state === 'ready' && !isLoadingMore && moments.newestDay === (isFiltered ? null : newestDay)
  // Runs again after each page until the target is found or passed. If the last loaded moment is
  // from 12:00 and the target from 09:00 of the same day, another page is loaded; once the last
  // one is older than the target, the search ends. Equal times also load more, because the target
  // may follow on the next page. An empty list compares as `''` and ends the search at once.
  useEffect(() => {
    if (!pendingTarget || !isListCurrent) return
    const { id, createdAt } = pendingTarget
    const isLoaded = items.some((item) => item.id === id)
    if (!isLoaded && hasMore && (items.at(-1)?.createdAt ?? '') >= createdAt) {
      void moments.loadMore()
      return
    }
    // Cleared before scrolling, so that later changes of the list don't move the view again.
    setPendingTarget(null)
    if (!isLoaded) convertChangeToNewMoment(id) // It was deleted: an unsent change becomes a new moment.
    // `CSS.escape` keeps the selector valid whatever characters the id contains. If no card
    // matches, nothing scrolls.
    scroller.current?.querySelector(`[data-diary-id="${CSS.escape(id)}"]`)?.scrollIntoView({ block: 'center' })
  }, [pendingTarget, isListCurrent, items, hasMore, moments.loadMore])

  // Clears the filters first, because they could hide the moment and would also disable the
  // starting day. The custom range can stay, since the preset `all` ignores it.
  const scrollToMoment = useCallback((moment: MomentPosition) => {
    setPreset('all')
    setMediaType('all')
    setMood('')
    setSearchText('')
    // Set directly as well, because waiting for the search delay would leave the list filtered by
    // the old query for that time.
    setQuery('')
    setNewestDay(momentDay(moment.createdAt) || null)
    setPendingTarget(moment)
  }, [])

  const lastSentPost = useSyncExternalStore(addMomentListener, () => getLastSent(workspaceId))
  // Starts with the current value, so a moment sent before this view opened doesn't move the list.
  const handledPost = useRef(lastSentPost)
  useEffect(() => {
    if (!lastSentPost || lastSentPost === handledPost.current) return
    handledPost.current = lastSentPost
    // The moment falls into the loaded part if the list starts with the newest and reaches back at
    // least as far. With moments loaded back to 3 May, one written for 5 May needs no jump, but
    // one for 1 May does.
    const isListed = newestDay === null && items.some(({ createdAt }) => createdAt <= lastSentPost.createdAt)
    // A moment of today belongs at the top, so the list returns to the newest ones. `useMoments`
    // loads the list again on the same signal.
    if (momentDay(lastSentPost.createdAt) === today) setNewestDay(null)
    // Shows a moment written for an earlier day at its place.
    else if (!isListed && !isFiltered) scrollToMoment(lastSentPost)
  }, [lastSentPost, items, newestDay, isFiltered, scrollToMoment, today])

  // Only today and yesterday get a word as their label; other days show their key.
  const yesterday = addDaysToDateKey(today, -1)
  const dayLabel = (day: string) => (day === today ? t('diary.today') : day === yesterday ? t('diary.yesterday') : day)
  return (
    <div className="flex min-h-0 flex-1">
      <div ref={scroller} className="min-w-0 flex-1 overflow-y-auto">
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
              <DiaryComposer workspaceId={workspaceId} autoFocus={shouldFocusComposer} />
              <UnsentMomentList
                newMoment={openNewMoment(workspaceId)}
                isListed={(id) => items.some((item) => item.id === id)}
                onShow={scrollToMoment}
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
                // Both values change in one event and thus in one render, so the list isn't loaded
                // with a new preset and an old range.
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
            <SearchField
              label={t('diary.searchPlaceholder')}
              value={searchText}
              onChange={setSearchText}
              className="flex-1"
            />
          </div>
          {newestDay && !isFiltered && (
            <p className="flex items-center gap-2 pb-1 text-sm text-tertiary">
              <span className="tabular-nums">{t('diary.upTo', { day: newestDay })}</span>
              <Button size="sm" variant="ghost" onClick={() => setNewestDay(null)}>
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
            <section key={day} aria-label={dayLabel(day)}>
              <h2 className="sticky top-0 z-10 flex h-10 items-center gap-2.5 bg-bg">
                <span aria-hidden className={clsx('size-2 rounded-full', day === today ? 'bg-accent' : 'bg-faint')} />
                <span className="font-semibold">{dayLabel(day)}</span>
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

/**
 * Both ends count, so a week is today and the 6 days before it. On 10 May, `week` starts on 4 May
 * and `month`, with 30 days, on 11 April.
 */
function getStartDay(preset: DatePreset, today: string): string | undefined {
  const days = { all: null, custom: null, today: 0, week: -6, month: -29 }[preset]
  // Compares with `null` because the offset of `today` is 0, which a check for a falsy value would
  // treat as no start.
  return days === null ? undefined : addDaysToDateKey(today, days)
}

/** The local days of a filter. The server receives the time zone. */
function presetRange(preset: DatePreset, custom: DayRange, startDay?: string): DayRange {
  // The following day is computed only if an end was chosen; a range with just a start stays open.
  if (preset === 'custom') {
    // `to` is exclusive on the server, so it is the following day.
    return { ...custom, ...(custom.to && { to: nextDay(custom.to) }) }
  }
  // These presets have no end, so only their first day is sent. Without a start day, as for `all`,
  // the range is empty and limits nothing.
  return startDay ? { from: startDay } : {}
}

/**
 * `Date` carries a day past the end of a month over: 31 May plus 1 becomes 1 June. Months count
 * from 0 there, hence `month - 1`. Noon keeps the time far enough from midnight that a clock
 * change of an hour can't shift the day.
 */
function nextDay(key: string): string {
  const [year = 0, month = 1, day = 1] = key.split('-').map(Number)
  return dateKeyFromToday(1, new Date(year, month - 1, day, 12))
}
