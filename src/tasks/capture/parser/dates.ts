import {
  boundary,
  boundaryOrTime,
  type Context,
  englishEnding,
  halfDayEnding,
  type Matcher,
  type TimeOfDay,
  until,
} from './matchers'
import type { TextRange } from './ranges'

/** All days are local midnights. */
interface Day {
  date: Date
}

export const weekdayNames =
  'sun(?:day)?|mon(?:day)?|tue(?:s(?:day)?)?|wed(?:nesday)?|thu(?:r(?:s(?:day)?)?)?|fri(?:day)?|sat(?:urday)?'

/** The nearest words: each key asks for each date, however long the text is. */
const nearby = 12
const chineseDays = ['今', '明', '后', '大后']
/** "Report by Friday" is due on Friday. */
const by = '(?:\\b(?:on|by|due)\\s+)?'
const year = '(?:,?\\s*(\\d{4})(?!\\d))?'

export const startOfDay = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate())

export function addDays(date: Date, days: number): Date {
  const next = new Date(date)
  next.setDate(next.getDate() + days)
  return next
}

/** The same day of another month, or its last; the time of day stays. */
export function addMonths(date: Date, months: number): Date {
  const next = new Date(date)
  next.setDate(1)
  next.setMonth(next.getMonth() + months)
  next.setDate(Math.min(date.getDate(), lengthOfMonth(next)))
  return next
}

export const lengthOfMonth = (date: Date) => new Date(date.getFullYear(), date.getMonth() + 1, 0).getDate()

export function at(day: Date, { hour, minute }: TimeOfDay): Date {
  return new Date(day.getFullYear(), day.getMonth(), day.getDate(), hour, minute)
}

/** Whether it is still to come. Without a time, the whole of today is. */
export const isAhead = (day: Date, { now, time }: Context) => (time ? at(day, time) >= now : day >= startOfDay(now))

/** The next time that this day of the year comes, leap days included. */
export function nextMonthAndDay(month: number, day: number, context: Context): Date | undefined {
  if (month < 1 || month > 12 || day < 1 || day > 31) return undefined
  for (let year = context.now.getFullYear(), last = year + 6; year <= last; year += 1) {
    const date = new Date(year, month - 1, day)
    if (date.getMonth() === month - 1 && isAhead(date, context)) return date
  }
  return undefined
}

export function thisWeekday(weekday: number, context: Context): Date {
  const today = startOfDay(context.now)
  const days = (weekday - today.getDay() + 7) % 7
  return addDays(today, days === 0 && !isAhead(today, context) ? 7 : days)
}

export const chineseWeekday = (sign: string) => ('日天'.includes(sign) ? 0 : '一二三四五六'.indexOf(sign) + 1)

export const monthNames = `jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?
  |oct(?:ober)?|nov(?:ember)?|dec(?:ember)?`.replace(/\s+/g, '')

export function weekdayOf(name = ''): number {
  return ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'].indexOf(name.slice(0, 3).toLowerCase())
}

const inDays = (days: number, { now }: Context) => ({ date: addDays(startOfDay(now), days) })

const before = ({ text }: Context, { start }: TextRange) => text.slice(Math.max(0, start - nearby), start)

const behind = ({ text }: Context, { end }: TextRange) => text.slice(end, end + nearby)

