/*
 * Shows when a task is due as a short label with a calendar icon. The due day is sorted into a
 * kind relative to the current day, and this kind decides both the wording and the colours. The
 * current time comes from a hook, and the kind is worked out anew on each render.
 */
import clsx from 'clsx'
import { Calendar } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '@/i18n'
import { useNow } from '@/lib/clock'
import { addDaysToDateKey, isDateKey, parseLocalDateKey } from '@/lib/dateKeys'
import { formatWholeWeekday } from '@/lib/formatDate'
import { taskDatePart, taskTimePart } from '../model/fields'
import { isTaskOverdue } from '../model/filter'
import '../texts'

interface TaskDueBadgeProps {
  dateStr: string | null
  dueAt?: string | null
  isCompleted?: boolean
}

/** Shows coloured text for today and overdue tasks, and only a coloured icon for other days. */
export function TaskDueBadge({ dateStr, dueAt, isCompleted = false }: TaskDueBadgeProps) {
  const { t } = useTranslation()
  const now = useNow()
  const today = now.slice(0, 10)
  const day = taskDatePart(dateStr)
  // Without a valid day, nothing is rendered.
  if (!isDateKey(day)) return null
  // Completed tasks are handled first, so they stay neutral however old their date is; the overdue
  // check can therefore be told that the task is open.
  const kind = isCompleted
    ? 'past'
    : isTaskOverdue({ dueAt: dueAt ?? null, dueDate: day, isCompleted: 0 }, now)
      ? 'overdue'
      : getDueKind(day, today)
  // Kinds missing here show a weekday or a date instead.
  const labelKeys: Partial<Record<typeof kind, TextKey>> = {
    today: 'tasks.today',
    tomorrow: 'tasks.tomorrow',
    overdue: 'tasks.overdue',
  }
  const date = parseLocalDateKey(day)
  const labelKey = labelKeys[kind]
  // The month is counted from 0, hence the + 1: 2025-03-07 gives "3/7".
  const label = labelKey
    ? t(labelKey)
    : kind === 'thisWeek'
      ? formatWholeWeekday(day)
      : `${date.getMonth() + 1}/${date.getDate()}`
  const time = day === today || day === addDaysToDateKey(today, 1) ? '' : taskTimePart(dueAt)
  return (
    <span
      className={clsx(
        'inline-flex items-center gap-1.5 whitespace-nowrap text-sm tabular-nums',
        kind === 'today' && 'font-medium text-accent-strong',
        kind === 'overdue' && 'font-medium text-danger',
        !['today', 'overdue'].includes(kind) && 'text-tertiary',
      )}
    >
      <Calendar
        className={clsx(
          'size-3.5 shrink-0',
          kind === 'tomorrow' && 'text-accent',
          kind === 'thisWeek' && 'text-success',
          (kind === 'later' || kind === 'past') && 'text-faint',
        )}
      />
      {time ? `${label} ${time}` : label}
    </span>
  )
}

/**
 * Earlier days would also pass the last comparison, so callers must sort out completed and overdue
 * tasks before.
 */
function getDueKind(day: string, today: string): 'today' | 'tomorrow' | 'thisWeek' | 'later' {
  if (day === today) return 'today'
  if (day === addDaysToDateKey(today, 1)) return 'tomorrow'
  // Weeks end on Sunday. On a Wednesday this is 7 - 3 = 4; on a Sunday the remainder turns 7 into
  // 0, so the week ends the same day.
  const daysUntilSunday = (7 - parseLocalDateKey(today).getDay()) % 7
  // Date keys are zero-padded from year to day, so comparing them as strings follows the calendar.
  return day <= addDaysToDateKey(today, daysUntilSunday) ? 'thisWeek' : 'later'
}
