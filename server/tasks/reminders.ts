import type { ReminderNotice, ReminderOverview, ReminderOverviewItem, Task } from '@/api/routes/tasks'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { taskDueDay } from '@/tasks/model/fields'
import { instantOf, localDay } from '../requests/clientTime'

/** With the task that it is about, its owner and its space. */
export interface StoredReminder extends Pick<Task, 'title' | 'dueAt' | 'dueDate' | 'userId' | 'workspaceId'> {
  id: string
  taskId: string
  offsetMinutes: number
  enabled: 0 | 1
  snoozedUntil: string | null
}

interface Window {
  /** Both in milliseconds since the epoch; the first belongs to the window, the second to the next one. */
  since: number
  until: number
  zone: string
}

/** A task that is due on a whole day counts from nine in the morning. */
const morning = '09:00'

/** A snoozed reminder fires again, so a notice names reminder and moment. */
export function firedReminders(reminders: readonly StoredReminder[], window: Window): ReminderNotice[] {
  return reminders.flatMap((reminder) => {
    const moment = reminderAt(reminder, window.zone)
    return isWithin(moment, window)
      ? { reminderId: `${reminder.id}@${moment}`, type: 'task_reminder' as const, taskTitle: reminder.title }
      : []
  })
}

type Reminder = Pick<StoredReminder, 'dueAt' | 'dueDate' | 'offsetMinutes' | 'snoozedUntil'>

/** When it fires, in milliseconds since the epoch; undefined: the task has no due date. */
function reminderAt(reminder: Reminder, zone: string): number | undefined {
  if (reminder.snoozedUntil) return Date.parse(reminder.snoozedUntil)
  const day = taskDueDay(reminder)
  if (!day) return undefined
  return instantOf(reminder.dueAt ?? `${day}T${morning}`, zone) - reminder.offsetMinutes * 60_000
}

function isWithin(moment: number | undefined, { since, until }: Window): moment is number {
  return moment !== undefined && moment >= since && moment < until
}

/** Each morning, for tasks whose day has passed. */
export function overdueNotices(
  tasks: readonly Pick<Task, 'id' | 'title' | 'dueAt' | 'dueDate'>[],
  window: Window,
): ReminderNotice[] {
  const notices: ReminderNotice[] = []
  const last = localDay(window.zone, new Date(window.until))
  for (let day = localDay(window.zone, new Date(window.since)); day <= last; day = addDaysToDateKey(day, 1)) {
    if (!isWithin(instantOf(`${day}T${morning}`, window.zone), window)) continue
    for (const task of tasks) {
      const due = taskDueDay(task)
      if (due && due < day) {
        notices.push({ reminderId: `${task.id}@${day}`, type: 'overdue_daily', taskTitle: task.title })
      }
    }
  }
  return notices
}

export function reminderOverview(
  reminders: readonly StoredReminder[],
  { zone, days, now = Date.now() }: { zone: string; days: number; now?: number },
): ReminderOverview {
  const overview: ReminderOverview = { missed: [], today: [], upcoming: [], disabled: [] }
  const today = localDay(zone, new Date(now))
  const last = addDaysToDateKey(today, days)
  const listed = reminders
    .map((reminder) => ({ reminder, moment: reminderAt(reminder, zone) }))
    .sort((a, b) => (a.moment ?? Number.POSITIVE_INFINITY) - (b.moment ?? Number.POSITIVE_INFINITY))
  for (const { reminder, moment } of listed) {
    const { id, title, ...fields } = reminder
    const reminderAtText = moment === undefined ? null : new Date(moment).toISOString()
    const item: ReminderOverviewItem = { ...fields, reminderId: id, taskTitle: title, reminderAt: reminderAtText }
    if (reminder.enabled !== 1) overview.disabled.push(item)
    else if (moment === undefined) continue
    else if (moment < now) overview.missed.push(item)
    else if (localDay(zone, new Date(moment)) === today) overview.today.push(item)
    else if (localDay(zone, new Date(moment)) <= last) overview.upcoming.push(item)
  }
  return overview
}