export const dates: readonly Matcher<Day>[] = [
  {
    pattern: /(?:(今年|明年|后年|(?<!\d)\d{4}年)\s*)?(\d{1,2})月(\d{1,2})[日号](?:[之以]前|前(?![台面门厅排锋后]))?/g,
    read: ([, written, month, day], context, range) =>
      isRange(context, range) ? undefined : namedDay(Number(month), day, writtenYear(written, context), context),
  },
  {
    pattern: /(?:\b(?:on|by|due)\s+)?(?<![\w./-])(\d{4})([-/.])(\d{1,2})\2(\d{1,2})(?![\w/:-]|\.\d)/g,
    read: ([, written, , month, day], context, range) =>
      isRange(context, range) ? undefined : namedDay(Number(month), day, written, context),
  },
  {
    // "3/15" with nothing around it; "3/5" may be a fraction, "3.15" and "3-15" anything.
    pattern: /(?<![\w.:/~-])(?<!\S)(?:(?:on|by|due)\s+)?(\d{1,2})\/(\d{1,2})(?=$|[\s,，。;；])/g,
    read([all, month, day], context, range) {
      const isAtEdge = /^[a-z]/i.test(all) || !before(context, range).trim() || !behind(context, range).trim()
      if (Number(day) <= 12 || !isAtEdge || isRange(context, range)) return undefined
      return asDay(nextMonthAndDay(Number(month), Number(day), context))
    },
  },
  {
    pattern: new RegExp(`${by}\\b(${monthNames})\\.?\\s+(\\d{1,2})(?:st|nd|rd|th)?(?!\\d)${year}`, 'gi'),
    after: englishEnding,
    read: ([all, name = '', day, written], context, range) =>
      isRange(context, range) ||
      (name === 'may' && !written && !/^(?:on|by|due)\s/i.test(all) && /^\s+[a-z]/i.test(behind(context, range)))
        ? undefined
        : namedDay(monthOf(name), day, written, context),
  },
  {
    pattern: new RegExp(`${by}\\b(\\d{1,2})(?:st|nd|rd|th)?\\s+(${monthNames})\\b\\.?${year}`, 'gi'),
    after: englishEnding,
    read: ([, day, month, written], context, range) =>
      isRange(context, range) ? undefined : namedDay(monthOf(month), day, written, context),
  },
  ...ending('(大后|今|明|(?<!大)后)天', ([, word = ''], context) => inDays(chineseDays.indexOf(word), context)),
  {
    pattern: /[今明](?=[晚早])/g,
    after: halfDayEnding,
    read: ([word = ''], context) => inDays(chineseDays.indexOf(word), context),
  },
  {
    pattern: /(?:\b(?:by|due)\s+)?\b(?:today|tonight|tomorrow|day\s+after\s+tomorrow)\b(?!['’-])/gi,
    read: ([word], context) => inDays(/to(?:day|night)$/i.test(word) ? 0 : /day after/i.test(word) ? 2 : 1, context),
  },
  // "问一下周三 …" says this week's.
  ...ending(
    '((?<!一)下{1,2}个?|这个?|本)?(?<![上每]个?)(?:周|星期)([一二三四五六日天])',
    ([, which = '', sign = ''], context) => {
      const weekday = chineseWeekday(sign)
      const weeks = which.split('下').length - 1
      return { date: weeks > 0 ? weekdayInWeeks(weekday, weeks, context) : thisWeekday(weekday, context) }
    },
  ),
  {
    pattern: new RegExp(`${by}\\b(?:(next|this)\\s+)?(${weekdayNames})\\b\\.?`, 'gi'),
    after: englishEnding,
    read([all, which, name = ''], context, range) {
      // They sat in the sun: alone, these are no days.
      const isWord = /^(?:sun|sat|wed)$/i.test(name) && !which && !/^(?:on|by|due)\s/i.test(all)
      if (isWord && !/^\s+(?:at\s+)?\d/i.test(behind(context, range))) return undefined
      if (isRange(context, range) || /\b(?:every|last|each)\s+$/i.test(before(context, range))) return undefined
      if (/^\s+the\s+\d/i.test(behind(context, range))) return undefined
      return { date: (which?.toLowerCase() === 'next' ? nextWeekday : thisWeekday)(weekdayOf(name), context) }
    },
  },
  {
    pattern: /(?:(今年|明年|后年|(?<!\d)\d{4}年)\s*)?(?<![\d第])(\d{1,2})月(?!\s*\d{1,2}[日号])/g,
    after: boundary,
    read([, written, month], context, range) {
      if (/每\s*$/.test(before(context, range)) || isRange(context, range)) return undefined
      return namedDay(Number(month), '1', writtenYear(written, context), context)
    },
  },
  {
    pattern: new RegExp(`\\bin\\s+(${monthNames})\\b\\.?`, 'gi'),
    after: englishEnding,
    read: ([, month], context) => asDay(nextMonthAndDay(monthOf(month), 1, context)),
  },
]

function nextWeekday(weekday: number, context: Context): Date {
  const day = thisWeekday(weekday, context)
  const today = startOfDay(context.now)
  return day.getTime() === today.getTime() ? addDays(today, 7) : day
}

/** "下周一" is the Monday of the next week, on a Sunday as on a Monday. */
function weekdayInWeeks(weekday: number, weeks: number, { now }: Context): Date {
  const fromMonday = (day: number) => (day + 6) % 7
  return addDays(startOfDay(now), weeks * 7 + fromMonday(weekday) - fromMonday(now.getDay()))
}

function monthOf(name = ''): number {
  return (
    ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'].indexOf(
      name.slice(0, 3).toLowerCase(),
    ) + 1
  )
}

function namedDay(month: number, day: string | undefined, year: string | undefined, context: Context): Day | undefined {
  if (!year) return asDay(nextMonthAndDay(month, Number(day), context))
  const date = new Date(Number(year), month - 1, Number(day))
  return Number(year) >= 1000 && date.getMonth() === month - 1 ? { date } : undefined
}

const asDay = (date: Date | undefined): Day | undefined => date && { date }

/** "2026年", "明年", "2026-": a year that is written counts. */
function writtenYear(text: string | undefined, { now }: Context): string | undefined {
  if (!text) return undefined
  const away = ['今年', '明年', '后年'].indexOf(text)
  return away < 0 ? text.slice(0, 4) : String(now.getFullYear() + away)
}

/** "周五 交" and "周五前交", but not "周五的会". */
function ending(day: string, read: (match: RegExpExecArray, context: Context) => Day): Matcher<Day>[] {
  const unlessRange: Matcher<Day>['read'] = (match, context, range) =>
    isRange(context, range) ? undefined : read(match, context)
  return [
    { pattern: new RegExp(`${day}${until}`, 'g'), read: unlessRange },
    { pattern: new RegExp(day, 'g'), after: boundaryOrTime, read: unlessRange },
  ]
}

/** Of a holiday or a choice, a task can hold one day at most: the line stays as it is. */
function isRange(context: Context, range: TextRange): boolean {
  return (
    /^\s*(?:[-–—~～到至或]|(?:to|until|through|or)\b)\s*\S/i.test(behind(context, range)) ||
    /(?:[-–—~～到至或]|\b(?:to|until|through|or))\s*$/i.test(before(context, range))
  )
}
