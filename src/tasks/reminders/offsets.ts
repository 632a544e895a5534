/*
 * Holds the offered reminder offsets, in minutes before the due time, and converts between such
 * offsets and what people read or enter.
 */
import type { TextKey } from '@/i18n'
import '../texts'

type Translate = (key: TextKey, options?: Record<string, number>) => string

export const REMINDER_PRESETS = [
  { minutes: 0, labelKey: 'tasks.reminder.atDue' },
  { minutes: 5, labelKey: 'tasks.reminder.before5min' },
  { minutes: 30, labelKey: 'tasks.reminder.before30min' },
  { minutes: 60, labelKey: 'tasks.reminder.before1hour' },
  { minutes: 1440, labelKey: 'tasks.reminder.before1day' },
] as const satisfies readonly { minutes: number; labelKey: TextKey }[]

export function describeReminderOffset(minutes: number, translate: Translate): string {
  // Presets come first, so 60 and 1440 get their own labels and don't reach the ranges below.
  const preset = REMINDER_PRESETS.find((one) => one.minutes === minutes)
  if (preset) return translate(preset.labelKey)
  if (minutes < 60) return translate('tasks.reminder.customMinutes', { count: minutes })
  if (minutes < 1440) {
    // 90 minutes become 1 hour and 30 minutes.
    return translate('tasks.reminder.customHours', { hours: Math.floor(minutes / 60), minutes: minutes % 60 })
  }
  return translate('tasks.reminder.customDays', { count: Math.floor(minutes / 1440) })
}

export function customOffsetMinutes(days: number, hours: number, minutes: number): number | null {
  // Parts are rounded down and negative ones become 0, so 1.5 hours count as 1 hour, not as 90
  // minutes.
  const [d, h, m] = [days, hours, minutes].map((part) => Math.max(0, Math.floor(part))) as [number, number, number]
  // 1 day, 2 hours and 30 minutes give 1440 + 120 + 30 = 1590. A sum of 0 or NaN becomes null,
  // meaning that no offset was entered.
  return d * 1440 + h * 60 + m || null
}
