import type { Task, TaskFilter, TaskStats } from '@/api/routes/tasks'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { taskDueDay } from './fields'
import { isDone } from './tree'

type Due = Pick<Task, 'isCompleted' | 'dueAt' | 'dueDate'>

/** "Today" is the day of whoever asks. */
export function matchesTaskFilter(task: Due, filter: TaskFilter, today: string): boolean {
  if (filter === 'all') return true
  if (filter === 'completed') return isDone(task)
  const due = taskDueDay(task)
  if (isDone(task) || !due) return false
  switch (filter) {
    case 'today':
      return due === today
    case 'overdue':
      return due < today
    case 'week':
      return due >= today && due <= addDaysToDateKey(today, 6)
  }
}

export function computeTaskStats(tasks: readonly Due[], today: string): TaskStats {
  const count = (filter: TaskFilter) => tasks.filter((task) => matchesTaskFilter(task, filter, today)).length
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
