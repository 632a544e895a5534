import { boundary, boundaryOrTime, type Context, englishEnding, type TimeOfDay } from './matchers'

/** All days are local midnights. */
export interface Day {
  date: Date
}

export function startOfDay(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate())
}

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

export function lengthOfMonth(date: Date): number {
  return new Date(date.getFullYear(), date.getMonth() + 1, 0).getDate()
}

export function at(day: Date, { hour, minute }: TimeOfDay): Date {
  return new Date(day.getFullYear(), day.getMonth(), day.getDate(), hour, minute)
}

/** Is it still to come? Without a time, the whole of today is. */
export function isAhead(day: Date, { now, time }: Context): boolean {
  return time ? at(day, time) >= now : day >= startOfDay(now)
}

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

export const chineseWeekday = (sign: string) => ('日天'.includes(sign) ? 0 : '一二三四五六'.indexOf(sign) + 1)

const monthNames = `jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?
  |oct(?:ober)?|nov(?:ember)?|dec(?:ember)?`.replace(/\s+/g, '')
const weekdayNames =
  'sun(?:day)?|mon(?:day)?|tue(?:s(?:day)?)?|wed(?:nesday)?|thu(?:r(?:s(?:day)?)?)?|fri(?:day)?|sat(?:urday)?'
const monthOf = (name = '') =>
  ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'].indexOf(
    name.slice(0, 3).toLowerCase(),
  ) + 1
const weekdayOf = (name = '') =>
  ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'].indexOf(name.slice(0, 3).toLowerCase())

const asDay = (date: Date | undefined): Day | undefined => date && { date }

function namedDay(month: number, day: string | undefined, year: string | undefined, context: Context) {
  if (!year) return asDay(nextMonthAndDay(month, Number(day), context))
  const date = new Date(Number(year), month - 1, Number(day))
  return Number(year) >= 1000 && date.getMonth() === month - 1 ? { date } : undefined
}

const inDays = (days: number, { now }: Context) => ({ date: addDays(startOfDay(now), days) })

export const dates: readonly Parameters<typeof import('./matchers').collect<Day>>[0][number][] = [
  {
    pattern: /(\d{1,2})月(\d{1,2})日/g,
    read: ([, month, day], context) => asDay(nextMonthAndDay(Number(month), Number(day), context)),
  },
  {
    pattern: /(\d{1,2})[./-](\d{1,2})(?!\d)/g,
    read([, month, day], context, { start, end }) {
      const { text } = context
      if (/[\w.:/-]/.test(text[start - 1] ?? '') || /[./:：-]/.test(text[end] ?? '')) return undefined
      return asDay(nextMonthAndDay(Number(month), Number(day), context))
    },
  },
  {
    pattern: new RegExp(`\\b(${monthNames})\\.?\\s+(\\d{1,2})(?:st|nd|rd|th)?(?:,?\\s+(\\d{4})(?!\\d))?`, 'gi'),
    after: englishEnding,
    read: ([, month, day, year], context) => namedDay(monthOf(month), day, year, context),
  },
  {
    pattern: new RegExp(`\\b(\\d{1,2})(?:st|nd|rd|th)?\\s+(${monthNames})\\b\\.?(?:,?\\s+(\\d{4})(?!\\d))?`, 'gi'),
    after: englishEnding,
    read: ([, day, month, year], context) => namedDay(monthOf(month), day, year, context),
  },
  {
    pattern: /今天|明天|后天/g,
    after: boundaryOrTime,
    read: ([word], context) => inDays(['今天', '明天', '后天'].indexOf(word), context),
  },
  {
    pattern: /\b(?:today|tomorrow|day\s+after\s+tomorrow)\b/gi,
    read: ([word], context) => inDays(/^today/i.test(word) ? 0 : /^tomorrow/i.test(word) ? 1 : 2, context),
  },
  {
    // "问一下周三 …" says this week's.
    pattern: /((?<!一)下{1,2})?(?:周|星期)([一二三四五六日天])/g,
    after: boundaryOrTime,
    read: ([, next = '', sign = ''], context) => {
      const weekday = chineseWeekday(sign)
      return { date: next ? weekdayInWeeks(weekday, next.length, context) : thisWeekday(weekday, context) }
    },
  },
  {
    pattern: new RegExp(`\\b(?:(next|this)\\s+)?(${weekdayNames})\\b\\.?`, 'gi'),
    after: englishEnding,
    read: ([, which, name], context) => ({
      date: (which?.toLowerCase() === 'next' ? nextWeekday : thisWeekday)(weekdayOf(name), context),
    }),
  },
  {
    pattern: /(\d{1,2})月(?!\s*\d{1,2}日)/g,
    after: boundary,
    read([, month], context, { start }) {
      if (/每\s?$/.test(context.text.slice(0, start).replace(/\s+$/, ''))) return undefined
      return asDay(nextMonthAndDay(Number(month), 1, context))
    },
  },
  {
    pattern: new RegExp(`\\bin\\s+(${monthNames})\\b\\.?`, 'gi'),
    after: englishEnding,
    read: ([, month], context) => asDay(nextMonthAndDay(monthOf(month), 1, context)),
  },
]
