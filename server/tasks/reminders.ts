/*
 * Turns task rows into notices for a time window and into an overview of past and coming
 * reminders. The rows, the window and the time zone come from the caller, and nothing is read or
 * stored here. Both reminder paths take their moment from `reminderAt`, so a snooze or an all-day
 * task counts the same in each. Overdue notices are built separately, one per task and day. The
 * ids of notices are made of the row's id and its moment or day, so the same input gives the same
 * ids again.
 */
import type { ReminderNotice, ReminderOverview, ReminderOverviewItem, Task } from '@/api/routes/tasks'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { taskDueDay } from '@/tasks/model/fields'
import { instantOf, localDay } from '../requests/clientTime'

export interface StoredReminder extends Pick<Task, 'title' | 'dueAt' | 'dueDate' | 'userId' | 'workspaceId'> {
  id: string
  taskId: string
  offsetMinutes: number
  enabled: 0 | 1
  snoozedUntil: string | null
}

interface Window {
  /** Milliseconds since the epoch. `since` is inclusive, `until` exclusive. */
  since: number
  until: number
  zone: string
}

/** Reminders of all-day tasks are relative to this time, and overdue tasks are reported at it every day. */
const allDayReminderTime = '09:00'

/** The reminders due in a window. Notices are identified by reminder and time, because snoozed ones fire again. */
export function firedReminders(reminders: readonly StoredReminder[], window: Window): ReminderNotice[] {
  // `enabled` isn't looked at here, so a disabled reminder would fire too if it were passed in.
  return reminders.flatMap((reminder) => {
    const moment = reminderAt(reminder, window.zone)
    return isWithin(moment, window)
      ? { reminderId: `${reminder.id}@${moment}`, type: 'task_reminder' as const, taskTitle: reminder.title }
      : []
  })
}

type Reminder = Pick<StoredReminder, 'dueAt' | 'dueDate' | 'offsetMinutes' | 'snoozedUntil'>

/** The time of a reminder in milliseconds since the epoch, or `undefined` without a due date. */
function reminderAt(reminder: Reminder, zone: string): number | undefined {
  // A snooze replaces the due time and the offset altogether.
  if (reminder.snoozedUntil) return Date.parse(reminder.snoozedUntil)
  const day = taskDueDay(reminder)
  if (!day) return undefined
  // An all-day task due on 2024-05-10 with an offset of 30 gives 08:30 of that day in `zone`.
  return instantOf(reminder.dueAt ?? `${day}T${allDayReminderTime}`, zone) - reminder.offsetMinutes * 60_000
}

function isWithin(moment: number | undefined, { since, until }: Window): moment is number {
  return moment !== undefined && moment >= since && moment < until
}

export function overdueNotices(
  tasks: readonly Pick<Task, 'id' | 'title' | 'dueAt' | 'dueDate'>[],
  window: Window,
): ReminderNotice[] {
  const notices: ReminderNotice[] = []
  const last = localDay(window.zone, new Date(window.until))
  // A window can span several days. From the 1st at 08:00 to the 3rd at 08:00, the loop visits
  // three days, but 09:00 on the 3rd lies outside, so only the 1st and 2nd are reported.
  for (let day = localDay(window.zone, new Date(window.since)); day <= last; day = addDaysToDateKey(day, 1)) {
    if (!isWithin(instantOf(`${day}T${allDayReminderTime}`, window.zone), window)) continue
    for (const task of tasks) {
      const due = taskDueDay(task)
      // A task that is due on `day` itself isn't overdue yet.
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
    // This comes first, so that disabled reminders without a date are still listed. Enabled ones
    // without a date, or later than `last`, appear in no list.
    if (reminder.enabled !== 1) overview.disabled.push(item)
    else if (moment === undefined) continue
    else if (moment < now) overview.missed.push(item)
    else if (localDay(zone, new Date(moment)) === today) overview.today.push(item)
    else if (localDay(zone, new Date(moment)) <= last) overview.upcoming.push(item)
  }
  return overview
}
