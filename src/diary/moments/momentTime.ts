/*
 * Converts between server timestamps, display texts and the value of a date-time input. Unreadable
 * input never throws here: it yields an empty string, the timestamp itself or `null`, depending on
 * the function.
 */
import type { TFunction } from 'i18next'
import { isSupportedDay, toDateKey, toLocalTime } from '@/lib/dateKeys'
import { formatRelative } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'
import '../texts'

/** The local time, or `''` for invalid timestamps. */
export function formatMomentClock(timestamp: string): string {
  const date = parseServerDate(timestamp)
  return date ? toLocalTime(date) : ''
}

export function momentDay(timestamp: string): string {
  const date = parseServerDate(timestamp)
  return date ? toDateKey(date) : ''
}

/** The age of a moment within a week, then its date and time. */
export function formatMomentTime(timestamp: string, translate: TFunction, now = Date.now()): string {
  const date = parseServerDate(timestamp)
  if (!date) return timestamp
  const age = formatRelative(date, (age, n) => translate(`diary.${age}`, { n }), 7, now)
  const day = toDateKey(date)
  const isThisYear = date.getFullYear() === new Date(now).getFullYear()
  // Used when there is no relative age. The year is cut off within the current year, so 2026-03-10
  // at 08:30 reads "03-10 08:30" in 2026.
  return age || `${isThisYear ? day.slice(5) : day} ${toLocalTime(date)}`
}

export function toDatetimeLocalValue(timestamp: string): string {
  const date = parseServerDate(timestamp)
  return date ? `${toDateKey(date)}T${toLocalTime(date)}` : ''
}

export function datetimeLocalToIso(value: string): string | null {
  const match = /^(\d{4}-\d{2}-\d{2})T([01]\d|2[0-3]):([0-5]\d)(?::[0-5]\d)?$/.exec(value.trim())
  if (!match || !isSupportedDay(match[1] ?? '')) return null
  // Without an offset, the string is parsed as local time, and `toISOString` then converts it to
  // UTC.
  const date = new Date(value.trim())
  return Number.isNaN(date.getTime()) ? null : date.toISOString()
}
