/*
 * Sorts tasks into the filters and counts them for the statistics. The counts use the same
 * predicate as the filter, so they agree with what it lets through. Days and times are compared as
 * text, which works because zero-padded keys sort by date.
 */
import type { Task, TaskFilter, TaskStats } from '@/api/routes/tasks'
import { addDaysToDateKey, toLocalDateTime } from '@/lib/dateKeys'
import { taskDueDay } from './fields'
import { isDone } from './tree'

type Due = Pick<Task, 'isCompleted' | 'dueAt' | 'dueDate'>

/** Past its due time, or past its due day if it has no time. `now`: local time to the minute, "2024-05-06T09:30". */
export function isTaskOverdue(task: Due, now = toLocalDateTime()): boolean {
  const day = taskDueDay(task)
  if (day === null || isDone(task)) return false
  // A space sorts before "T", so without the replacement "2024-05-06 18:00" would already be
  // overdue at "2024-05-06T09:30".
  return task.dueAt ? task.dueAt.replace(' ', 'T') < now : day < now.slice(0, 10)
}

export function matchesTaskFilter(task: Due, filter: TaskFilter, now: string): boolean {
  if (filter === 'all') return true
  if (filter === 'completed') return isDone(task)
  if (filter === 'overdue') return isTaskOverdue(task, now)
  const today = now.slice(0, 10)
  const due = taskDueDay(task)
  if (isDone(task) || !due) return false
  switch (filter) {
    case 'today':
      return due === today
    case 'week':
      // Today and the next six days: on 2024-05-06, up to 2024-05-12.
      return due >= today && due <= addDaysToDateKey(today, 6)
  }
}

export function computeTaskStats(tasks: readonly Due[], now: string): TaskStats {
  const count = (filter: TaskFilter) => tasks.filter((task) => matchesTaskFilter(task, filter, now)).length
  const completed = count('completed')
  return {
    total: tasks.length,
    completed,
    pending: tasks.length - completed,
    today: count('today'),
    overdue: count('overdue'),
    week: count('week'),
  }
}
