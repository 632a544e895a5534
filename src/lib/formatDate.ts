import { isDateKey, parseLocalDateKey } from './dateKeys'
import { parseServerDate } from './serverTime'
import { getTimeZone } from './timeZone'

/* Use one of the first four formats; the others belong to the places named beside them. */

/** A server timestamp, a date key (YYYY-MM-DD) or an instant. Invalid values are formatted as "". */
export type DateInput = string | number | Date | null | undefined
export type Age = 'justNow' | 'minutesAgo' | 'hoursAgo' | 'daysAgo'

/** Dec 24, 2026 */
export const formatDay = createFormatter({ dateStyle: 'medium' })
/** Dec 24, 2026, 7:42 AM. */
export const formatDayAndTime = createFormatter({ dateStyle: 'medium', timeStyle: 'short' })
/** December 2026 */
export const formatMonth = createFormatter({ year: 'numeric', month: 'long' })
const twoDigitTime = { hour: '2-digit', minute: '2-digit' } as const
const numericTime = { month: 'numeric', day: 'numeric', ...twoDigitTime } as const
const numberFormat = new Intl.NumberFormat('en')
let language: string | undefined

/** "5 minutes ago". Returns "" for times older than `days` days. `getText` translates an age. */
export function formatRelative(
  moment: DateInput,
  getText: (age: Age, count?: number) => string,
  days = 7,
  now = Date.now(),
): string {
  const date = toDate(moment)
  if (!date) return ''
  const minutes = Math.floor((now - date.getTime()) / 60_000)
  const hours = Math.floor(minutes / 60)
  if (minutes < 1) return getText('justNow')
  if (hours < 1) return getText('minutesAgo', minutes)
  if (hours < 24) return getText('hoursAgo', hours)
  return hours < days * 24 ? getText('daysAgo', Math.floor(hours / 24)) : ''
}

/** "7:42 AM", for "Saved at …". */
export const formatClock = createFormatter({ timeStyle: 'short' })
/** With seconds, to tell versions apart. */
export const formatWithSeconds = createFormatter({ dateStyle: 'medium', timeStyle: 'medium' })
/** Log lines. */
export const formatClockSeconds = createFormatter({ timeStyle: 'medium' })
/** Versions and comments, once `formatRelative` returns "". */
export const formatRecentTime = createFormatter({ month: 'short', day: 'numeric', ...twoDigitTime })
/** Guests' comments. */
export const formatRecentClock = createFormatter({ month: 'short', day: 'numeric', ...twoDigitTime, hourCycle: 'h23' })
/** Messages of the assistant, the last check for updates. */
export const formatNumericTime = createFormatter({ month: '2-digit', day: '2-digit', ...twoDigitTime })
/** Chart labels. */
export const formatNumericDay = createFormatter({ month: 'numeric', day: 'numeric' })
/** Expiry of a share link, the same in both languages. */
export const formatExpiry = createFormatter(
  { year: 'numeric', month: '2-digit', day: '2-digit', ...twoDigitTime, hourCycle: 'h23' },
  'zh-CN',
)

/** Creation time of a task, the same in both languages: 2026-12-24 07:42 */
export const formatSortableTime = createFormatter({ dateStyle: 'short', timeStyle: 'short' }, 'sv-SE')
/** Events of the task statistics, the same in both languages: 12/24 07:42 */
export const formatEventTime = createFormatter(
  { month: '2-digit', day: '2-digit', ...twoDigitTime, hourCycle: 'h23' },
  'zh-CN',
)
/** Days of imported memos, the same in both languages: 2026/12/24 */
export const formatSortableDay = createFormatter({ year: 'numeric', month: '2-digit', day: '2-digit' }, 'zh-CN')
/** Journal header. */
export const formatFullDay = createFormatter({ dateStyle: 'full' })
/** Task calendar and timeline. */
export const formatWeekday = createFormatter({ weekday: 'short' })
export const formatWholeWeekday = createFormatter({ weekday: 'long' })
export const formatDayOfMonth = createFormatter({ day: 'numeric' })
export const formatShortMonth = createFormatter({ month: 'short' })
export const formatWholeMonth = createFormatter({ month: 'long' })
export const formatShortDay = createFormatter({ month: 'short', day: 'numeric' })
export const formatLongDay = createFormatter({ month: 'long', day: 'numeric' })
export const formatShortDayOfWeek = createFormatter({ month: 'short', day: 'numeric', weekday: 'long' })
export const formatLongDayOfWeek = createFormatter({ month: 'long', day: 'numeric', weekday: 'long' })
/** Day plans. */
export const formatPlannedDay = createFormatter({ month: 'short', day: 'numeric', weekday: 'short' })
export const formatMyDay = createFormatter({ month: 'long', day: 'numeric', weekday: 'short' })
const formatWithoutYear = createFormatter(numericTime)
const formatWithYear = createFormatter({ year: 'numeric', ...numericTime })

/** Rows of the tree. Includes the year unless it is the current one. */
export function formatUpdateTime(moment: DateInput, now = new Date()): string {
  const isOtherYear = toDate(moment)?.getFullYear() !== now.getFullYear()
  return isOtherYear ? formatWithYear(moment) : formatWithoutYear(moment)
}

/** Inbox tasks: `justNow`, "5 minutes ago", "in 3 hours". */
export function formatRelativeHours(moment: DateInput, justNow: string, now = Date.now()): string {
  const date = toDate(moment)
  if (!date) return ''
  const minutes = Math.round((date.getTime() - now) / 60_000)
  if (minutes === 0) return justNow
  const hours = Math.round(minutes / 60)
  const formatter = new Intl.RelativeTimeFormat(language, { numeric: 'auto' })
  return hours === 0 ? formatter.format(minutes, 'minute') : formatter.format(hours, 'hour')
}

/** 12,345 */
export const formatNumber = (value: number) => numberFormat.format(value)

/** Only called by `src/i18n`. */
export function setDateLanguage(code: string): void {
  language = code
}

function createFormatter(options: Intl.DateTimeFormatOptions, fixedLocale?: string): (moment: DateInput) => string {
  let formatter: Intl.DateTimeFormat | undefined
  let formatterLocale: string | undefined
  let formatterZone: string | undefined
  return (moment) => {
    const date = toDate(moment)
    if (!date) return ''
    const locale = fixedLocale ?? language
    const zone = getTimeZone()
    // A formatter keeps the time zone in which it was created.
    if (!formatter || formatterLocale !== locale || formatterZone !== zone) {
      formatter = new Intl.DateTimeFormat(locale, options)
      formatterLocale = locale
      formatterZone = zone
    }
    return formatter.format(date)
  }
}

function toDate(moment: DateInput): Date | null {
  if (typeof moment === 'string') return isDateKey(moment) ? parseLocalDateKey(moment) : parseServerDate(moment)
  if (moment === null || moment === undefined) return null
  const date = new Date(moment)
  return Number.isNaN(date.getTime()) ? null : date
}
