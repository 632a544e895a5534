/*
 * Shows figures about habits and their check-ins, divided among five tabs. `HabitFigures` keeps
 * the chosen tab, groups the check-ins by day and passes both the groups and the original array to
 * the view. Overview, Week and Month look up days in the groups, while Log and Year go through the
 * array. The views keep no state of their own and take the current date from `now`, so that they
 * agree on which day is today.
 */
import clsx from 'clsx'
import { CalendarCheck, CircleCheck, Flame, Repeat2 } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Habit, HabitCheckin, HabitStats } from '@/api/routes/habits'
import { toDateKey } from '@/lib/dateKeys'
import { formatShortMonth, formatWeekday, formatWholeMonth } from '@/lib/formatDate'
import { groupBy } from '@/lib/groupBy'
import { checkinStatusClass, percentOf } from '../planning/stats'
import { monthDays, weekDays, yearMonths } from './figures'
import { CardGrid, StatCard, StatsEmptyState, StatsSection, StatsTabs, unknownValue } from './statsComponents'
import '../texts'

interface HabitFiguresProps {
  now: Date
  habits: readonly Habit[]
  habitStats: HabitStats | null
  checkins: readonly HabitCheckin[]
}

/**
 * Each name is also part of a translation key and a key of the `View` lookup below, so a new tab
 * needs all three. The order is that of the tabs.
 */
const views = ['overview', 'log', 'week', 'month', 'year'] as const
/**
 * Limits the rows that the log renders. Later entries are cut off, not paged.
 */
const maxLogEntries = 80

export function HabitFigures(props: HabitFiguresProps) {
  const { t } = useTranslation()
  const [view, setView] = useState<(typeof views)[number]>('overview')
  const tabs = views.map((name) => [name, t(`stats.habit.tabs.${name}`)] as const)
  // The components are defined at module level, so their identity is stable and a rerender doesn't
  // remount the view. Choosing another tab does.
  const View = { overview: Overview, log: Log, week: Week, month: Month, year: Year }[view]
  // Grouped again only when the array itself is another one, so callers should keep its identity
  // while nothing has changed. The keys are the `checkinDate` strings, which must have the same
  // format as the results of `toDateKey`, `weekDays` and `monthDays`, or the lookups find nothing.
  const checkinsByDay = useMemo(() => groupBy(props.checkins, ({ checkinDate }) => checkinDate), [props.checkins])
  return (
    <>
      <StatsTabs value={view} values={tabs} label={t('stats.tabs.habits')} onChange={setView} />
      <View {...props} checkinsByDay={checkinsByDay} />
    </>
  )
}

type ViewProps = HabitFiguresProps & { checkinsByDay: ReadonlyMap<string, readonly HabitCheckin[]> }

function Overview({ habits, habitStats, checkinsByDay, now }: ViewProps) {
  const { t } = useTranslation()
  // Partial check-ins count in full: with 6 successes, 2 partial ones and 10 check-ins in total,
  // the rate is that of 8 out of 10. Without `habitStats` the sum is 0, but the card then shows
  // `unknownValue` instead of a rate. A streak of 0 is still shown as 0, because `??` only
  // replaces null and undefined.
  const successCount = (habitStats?.successCount ?? 0) + (habitStats?.partialCount ?? 0)
  return (
    <CardGrid>
      <StatCard icon={Repeat2} label={t('stats.habit.habitCount')} value={habits.length} />
      <StatCard icon={Flame} label={t('stats.habit.currentStreak')} value={habitStats?.currentStreak ?? unknownValue} />
      <StatCard
        icon={CircleCheck}
        label={t('stats.habit.successRate')}
        value={habitStats ? `${percentOf(successCount, habitStats.totalCheckins)}%` : unknownValue}
      />
      <StatCard
        icon={CalendarCheck}
        label={t('stats.habit.todayCheckins')}
        value={checkinsByDay.get(toDateKey(now))?.length ?? 0}
      />
    </CardGrid>
  )
}

/**
 * Lists the check-ins in the order in which they were passed, without sorting, so the caller
 * decides which ones fall within the limit.
 */
function Log({ checkins }: ViewProps) {
  const { t } = useTranslation()
  if (checkins.length === 0) return <StatsEmptyState>{t('stats.habit.noLogs')}</StatsEmptyState>
  return (
    <ul className="divide-y divide-line">
      {checkins.slice(0, maxLogEntries).map(({ id, habitTitle, note, checkinDate, status }) => (
        <li key={id} className="flex items-center gap-3 py-2">
          <span className="min-w-0 flex-1">
            <span className="block truncate">{habitTitle}</span>
            <span className="block truncate text-sm text-tertiary">{note || t('stats.habit.emptyNote')}</span>
          </span>
          <span className="shrink-0 text-sm text-tertiary tabular-nums">{checkinDate}</span>
          <span className={clsx('rounded-[4px] px-1.5 text-sm', checkinStatusClass(status))}>
            {t(`habits.status.${status}`)}
          </span>
        </li>
      ))}
    </ul>
  )
}

