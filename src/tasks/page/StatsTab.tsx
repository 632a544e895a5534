/*
 * Shows the statistics page for tasks and habits, or an error with a retry button if the task
 * figures are missing after a failure. The task figures arrive from the parent, whereas the log of
 * habit check-ins is loaded here, together with a reload of the habits. `load` also serves as the
 * page's refresh action. Habits are passed on only once they are ready, and null stands for data
 * that isn't there yet.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { HabitCheckin } from '@/api/routes/habits'
import type { Task, TaskProject, TaskStats } from '@/api/routes/tasks'
import { dateKeyFromToday, mondayOf } from '@/lib/dateKeys'
import { useLoad } from '@/lib/useLoad'
import { toast } from '@/shell/feedback'
import { PageHeader } from '@/shell/PageHeader'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { planningScreens } from './planningScreens'
import type { Habits } from './useHabits'
import '../texts'

interface StatsTabProps {
  tasks: readonly Task[]
  /** undefined: not available from the server or this device. */
  taskStats: TaskStats | undefined
  /**
   * Matters only while `taskStats` is undefined: figures that are at hand stay on screen after a
   * failure.
   */
  hasFailed: boolean
  onRetry(): void
  projects: readonly TaskProject[]
  habits: Habits
}

/** Statistics of all tasks of the space, regardless of the list's filters. */
export function StatsTab({ tasks, taskStats, hasFailed, onRetry, projects, habits }: StatsTabProps) {
  const { t } = useTranslation()
  // null until a log has arrived, as distinct from an empty log. A failed refresh leaves the
  // previous log in place.
  const [checkins, setCheckins] = useState<readonly HabitCheckin[] | null>(null)
  const [isLoading, setLoading] = useState(false)
  // Taken out so that `load` depends on this function alone. `load` reloads the habits itself, so
  // depending on the whole object could make it change through its own work.
  const { reload } = habits

  const load = useLoad(
    async (isLatest) => {
      setLoading(true)
      try {
        // The first week of the year may begin in the previous year.
        const monday = mondayOf(`${dateKeyFromToday().slice(0, 4)}-01-01`)
        // For 2027, which begins on a Friday, the log starts at 2026-12-28. Both requests run side
        // by side, and if either fails, the log isn't replaced.
        const [loaded] = await Promise.all([api.getHabitCheckinLog({ from: monday, includeArchived: true }), reload()])
        if (isLatest()) setCheckins(loaded)
      } catch (error) {
        console.error('Failed to load stats center:', error)
        toast.error(t('stats.loadFailed'))
      }
      // Stands after the `try` block, so it also runs after a failure. An outdated call must not
      // end the loading state of a newer one.
      if (isLatest()) setLoading(false)
    },
    [reload, t],
  )

  const { TaskStatsPage } = planningScreens
  return (
    <>
      <PageHeader isSubheader title={t('stats.title')} detail={t('stats.subtitle')} className="max-md:hidden" />
      <div className="p-4 md:px-6 md:pt-0">
        <p className="pb-4 text-sm text-tertiary">{t('stats.summaryHint')}</p>
        {!taskStats && hasFailed ? (
          <EmptyState
            failed
            title={t('tasks.loadFailed')}
            action={
              <Button size="sm" variant="outline" onClick={onRetry}>
                {t('tasks.reminderCenter.retry')}
              </Button>
            }
          />
        ) : (
          <TaskStatsPage
            tasks={tasks}
            projects={projects}
            taskStats={taskStats ?? null}
            habits={habits.state === 'ready' ? habits.habits : null}
            habitStats={habits.stats}
            checkins={checkins}
            loading={isLoading || !taskStats}
            onRefresh={load}
          />
        )}
      </div>
    </>
  )
}
