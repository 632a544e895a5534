import { isDateKey, parseLocalDateKey } from './dateKeys'
import { parseServerDate } from './serverTime'

/*
 * All date formats of the interface, in its language. Use one of the first four; the others belong to the places named
 * beside them.
 */

/** A server timestamp, a date key (YYYY-MM-DD) or an instant. Invalid values are formatted as "". */
export type Moment = string | number | Date | null | undefined
export type Age = 'justNow' | 'minutesAgo' | 'hoursAgo' | 'daysAgo'

/** Dec 24, 2026 */
export const formatDay = form({ dateStyle: 'medium' })
/** Dec 24, 2026, 7:42 AM. */
export const formatDayAndTime = form({ dateStyle: 'medium', timeStyle: 'short' })
/** December 2026 */
export const formatMonth = form({ year: 'numeric', month: 'long' })
const twoDigits = { hour: '2-digit', minute: '2-digit' } as const
const numericTime = { month: 'numeric', day: 'numeric', ...twoDigits } as const
const numbers = new Intl.NumberFormat('en')
let language: string | undefined

/** "5 minutes ago". Returns "" for times older than `days` days. `say` translates an age. */
export function formatRelative(
  moment: Moment,
  say: (age: Age, count?: number) => string,
  days = 7,
  now = Date.now(),
): string {
  const date = dateOf(moment)
  if (!date) return ''
  const minutes = Math.floor((now - date.getTime()) / 60_000)
  const hours = Math.floor(minutes / 60)
  if (minutes < 1) return say('justNow')
  if (hours < 1) return say('minutesAgo', minutes)
  if (hours < 24) return say('hoursAgo', hours)
  return hours < days * 24 ? say('daysAgo', Math.floor(hours / 24)) : ''
}

/** "7:42 AM", for "Saved at …". */
export const formatClock = form({ timeStyle: 'short' })
/** With seconds, to tell versions apart. */
export const formatToTheSecond = form({ dateStyle: 'medium', timeStyle: 'medium' })
/** Log lines. */
export const formatClockSeconds = form({ timeStyle: 'medium' })
/** Versions and comments, once `formatRelative` returns "". */
export const formatRecentTime = form({ month: 'short', day: 'numeric', ...twoDigits })
/** Guests' comments. */
export const formatRecentClock = form({ month: 'short', day: 'numeric', ...twoDigits, hourCycle: 'h23' })
/** Messages of the assistant, the last check for updates. */
export const formatNumericTime = form({ month: '2-digit', day: '2-digit', ...twoDigits })
/** Chart labels. */
export const formatNumericDay = form({ month: 'numeric', day: 'numeric' })
/** Expiry of a share link, the same in both languages. */
export const formatExpiry = form(
  { year: 'numeric', month: '2-digit', day: '2-digit', ...twoDigits, hourCycle: 'h23' },
  'zh-CN',
)

/** Creation time of a task, the same in both languages: 2026-12-24 07:42 */
export const formatSortableTime = form({ dateStyle: 'short', timeStyle: 'short' }, 'sv-SE')
/** Days of imported memos, the same in both languages: 2026/12/24 */
export const formatSortableDay = form({ year: 'numeric', month: '2-digit', day: '2-digit' }, 'zh-CN')
/** Journal header. */
export const formatFullDay = form({ dateStyle: 'full' })
/** Task calendar and timeline. */
export const formatWeekday = form({ weekday: 'short' })
export const formatWholeWeekday = form({ weekday: 'long' })
export const formatDayOfMonth = form({ day: 'numeric' })
export const formatShortMonth = form({ month: 'short' })
export const formatShortDay = form({ month: 'short', day: 'numeric' })
export const formatLongDay = form({ month: 'long', day: 'numeric' })
export const formatShortDayOfWeek = form({ month: 'short', day: 'numeric', weekday: 'long' })
export const formatLongDayOfWeek = form({ month: 'long', day: 'numeric', weekday: 'long' })
/** Day plans. */
export const formatPlannedDay = form({ month: 'short', day: 'numeric', weekday: 'short' })
export const formatMyDay = form({ month: 'long', day: 'numeric', weekday: 'short' })
const thisYear = form(numericTime)
const otherYear = form({ year: 'numeric', ...numericTime })

/** Rows of the tree. Includes the year unless it is the current one. */
export function formatUpdateTime(moment: Moment, now = new Date()): string {
  const isOtherYear = dateOf(moment)?.getFullYear() !== now.getFullYear()
  return isOtherYear ? otherYear(moment) : thisYear(moment)
}

/** Inbox tasks: `justNow`, "5 minutes ago", "in 3 hours". */
export function formatRelativeHours(moment: Moment, justNow: string, now = Date.now()): string {
  const date = dateOf(moment)
  if (!date) return ''
  const minutes = Math.round((date.getTime() - now) / 60_000)
  if (minutes === 0) return justNow
  const hours = Math.round(minutes / 60)
  const form = new Intl.RelativeTimeFormat(language, { numeric: 'auto' })
  return hours === 0 ? form.format(minutes, 'minute') : form.format(hours, 'hour')
}

/** 12,345 */
export const formatNumber = (value: number) => numbers.format(value)

/** Only called by `src/i18n`. */
export function setDateLanguage(code: string): void {
  language = code
}

function form(options: Intl.DateTimeFormatOptions, always?: string): (moment: Moment) => string {
  let made: Intl.DateTimeFormat | undefined
  let madeFor: string | undefined
  return (moment) => {
    const date = dateOf(moment)
    if (!date) return ''
    const wanted = always ?? language
    if (!made || madeFor !== wanted) {
      made = new Intl.DateTimeFormat(wanted, options)
      madeFor = wanted
    }
    return made.format(date)
  }
}

function dateOf(moment: Moment): Date | null {
  if (typeof moment === 'string') return isDateKey(moment) ? parseLocalDateKey(moment) : parseServerDate(moment)
  if (moment === null || moment === undefined) return null
  const date = new Date(moment)
  return Number.isNaN(date.getTime()) ? null : date
}