function Week({ habits, checkinsByDay, now }: ViewProps) {
  const { t } = useTranslation()
  // Archived habits get no row here, although the number in Overview is that of all `habits`. If
  // every habit is archived, the empty state is shown instead of a table without rows.
  const activeHabits = habits.filter(({ archivedAt }) => !archivedAt)
  if (activeHabits.length === 0) return <StatsEmptyState>{t('stats.habit.noActiveHabits')}</StatsEmptyState>
  // The keys serve as columns, as lookups in `checkinsByDay` and, cut by `slice(8)`, as headings:
  // `2025-03-07` becomes `07` after the weekday.
  const days = weekDays(now)
  return (
    <div className="overflow-x-auto">
      <table className="w-full min-w-150 text-left">
        <thead className="border-line border-b text-sm text-tertiary">
          <tr>
            <th className="py-2 font-normal">{t('habits.title')}</th>
            {days.map((day) => (
              <th key={day} className="py-2 font-normal tabular-nums">
                {`${formatWeekday(day)} ${day.slice(8)}`}
              </th>
            ))}
          </tr>
        </thead>
        <tbody className="divide-y divide-line">
          {activeHabits.map((habit) => (
            <tr key={habit.id}>
              <th className="max-w-48 truncate py-2 pr-3 font-normal">{habit.title}</th>
              {days.map((day) => {
                // If a habit has several check-ins on one day, the first in the order of
                // `checkins` decides. A day without any gives undefined, which leads to the faint
                // text for no check-in.
                const status = checkinsByDay.get(day)?.find(({ habitId }) => habitId === habit.id)?.status
                return (
                  <td key={day} className="py-2 pr-2">
                    <span
                      className={clsx(
                        'text-sm',
                        status ? 'rounded-[4px] px-1.5' : 'text-faint',
                        status && checkinStatusClass(status),
                      )}
                    >
                      {t(status ? `habits.status.${status}` : 'stats.habit.noCheckin')}
                    </span>
                  </td>
                )
              })}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}

function Month({ checkinsByDay, now }: ViewProps) {
  const { t } = useTranslation()
  // Days are compared as strings. The first seven characters are year and month, so with today at
  // `2025-03-07`, a cell for `2025-02-28` is faded, and only the cell with the identical key is
  // outlined.
  const today = toDateKey(now)
  return (
    <StatsSection title={t('stats.habit.monthTitle')} description={`${now.getFullYear()} ${formatWholeMonth(now)}`}>
      <div className="grid max-w-xl grid-cols-7 gap-1">
        {monthDays(now).map((day) => {
          // Days without check-ins have no entry in the map, hence the 0. The number covers
          // check-ins of every status and all habits, so it isn't a count of successes.
          const count = checkinsByDay.get(day)?.length ?? 0
          return (
            <div
              key={day}
              title={`${day} · ${count}`}
              className={clsx(
                'flex h-12 flex-col items-center justify-center rounded-button tabular-nums',
                day.slice(0, 7) !== today.slice(0, 7) && 'opacity-35',
                count > 0 ? 'bg-success-muted' : 'bg-hover',
                day === today && 'outline-2 outline-accent',
              )}
            >
              <span className="text-sm text-tertiary">{Number(day.slice(8))}</span>
              <span className={count > 0 ? 'font-medium' : 'text-faint'}>{count}</span>
            </div>
          )
        })}
      </div>
    </StatsSection>
  )
}

function Year({ checkins, now }: ViewProps) {
  const { t } = useTranslation()
  return (
    <div className="grid grid-cols-2 gap-3 md:grid-cols-4">
      {yearMonths(now).map((month) => {
        // `month` is a prefix such as `2025-03`, which matches each day of that month in
        // `checkinDate`. Adding `-01` below makes it a full date for the formatter. The total and
        // the numbers per status are taken from these same rows.
        const rows = checkins.filter(({ checkinDate }) => checkinDate.startsWith(month))
        return (
          <div key={month} className="rounded-card border border-line bg-elevated px-4 py-3">
            <p className="text-sm text-tertiary">{formatShortMonth(`${month}-01`)}</p>
            <p className="font-semibold text-xl tabular-nums">{rows.length}</p>
            <p className="flex gap-1.5 pt-1">
              {(['success', 'partial', 'failure'] as const).map((status) => (
                <span
                  key={status}
                  title={t(`habits.status.${status}`)}
                  className={clsx('rounded-[4px] px-1.5 text-sm tabular-nums', checkinStatusClass(status))}
                >
                  {rows.filter((row) => row.status === status).length}
                </span>
              ))}
            </p>
          </div>
        )
      })}
    </div>
  )
}
