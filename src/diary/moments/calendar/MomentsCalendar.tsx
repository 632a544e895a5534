import clsx from 'clsx'
import { ArrowLeft, ChevronLeft, ChevronRight, Image, LocateFixed, MessageCircle, Plus, Video } from 'lucide-react'
import { useCallback, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { DiaryPost } from '@/api/routes/diary'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { useToday } from '@/lib/clock'
import { addMonthsToDateKey, monthCells } from '@/lib/dateKeys'
import { formatMonth } from '@/lib/formatDate'
import { groupBy } from '@/lib/groupBy'
import { latest } from '@/lib/latest'
import { sliceText } from '@/lib/sliceText'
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
  day: string
  onDayChange(day: string): void
  onClose(): void
  onWriteEntry(day: string): void
  onLocateItem(item: DiaryPost): void
}

const pageSize = 200
export const weekdayKeys = ['mon', 'tue', 'wed', 'thu', 'fri', 'sat', 'sun'] as const

export function MomentsCalendar({ day, onDayChange, onClose, onWriteEntry, onLocateItem }: MomentsCalendarProps) {
  const { t } = useTranslation()
  const [workspaceId] = useState(getCurrentWorkspace)
  const [month, setMonth] = useState(() => `${day.slice(0, 7)}-01`)
  const [selected, setSelected] = useState(day)
  const [items, setItems] = useState<readonly DiaryPost[]>([])
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  const [ask] = useState(latest)
  useLayer(true, onClose, 'page')

  const load = useCallback(async (): Promise<boolean> => {
    const isLatest = ask()
    try {
      const loaded: DiaryPost[] = []
      const filters = { from: month, to: addMonthsToDateKey(month, 1) }
      for (let cursor: string | null = null; ; ) {
        const page = await api.getDiaryTimeline(cursor, pageSize, filters, workspaceId)
        if (!isLatest()) return true
        loaded.push(...page.items)
        cursor = page.hasMore ? page.nextCursor : null
        if (!cursor) break
      }
      setItems(loaded)
      setState('ready')
      return true
    } catch (error) {
      console.error('Load calendar month failed:', error)
      if (isLatest()) setState((before) => (before === 'ready' ? before : 'failed'))
      return false
    }
  }, [ask, month, workspaceId])

  const loadAnew = useCallback(() => {
    setState('loading')
    void load()
  }, [load])

  useEffect(() => {
    loadAnew()
    const stop = followList('moments', load)
    return () => {
      ask()
      stop()
    }
  }, [load, loadAnew, ask])

  const byDay = useMemo(() => groupBy(items, ({ createdAt }) => momentDay(createdAt)), [items])
  const choose = (key: string) => {
    setSelected(key)
    onDayChange(key)
  }

  const move = (months: number) => {
    setMonth(addMonthsToDateKey(month, months))
    setSelected('')
  }

  const today = useToday()
  const panel = (
    <CalendarDayPanel
      dateKey={selected}
      items={byDay.get(selected) ?? []}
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
        <IconButton label={t('diary.previousMonth')} onClick={() => move(-1)}>
          <ChevronLeft />
        </IconButton>
        <h2 className="min-w-28 text-center font-semibold">{formatMonth(month)}</h2>
        <IconButton label={t('diary.nextMonth')} onClick={() => move(1)}>
          <ChevronRight />
        </IconButton>
        <span className="flex-1" />
        <Button
          size="sm"
          variant="ghost"
          onClick={() => {
            setMonth(`${today.slice(0, 7)}-01`)
            choose(today)
          }}
        >
          {t('diary.calendarToday')}
        </Button>
      </header>
      {state === 'failed' ? (
        <EmptyState
          failed
          title={t('diary.loadFailed')}
          action={<Button onClick={loadAnew}>{t('diary.retry')}</Button>}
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
              {monthCells(month).map((day) => {
                const posts = byDay.get(day) ?? []
                return (
                  <button
                    key={day}
                    type="button"
                    aria-label={day}
                    aria-pressed={day === selected}
                    onClick={() => choose(day)}
                    className={clsx(
                      'flex min-h-14 min-w-0 flex-col gap-0.5 border-line border-r border-b p-1.5 text-left hover:bg-hover md:min-h-20',
                      day === selected && 'outline-2 outline-accent -outline-offset-2',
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
                          {preview(post, 60) || t('diary.mediaEntry')}
                        </span>
                        <MediaMarks post={post} />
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

function preview(post: DiaryPost, length: number): string {
  const text = momentPlainText(post)
  return text.length > length ? `${sliceText(text, 0, length).trimEnd()}…` : text
}

function MediaMarks({ post }: { post: DiaryPost }) {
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
  workspaceId: string
  onWriteEntry(day: string): void
  onLocateItem(item: DiaryPost): void
}

function CalendarDayPanel({ dateKey, items, workspaceId, onWriteEntry, onLocateItem }: CalendarDayPanelProps) {
  const { t } = useTranslation()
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
                <span className="block">{preview(item, 40)}</span>
                <span className="flex items-center gap-1.5 text-sm text-tertiary">
                  {mood && t(mood.labelKey)}
                  <span className="tabular-nums">{formatMomentClock(item.createdAt)}</span>
                  <MediaMarks post={item} />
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
