/*
 * Shows one month as a grid of days with excerpts of their moments, beside a panel that lists the
 * selected day. The month key drives the loading: a new one gives load a new identity, and the
 * effect then drops the old request, fetches the whole month and subscribes to changes again. The
 * moments are grouped by day once, and both the grid and the panel read from that map. Choosing a
 * day fetches nothing and is reported through onDayChange.
 */
import clsx from 'clsx'
import { ArrowLeft, ChevronLeft, ChevronRight, Image, LocateFixed, MessageCircle, Plus, Video } from 'lucide-react'
import { useCallback, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { DiaryPost } from '@/api/routes/diary'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { useToday } from '@/lib/clock'
import { addMonthsToDateKey, getMonthDays } from '@/lib/dateKeys'
import { formatMonth } from '@/lib/formatDate'
import { groupBy } from '@/lib/groupBy'
import { sliceText } from '@/lib/sliceText'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { Spinner } from '@/ui/Spinner'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { momentMediaList, momentPlainText } from '../media'
import { formatMomentClock, momentDay } from '../momentTime'
import { findMood } from '../moods'
import '@/diary/texts'

interface MomentsCalendarProps {
  /**
   * A date key such as 2024-05-17. Only read at mount, so later values don't move the calendar.
   */
  day: string
  onDayChange(day: string): void
  onClose(): void
  onWriteEntry(day: string): void
  onLocateItem(item: DiaryPost): void
}

/**
 * The size of one request, not a limit for the month. With full pages, 450 moments take three
 * requests: 200, 200 and 50.
 */
const pageSize = 200
/**
 * The labels stand above a grid of seven columns, so this order must match the weekday with which
 * getMonthDays begins. The keys also end text keys, such as calendar.week.mon.
 */
export const weekdayKeys = ['mon', 'tue', 'wed', 'thu', 'fri', 'sat', 'sun'] as const

export function MomentsCalendar({ day, onDayChange, onClose, onWriteEntry, onLocateItem }: MomentsCalendarProps) {
  const { t } = useTranslation()
  const [workspaceId] = useState(getCurrentWorkspace)
  // Kept as the first day of a month: 2024-05-17 is cut to 2024-05 and becomes 2024-05-01, which
  // load uses as the start of its period.
  const [month, setMonth] = useState(() => `${day.slice(0, 7)}-01`)
  const [selectedDay, setSelectedDay] = useState(day)
  const [items, setItems] = useState<readonly DiaryPost[]>([])
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  // React calls trackLatestRequest once and keeps the result, so all requests of this calendar
  // share one tracker.
  const [beginRequest] = useState(trackLatestRequest)
  useLayer(true, onClose, 'page')

  // Doesn't set 'loading' itself, so it also serves as a quiet refresh. Returns false only after
  // an error. An overtaken request stops early with true, as its result is no longer wanted.
  const load = useCallback(async (): Promise<boolean> => {
    const isLatest = beginRequest()
    try {
      const loaded: DiaryPost[] = []
      const filters = { from: month, to: addMonthsToDateKey(month, 1) }
      for (let cursor: string | null = null; ; ) {
        const page = await api.getDiaryTimeline(cursor, pageSize, filters, workspaceId)
        // Checked after each page, because the month may have changed or the calendar may be gone
        // by then. Old moments must not replace newer ones.
        if (!isLatest()) return true
        loaded.push(...page.items)
        // A missing cursor ends the loop even if hasMore is true, because null would ask for the
        // first page again.
        cursor = page.hasMore ? page.nextCursor : null
        if (!cursor) break
      }
      // Set once after the last page, so the day counts don't grow while pages arrive.
      setItems(loaded)
      setState('ready')
      return true
    } catch (error) {
      console.error('Load calendar month failed:', error)
      // A failed refresh keeps the month that is already on screen. The error view appears only if
      // nothing was ready, as after reload has set 'loading'.
      if (isLatest()) setState((before) => (before === 'ready' ? before : 'failed'))
      return false
    }
  }, [beginRequest, month, workspaceId])

  const reload = useCallback(() => {
    setState('loading')
    void load()
  }, [load])

  useEffect(() => {
    reload()
    // Gets load and not reload, so that an update doesn't replace the grid with a spinner.
    const unsubscribe = followList('moments', load)
    return () => {
      beginRequest() // drops pending responses
      unsubscribe()
    }
  }, [load, reload, beginRequest])

  // Days without moments have no entry in the map, so readers fall back to an empty list.
  const postsByDay = useMemo(() => groupBy(items, ({ createdAt }) => momentDay(createdAt)), [items])
  const selectDay = (key: string) => {
    setSelectedDay(key)
    onDayChange(key)
  }

  const changeMonth = (months: number) => {
    setMonth(addMonthsToDateKey(month, months))
    // The panel would otherwise keep a day of the old month, whose moments are no longer loaded.
    // The parent isn't told and keeps the last chosen day.
    setSelectedDay('')
  }

  const today = useToday()
  const panel = (
    <CalendarDayPanel
      dateKey={selectedDay}
      items={postsByDay.get(selectedDay) ?? []}
      onWriteEntry={onWriteEntry}
      onLocateItem={onLocateItem}
      workspaceId={workspaceId}
    />
  )
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <header className="flex h-12 shrink-0 items-center gap-1 px-4 md:px-6">
        <Button size="sm" variant="ghost" icon={<ArrowLeft />} onClick={onClose}>
          <span className="max-md:sr-only">{t('diary.exitCalendar')}</span>
        </Button>
        <span className="flex-1" />
        <IconButton label={t('diary.previousMonth')} onClick={() => changeMonth(-1)}>
          <ChevronLeft />
        </IconButton>
        <h2 className="min-w-28 text-center font-semibold">{formatMonth(month)}</h2>
        <IconButton label={t('diary.nextMonth')} onClick={() => changeMonth(1)}>
          <ChevronRight />
        </IconButton>
        <span className="flex-1" />
        <Button
          size="sm"
          variant="ghost"
          onClick={() => {
            // If the current month is already shown, the key stays equal and nothing is fetched
            // again. Only the selection moves.
            setMonth(`${today.slice(0, 7)}-01`)
            selectDay(today)
          }}
        >
          {t('diary.calendarToday')}
        </Button>
      </header>
      {state === 'failed' ? (
        <EmptyState
          failed
          title={t('diary.loadFailed')}
          action={<Button onClick={reload}>{t('diary.retry')}</Button>}
        />
      ) : state === 'loading' ? (
        <div className="grid flex-1 place-items-center text-tertiary">
          <Spinner />
        </div>
      ) : (
        <div className="flex min-h-0 flex-1 max-lg:flex-col">
          <div className="flex min-h-0 min-w-0 flex-1 flex-col overflow-y-auto px-4 pb-4 md:px-6">
            <div className="grid grid-cols-7 pb-1 text-center text-sm text-tertiary">
              {weekdayKeys.map((day) => (
                <span key={day}>{t(`calendar.week.${day}`)}</span>
              ))}
            </div>
            <div className="grid shrink-0 grow auto-rows-fr grid-cols-7 overflow-hidden rounded-card border-line border-t border-l">
              {getMonthDays(month).map((day) => {
                // Here day is the key of the cell and hides the prop. The badge counts all moments
                // while at most three are listed: five moments give a badge of 5 and three
                // excerpts. Choosing a day of another month changes the selection, not the month
                // shown.
                const posts = postsByDay.get(day) ?? []
                return (
                  <button
                    key={day}
                    type="button"
                    aria-label={day}
                    aria-pressed={day === selectedDay}
                    onClick={() => selectDay(day)}
                    className={clsx(
                      'flex min-h-14 min-w-0 flex-col gap-0.5 border-line border-r border-b p-1.5 text-left hover:bg-hover md:min-h-20',
                      day === selectedDay && 'outline-2 outline-accent -outline-offset-2',
                    )}
                  >
                    <span className="flex items-center justify-between">
                      <span
                        className={clsx(
                          'tabular-nums',
                          day.slice(0, 7) !== month.slice(0, 7) && 'text-quaternary',
                          day === today && 'font-semibold text-accent-strong',
                        )}
                      >
                        {Number(day.slice(8))}
                      </span>
                      {posts.length > 0 && <Badge tone="accent">{posts.length}</Badge>}
                    </span>
                    {posts.slice(0, 3).map((post) => (
                      <span key={post.id} className="flex items-center gap-1 text-sm text-tertiary max-md:hidden">
                        <span
                          className={clsx('min-w-0', posts.length === 1 ? 'wrap-anywhere line-clamp-3' : 'truncate')}
                        >
                          {getExcerpt(post, 60) || t('diary.mediaEntry')}
                        </span>
                        <MediaIcons post={post} />
                      </span>
                    ))}
                  </button>
                )
              })}
            </div>
          </div>
          <div className="shrink-0 border-line max-lg:border-t lg:w-80 lg:border-l">{panel}</div>
        </div>
      )}
    </div>
  )
}

