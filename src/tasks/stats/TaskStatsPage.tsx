/*
 * Shows the statistics page with three tabs, one view at a time. The owner passes in tasks,
 * habits, check-ins and their totals, while the page itself loads this year's task activity. That
 * history is merged with events derived from the tasks, and the merged list feeds both the
 * overview and the task tab. Totals from the server take precedence, and the task list is counted
 * where they are absent. The refresh button renews both sources, the owner's data through
 * onRefresh and the history through loadEvents.
 */
import clsx from 'clsx'
import { CalendarCheck, CircleX, Flame, ListTodo, RefreshCw, Repeat2 } from 'lucide-react'
import { useCallback, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { TaskActivityEvent } from '@/api/apiExtensions'
import { formatEventTime } from '@/lib/formatDate'
import { IconButton } from '@/ui/IconButton'
import { isTaskOverdue } from '../model/filter'
import { isDone } from '../model/tree'
import { useFreshLoad } from '../panels/useFreshLoad'
import { percentOf } from '../planning/stats'
import { titleText } from '../rows/titleParts'
import { mergeEvents } from './figures'
import { HabitFigures } from './HabitFigures'
import {
  CardGrid,
  CompletionRing,
  StatCard,
  StatsEmptyState,
  StatsItemList,
  StatsTabs,
  unknownValue,
} from './statsComponents'
import { TaskFigures, type TaskStatsPageProps } from './TaskFigures'
import '../texts'

/**
 * Sent as the limit of the history request, so a year with more events arrives incomplete and its
 * figures come out too low.
 */
const maxEvents = 10_000
/**
 * Caps the list handed to the task tab; the overview takes only the first six of these.
 */
const maxRecent = 80

export function TaskStatsPage(props: TaskStatsPageProps) {
  const { tasks, taskStats, habits, habitStats, checkins, loading, onRefresh } = props
  const { t } = useTranslation()
  const [tab, setTab] = useState<'overview' | 'tasks' | 'habits'>('overview')
  // Holds loaded events only. Derived ones are added in allEvents, so this can stay empty without
  // leaving the page blank.
  const [events, setEvents] = useState<readonly TaskActivityEvent[]>([])
  const [isLoadingEvents, setLoadingEvents] = useState(false)
  const { loadFresh } = useFreshLoad()
  // A new object on each render, so it must not become a dependency of a memo or callback. The
  // year taken from it is a plain number and stays equal between renders.
  const now = new Date()
  const year = now.getFullYear()

  // Rebuilt when the year changes, which makes the effect below fetch the new year's range.
  const loadEvents = useCallback(async () => {
    setLoadingEvents(true)
    try {
      // Both ends are date keys of the current year, for example 2026-01-01 to 2026-12-31. Older
      // events reach the page only through the timestamps of tasks.
      const range = { from: `${year}-01-01`, to: `${year}-12-31`, limit: maxEvents }
      const answer = await loadFresh(() => api.getTaskActivityEvents(range))
      // Without an answer, the events and the loading flag both stay as they are.
      if (!answer) return
      setEvents(answer.value)
    } catch (error) {
      // A failed history isn't shown as an error: with no loaded events, mergeEvents still yields
      // the creation and completion of each task that has those timestamps.
      console.warn('[stats] activity history fallback', error)
      setEvents([])
    }
    setLoadingEvents(false)
  }, [loadFresh, year])

  // The void matters: React would take a returned promise for a cleanup function.
  useEffect(() => void loadEvents(), [loadEvents])

  // Newest first, which is why the slices below give the most recent events.
  const allEvents = useMemo(() => mergeEvents(events, tasks), [events, tasks])
  const recentEvents = allEvents.slice(0, maxRecent)
  const overdueCount = useMemo(() => tasks.filter((task) => isTaskOverdue(task)).length, [tasks])
  // The fallback applies to null or undefined only, so a server count of 0 is kept.
  const completed = taskStats?.completed ?? tasks.filter(isDone).length
  const total = taskStats?.total ?? tasks.length
  const percent = percentOf(completed, total)
  // An absent habit list counts as 0 here, but the card checks habits itself and shows the dash
  // instead of a number.
  const archivedCount = habits?.filter(({ archivedAt }) => archivedAt).length ?? 0
  // The inner const assertion keeps each pair a tuple with a literal key; as plain string arrays
  // they wouldn't fit StatsTabs.
  const tabs = (['overview', 'tasks', 'habits'] as const).map((name) => [name, t(`stats.tabs.${name}`)] as const)
  return (
    <div className="max-w-5xl space-y-6">
      <div className="flex flex-wrap items-center justify-between gap-4">
        <StatsTabs value={tab} values={tabs} label={t('stats.title')} onChange={setTab} />
        <div className="flex items-center gap-4">
          {!loading && (
            <CompletionRing rate={percent} completed={completed} total={total} label={t('stats.task.completionRate')} />
          )}
          <IconButton
            label={t('stats.refresh')}
            disabled={loading || isLoadingEvents}
            onClick={() => {
              // The history isn't part of the owner's data, so refreshing one wouldn't renew the
              // other.
              onRefresh()
              void loadEvents()
            }}
          >
            <RefreshCw className={clsx(isLoadingEvents && 'animate-spin')} />
          </IconButton>
        </div>
      </div>
      {loading ? (
        <StatsEmptyState>{t('stats.loading')}</StatsEmptyState>
      ) : tab === 'tasks' ? (
        <TaskFigures
          {...props}
          now={now}
          allEvents={allEvents}
          recentEvents={recentEvents}
          overdueCount={overdueCount}
          percent={percent}
        />
      ) : tab === 'habits' ? (
        habits && checkins ? (
          <HabitFigures now={now} habits={habits} habitStats={habitStats} checkins={checkins} />
        ) : (
          <StatsEmptyState>{t('habits.loadFailed')}</StatsEmptyState>
        )
      ) : (
        <>
          <CardGrid>
            <StatCard
              icon={ListTodo}
              label={t('stats.overview.totalTasks')}
              value={total}
              hint={t('stats.overview.taskCompletion', { percent })}
            />
            <StatCard
              icon={overdueCount > 0 ? CircleX : CalendarCheck}
              label={t('stats.overview.pendingTasks')}
              value={taskStats?.pending ?? total - completed}
              hint={t('stats.overview.overdueTasks', { count: overdueCount })}
              tone={overdueCount > 0 ? 'rose' : 'amber'}
            />
            <StatCard
              icon={Repeat2}
              label={t('stats.overview.activeHabits')}
              value={habits ? habits.length - archivedCount : unknownValue}
              hint={habits ? t('stats.overview.archivedHabits', { count: archivedCount }) : undefined}
              tone="emerald"
            />
            <StatCard
              icon={Flame}
              label={t('stats.overview.currentHabitStreak')}
              value={habitStats?.currentStreak ?? unknownValue}
              hint={habitStats ? t('stats.overview.totalCheckins', { count: habitStats.totalCheckins }) : undefined}
              tone="amber"
            />
          </CardGrid>
          <div className="grid gap-8 lg:grid-cols-2">
            <StatsItemList
              title={t('stats.overview.recentTaskActivity')}
              description={t('stats.overview.recentTaskActivityDesc')}
              emptyText={t('stats.task.noRecords')}
              items={recentEvents.slice(0, 6).map(({ id, taskTitle, eventType, time }) => ({
                id,
                title: titleText(taskTitle),
                detail: t(eventType === 'completed' ? 'stats.task.recordCompleted' : 'stats.task.recordCreated'),
                date: formatEventTime(time),
                isCompleted: eventType === 'completed',
              }))}
            />
            <StatsItemList
              title={t('stats.overview.recentHabitActivity')}
              description={t('stats.overview.recentHabitActivityDesc')}
              emptyText={t(checkins ? 'stats.habit.noLogs' : 'habits.loadFailed')}
              items={(checkins ?? []).slice(0, 6).map(({ id, habitTitle = '', note, checkinDate, status }) => ({
                id,
                title: habitTitle,
                detail: note || t('stats.habit.emptyNote'),
                date: checkinDate,
                isCompleted: status === 'success',
              }))}
            />
          </div>
        </>
      )}
    </div>
  )
}
