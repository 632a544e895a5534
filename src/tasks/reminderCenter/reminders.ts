/*
 * Supplies the reminder center with its group names, the wording of offsets and the choices for
 * snoozing.
 */
import '../texts'

type Translate = (
  key: `tasks.reminderCenter.${'atDue' | 'minutesBefore' | 'hoursMinutesBefore' | 'hoursBefore'}`,
  options?: Record<string, number>,
) => string

/**
 * The order here is the order on screen.
 */
export const REMINDER_CENTER_GROUPS = ['missed', 'today', 'upcoming', 'disabled'] as const

/**
 * Takes minutes before the due time: 45 gives minutes, 120 gives 2 hours, and 90 gives 1 hour and
 * 30 minutes.
 */
export function formatReminderOffsetLabel(offset: number, translate: Translate): string {
  if (offset === 0) return translate('tasks.reminderCenter.atDue')
  if (offset < 60) return translate('tasks.reminderCenter.minutesBefore', { minutes: offset })
  const hours = Math.floor(offset / 60)
  const minutes = offset % 60
  if (minutes > 0) return translate('tasks.reminderCenter.hoursMinutesBefore', { hours, minutes })
  return translate('tasks.reminderCenter.hoursBefore', { hours })
}

/**
 * Returns a function, so the time counts from the user's choice and not from when the module was
 * loaded.
 */
const fromNow = (milliseconds: number) => () => new Date(Date.now() + milliseconds).toISOString()

export const SNOOZE_PRESETS = [
  { key: '10min', label: 'tasks.reminderCenter.snooze10min', compute: fromNow(600_000) },
  { key: '1hour', label: 'tasks.reminderCenter.snooze1hour', compute: fromNow(3_600_000) },
  { key: 'tomorrow', label: 'tasks.reminderCenter.snoozeTomorrow', compute: tomorrowMorning },
] as const

/**
 * Nine o'clock local time on the next calendar day, converted to UTC. Date carries an overflowing
 * day over, so January 32 becomes February 1.
 */
function tomorrowMorning(): string {
  const now = new Date()
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1, 9).toISOString()
}
