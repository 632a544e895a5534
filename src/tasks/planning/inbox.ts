/*
 * Formats due dates and distances in hours for the chosen language through `Intl`.
 */
import type { Task } from '@/api/routes/tasks'
import { parseServerTimestamp } from '@/lib/serverTime'

/** null: the task has no due date. */
export function formatTaskDueLabel({ dueAt, dueDate }: Pick<Task, 'dueAt' | 'dueDate'>, isChinese: boolean) {
  if (!dueAt && !dueDate) return null
  const date = new Date((dueAt || `${dueDate}T00:00:00`).replace(' ', 'T'))
  // An unreadable time falls back to the raw due day, which may be null.
  if (Number.isNaN(date.getTime())) return dueDate
  return new Intl.DateTimeFormat(isChinese ? 'zh-CN' : undefined, {
    month: 'short',
    day: 'numeric',
    ...(dueAt && { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }),
  }).format(date)
}

export function formatRelativeHours(instant: string, isChinese: boolean, now = Date.now()): string {
  const time = parseServerTimestamp(instant)
  if (!time) return ''
  // Positive means ahead: 100 minutes from now gives 2, and 20 minutes gives 0, which `numeric:
  // 'auto'` puts into words.
  const hours = Math.round((time - now) / 3_600_000)
  return new Intl.RelativeTimeFormat(isChinese ? 'zh-CN' : undefined, { numeric: 'auto' }).format(hours, 'hour')
}
