import { t } from '@/i18n'
import { clockOf, isDayWithinReach, toDateKey } from '@/lib/dateKeys'
import { parseServerDate } from '@/lib/serverTime'
import '../texts'

/** "" for what is no time. */
export function formatMomentClock(timestamp: string): string {
  const date = parseServerDate(timestamp)
  return date ? clockOf(date) : ''
}

/** The local day. */
export function momentDay(timestamp: string): string {
  const date = parseServerDate(timestamp)
  return date ? toDateKey(date) : ''
}

/** How long ago, within a week; then the day and the time. */
export function formatMomentTime(timestamp: string, now = new Date()): string {
  const date = parseServerDate(timestamp)
  if (!date) return timestamp
  const minutes = Math.floor((now.getTime() - date.getTime()) / 60_000)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (minutes < 1) return t('diary.justNow')
  if (minutes < 60) return t('diary.minutesAgo', { n: minutes })
  if (hours < 24) return t('diary.hoursAgo', { n: hours })
  if (days < 7) return t('diary.daysAgo', { n: days })
  const day = toDateKey(date)
  return `${date.getFullYear() === now.getFullYear() ? day.slice(5) : day} ${clockOf(date)}`
}

/** For fields of a date and a time. */
export function toDatetimeLocalValue(timestamp: string): string {
  const date = parseServerDate(timestamp)
  return date ? `${toDateKey(date)}T${clockOf(date)}` : ''
}

export function datetimeLocalToIso(value: string): string | null {
  const match = /^(\d{4}-\d{2}-\d{2})T([01]\d|2[0-3]):([0-5]\d)(?::[0-5]\d)?$/.exec(value.trim())
  if (!match || !isDayWithinReach(match[1] ?? '')) return null
  const date = new Date(value.trim())
  return Number.isNaN(date.getTime()) ? null : date.toISOString()
}