/**
 * A text of exactly the given length stays whole. Longer ones lose spaces at the cut, so "abcd
 * efgh" cut to 5 becomes "abcd…". An empty result makes the grid show its label for media entries.
 */
function getExcerpt(post: DiaryPost, length: number): string {
  const text = momentPlainText(post)
  return text.length > length ? `${sliceText(text, 0, length).trimEnd()}…` : text
}

/**
 * Shows at most one icon per kind, however many pictures or videos the moment has.
 */
function MediaIcons({ post }: { post: DiaryPost }) {
  const media = momentMediaList(post)
  return (
    <>
      {media.some(({ type }) => type === 'image') && <Image className="size-3 shrink-0" />}
      {media.some(({ type }) => type === 'video') && <Video className="size-3 shrink-0" />}
    </>
  )
}

interface CalendarDayPanelProps {
  /** `''` for none. */
  dateKey: string
  items: readonly DiaryPost[]
  /**
   * Only decides whether creators are named, which is left out in the personal workspace.
   */
  workspaceId: string
  onWriteEntry(day: string): void
  onLocateItem(item: DiaryPost): void
}

function CalendarDayPanel({ dateKey, items, workspaceId, onWriteEntry, onLocateItem }: CalendarDayPanelProps) {
  const { t } = useTranslation()
  // Without this right only the button for a new entry is missing. The moments stay listed and can
  // still be located.
  const mayWrite = useMayWriteInSpace()
  return (
    <section className="max-h-80 overflow-y-auto p-4 lg:max-h-none">
      {dateKey && (
        <header className="flex items-center gap-2 pb-2">
          <h2 className="shrink-0 whitespace-nowrap font-semibold tabular-nums">{dateKey}</h2>
          {items.length > 0 && <Badge>{t('diary.calendarEntryCount', { count: items.length })}</Badge>}
          <span className="flex-1" />
          {mayWrite && (
            <Button size="sm" variant="ghost" icon={<Plus />} onClick={() => onWriteEntry(dateKey)}>
              {t('diary.calendarWriteEntry')}
            </Button>
          )}
        </header>
      )}
      {items.length === 0 && <EmptyState icon={<MessageCircle />} title={t('diary.calendarNoRecords')} />}
      <ul className="divide-y divide-line">
        {items.map((item) => {
          const mood = findMood(item.mood)
          return (
            <li key={item.id} className="flex items-start gap-2 py-2">
              <span className="min-w-0 flex-1">
                <span className="block">{getExcerpt(item, 40)}</span>
                <span className="flex items-center gap-1.5 text-sm text-tertiary">
                  {mood && t(mood.labelKey)}
                  <span className="tabular-nums">{formatMomentClock(item.createdAt)}</span>
                  <MediaIcons post={item} />
                  {item.creatorName && workspaceId !== personalWorkspace && `· ${item.creatorName}`}
                </span>
              </span>
              <IconButton label={t('diary.locate')} onClick={() => onLocateItem(item)}>
                <LocateFixed />
              </IconButton>
            </li>
          )
        })}
      </ul>
    </section>
  )
}
