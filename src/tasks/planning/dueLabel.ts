/*
 * Formats a task's due time as a clock label, or its due day as a short date.
 */
import type { Task } from '@/api/routes/tasks'
import { formatRecentClock, formatShortDay } from '@/lib/formatDate'

export function formatTaskDueLabel({ dueAt, dueDate }: Pick<Task, 'dueAt' | 'dueDate'>): string | null {
  if (!dueAt && !dueDate) return null
  // Without the time part, JavaScript would read a bare day as UTC midnight.
  const date = new Date((dueAt || `${dueDate}T00:00:00`).replace(' ', 'T'))
  if (Number.isNaN(date.getTime())) return dueDate
  return dueAt ? formatRecentClock(date) : formatShortDay(date)
}
