/*
 * Shows figures about tasks under five tabs. `TaskFigures` only keeps the chosen tab and passes
 * all its props on to the view. Overview and Details work on the tasks, while Records, Trends and
 * HeatMap work on dated events, which the caller has already derived. Grouping by project, week
 * and day is left to helpers, so the views mainly turn numbers into labels, widths and colors.
 */
import clsx from 'clsx'
import { CalendarX, CircleCheck, FolderKanban, ListTodo } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Habit, HabitCheckin, HabitStats } from '@/api/routes/habits'
import type { Task, TaskProject, TaskStats } from '@/api/routes/tasks'
import { formatSortableTime } from '@/lib/formatDate'
import { heatmapColorClass, parseDateValue, percentOf } from '../planning/stats'
import { taskStatusLabels } from '../rows/statusAndPriority'
import { titleText } from '../rows/titleParts'
import { buildHeatMap, countByProject, countByWeek, type DatedEvent } from './figures'
import {
  CardGrid,
  ProjectProgressList,
  StatCard,
  StatsEmptyState,
  StatsItems,
  StatsSection,
  StatsTabs,
} from './statsComponents'
import '../texts'

/**
 * Adds values derived by the caller to the props of the page. `recentEvents` feeds the list of
 * records, and `allEvents` the counts per week and day, so shortening the latter would lower those
 * counts.
 */
interface TaskFiguresProps extends TaskStatsPageProps {
  now: Date
  allEvents: readonly DatedEvent[]
  recentEvents: readonly DatedEvent[]
  overdueCount: number
  percent: number
}

export interface TaskStatsPageProps {
  tasks: readonly Task[]
  projects: readonly TaskProject[]
  taskStats: TaskStats | null
  /** null: not available from the server or this device. */
  habits: readonly Habit[] | null
  habitStats: HabitStats | null
  checkins: readonly HabitCheckin[] | null
  loading: boolean
  onRefresh(): void
}

/**
 * The names are used in translation keys and in the `View` lookup, and their order is that of the
 * tabs.
 */
const views = ['overview', 'details', 'records', 'trends', 'heatmap'] as const
/**
 * Bounds the size of the details table. The first tasks in the given order are kept.
 */
const maxDetails = 200

export function TaskFigures(props: TaskFiguresProps) {
  const { t } = useTranslation()
  const [view, setView] = useState<(typeof views)[number]>('overview')
  const tabs = views.map((name) => [name, t(`stats.task.tabs.${name}`)] as const)
  const View = { overview: Overview, details: Details, records: Records, trends: Trends, heatmap: HeatMap }[view]
  return (
    <>
      <StatsTabs value={view} values={tabs} label={t('stats.tabs.tasks')} onChange={setView} />
      <View {...props} />
    </>
  )
}

function Overview({ tasks, projects, taskStats, overdueCount, percent }: TaskFiguresProps) {
  const { t } = useTranslation()
  // Counts tasks with a non-empty `projectId`, whether or not the project is among `projects`. The
  // coverage is relative to `tasks.length`, even where the first card shows the total from
  // `taskStats`.
  const inProjectCount = tasks.filter(({ projectId }) => projectId).length
  // A name of null means no project, and undefined gets the general label for an assigned project.
  // Both have to be told apart here, because `??` treats them alike. An empty string would be kept
  // as the label.
  const rows = countByProject(tasks, projects).map(({ name, ...row }) => ({
    ...row,
    label: name ?? t(name === null ? 'tasks.noProject' : 'stats.task.projectAssigned'),
  }))
  return (
    <>
      <CardGrid>
        <StatCard icon={ListTodo} label={t('stats.task.total')} value={taskStats?.total ?? tasks.length} />
        <StatCard icon={CircleCheck} label={t('stats.task.completionRate')} value={`${percent}%`} tone="emerald" />
        <StatCard
          icon={CalendarX}
          label={t('stats.task.overdue')}
          value={overdueCount}
          tone={overdueCount > 0 ? 'rose' : 'amber'}
        />
        <StatCard
          icon={FolderKanban}
          label={t('stats.task.projectCoverage')}
          value={`${percentOf(inProjectCount, tasks.length)}%`}
        />
      </CardGrid>
      <StatsSection
        title={t('stats.task.projectBreakdown')}
        description={t('stats.task.projectCoverageHint', { count: inProjectCount })}
      >
        {rows.length > 0 ? (
          <ProjectProgressList rows={rows} />
        ) : (
          <StatsEmptyState>{t('stats.task.empty')}</StatsEmptyState>
        )}
      </StatsSection>
    </>
  )
}

/**
 * The fixed table layout lets long titles be truncated, as the column widths then don't depend on
 * the content.
 */
function Details({ tasks }: TaskFiguresProps) {
  const { t } = useTranslation()
  if (tasks.length === 0) return <StatsEmptyState>{t('stats.task.empty')}</StatsEmptyState>
  return (
    <table className="w-full table-fixed text-left">
      <thead className="border-line border-b text-sm text-tertiary">
        <tr>
          <th className="py-2 font-normal">{t('tasks.taskTitle')}</th>
          <th className="w-24 py-2 font-normal">{t('tasks.status')}</th>
          <th className="w-36 py-2 font-normal">{t('stats.task.completedAt')}</th>
        </tr>
      </thead>
      <tbody className="divide-y divide-line">
        {tasks.slice(0, maxDetails).map(({ id, title, status, completedAt }) => {
          // Where formatting the time gives an empty text, the cell shows a dash.
          const time = parseDateValue(completedAt)
          return (
            <tr key={id}>
              <td className="truncate py-1.5 pr-3">{titleText(title)}</td>
              <td className="py-1.5 text-tertiary">{t(taskStatusLabels[status])}</td>
              <td className="py-1.5 text-tertiary tabular-nums">{formatSortableTime(time) || '-'}</td>
            </tr>
          )
        })}
      </tbody>
    </table>
  )
}

/**
 * Keeps the order of the events. Each type other than `completed` is labelled as created, so a
 * further event type would need its own case here. Titles pass through `titleText`, because they
 * may contain links and pictures.
 */
function Records({ recentEvents }: TaskFiguresProps) {
  const { t } = useTranslation()
  if (recentEvents.length === 0) return <StatsEmptyState>{t('stats.task.noRecords')}</StatsEmptyState>
  return (
    <StatsItems
      items={recentEvents.map(({ id, taskTitle, eventType, time }) => ({
        id,
        title: titleText(taskTitle),
        detail: t(eventType === 'completed' ? 'stats.task.recordCompleted' : 'stats.task.recordCreated'),
        date: formatSortableTime(time),
        isCompleted: eventType === 'completed',
      }))}
    />
  )
}

function Trends({ now, allEvents }: TaskFiguresProps) {
  const { t } = useTranslation()
  const weeks = countByWeek(allEvents, now)
  // Both bars of all weeks share one scale, so their lengths can be compared: with a maximum of 8,
  // a week with 4 created and 2 completed tasks gets 50% and 25%. The 1 keeps the divisor above
  // zero when no week has events. Otherwise 0 / 0 would give a width of `NaN%`.
  const maxCount = Math.max(1, ...weeks.flatMap(({ created, completed }) => [created, completed]))
  return (
    <StatsSection title={t('stats.task.trendTitle')}>
      <ul className="space-y-1.5">
        {weeks.map(({ monday, created, completed }) => (
          <li key={monday} className="flex items-center gap-4">
            <span className="w-12 shrink-0 text-tertiary tabular-nums">{monday.slice(5).replace('-', '/')}</span>
            <span aria-hidden className="flex min-w-0 flex-1 flex-col gap-0.5">
              <span style={{ width: `${(created / maxCount) * 100}%` }} className="h-1.5 rounded-full bg-accent/40" />
              <span style={{ width: `${(completed / maxCount) * 100}%` }} className="h-1.5 rounded-full bg-success" />
            </span>
            <span className="w-40 shrink-0 text-right text-sm text-tertiary tabular-nums">
              {t('stats.task.trendLegend', { created, completed })}
            </span>
          </li>
        ))}
      </ul>
    </StatsSection>
  )
}

/**
 * Each week is a column of day cells. A count of null differs from 0: the cell keeps its place in
 * the column, but has neither color nor tooltip, while a day with 0 has both its count as tooltip
 * and the class that `heatmapColorClass` gives for 0.
 */
function HeatMap({ now, allEvents }: TaskFiguresProps) {
  const { t } = useTranslation()
  return (
    <StatsSection title={t('stats.task.heatmapTitle')}>
      <div className="flex gap-[3px] overflow-x-auto pb-2">
        {buildHeatMap(allEvents, now).map((week) => (
          <div key={week[0]?.key} className="flex flex-col gap-[3px]">
            {week.map(({ key, count }) => (
              <span
                key={key}
                title={count === null ? undefined : `${key} · ${count}`}
                className={clsx('size-3 rounded-[3px]', count !== null && heatmapColorClass(count))}
              />
            ))}
          </div>
        ))}
      </div>
    </StatsSection>
  )
}
