import {
  beforeSuffix,
  boundary,
  type Context,
  chineseEnding,
  dayWithPeriod,
  englishEnding,
  type Matcher,
  periods,
  type TimeOfDay,
  weekdayNames,
} from './matchers'

/** `date` is midnight in local time. */
interface Day {
  date: Date
}

const chineseDays = ['今', '明', '后', '大后']
/** Prepositions removed together with the date: "report by Friday" becomes "report". */
const onOrBy = '(?:\\b(?:on|by|before|for|due)\\s+)?'
const englishYear = '(?:,?\\s*(20\\d\\d)(?!\\w)|(?!,?\\s*20\\d\\d(?!\\w)))'
/** "4 Nov" is a date, but not in "table for 4 Nov 19". */
const notDayAfterMonth = '(?!\\s+\\d{1,2}(?![\\d:.-]|\\s*[ap]m))'
const chineseYear = '(今年|明年|后年|(?<!\\d)20\\d\\d年)'

export const startOfDay = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate())

export function addDays(date: Date, days: number): Date {
  const next = new Date(date)
  next.setDate(next.getDate() + days)
  return next
}

/** Adds months, clamped to the last day of the month; the time of day is kept. */
export function addMonths(date: Date, months: number): Date {
  const next = new Date(date)
  next.setDate(1)
  next.setMonth(next.getMonth() + months)
  next.setDate(Math.min(date.getDate(), lengthOfMonth(next)))
  return next
}

export const lengthOfMonth = (date: Date) => new Date(date.getFullYear(), date.getMonth() + 1, 0).getDate()

export function atTime(day: Date, { hour, minute }: TimeOfDay): Date {
  return new Date(day.getFullYear(), day.getMonth(), day.getDate(), hour, minute)
}

/** Whether the day is in the future. Without a time, today counts as future. */
export const isFuture = (day: Date, { now, time }: Context) =>
  time ? atTime(day, time) >= now : day >= startOfDay(now)

/** The next occurrence of this day of the year, including 29 February. */
export function nextMonthAndDay(month: number, day: number, context: Context): Date | undefined {
  if (month < 1 || month > 12 || day < 1 || day > 31) return undefined
  for (let year = context.now.getFullYear(), last = year + 6; year <= last; year += 1) {
    const date = new Date(year, month - 1, day)
    if (date.getMonth() === month - 1 && isFuture(date, context)) return date
  }
  return undefined
}

export function comingWeekday(weekday: number, context: Context): Date {
  const today = startOfDay(context.now)
  const days = (weekday - today.getDay() + 7) % 7
  return addDays(today, days === 0 && !isFuture(today, context) ? 7 : days)
}

export const chineseWeekday = (character: string) =>
  '日天'.includes(character) ? 0 : '一二三四五六'.indexOf(character) + 1

export const monthNames = `jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?
  |oct(?:ober)?|nov(?:ember)?|dec(?:ember)?`.replace(/\s+/g, '')

/** "Friday" or "next Fri.", but not "last Friday" or "Black Friday" */
const englishWeekday = `(?<!\\b(?:last|black|good|easter|cyber)\\s)\\b(?:(?:next|this)\\s+)?(?:${weekdayNames})\\b\\.?`
/** "上周三" is in the past and doesn't match. */
const chineseWeekdays = '(?:下{1,2}个?|这个?|本)?(?<!上个?)(?:周|星期)[一二三四五六日天]'
const anyWeekday = `(?:${englishWeekday}|${chineseWeekdays})`
/** Unlike a weekday, a date may end a question or stand in brackets. */
const dateEnding = '(?=$|[\\s,，。.;；:：!！?？)）])'
/** A weekday beside a date belongs to it: "Friday, Jan 8", "1月8日（周五）", "周五（1月8日）". */
const weekdayBefore = `(?:${anyWeekday}(?:[,，]?\\s*|\\s*[(（](?=[\\w月日号年/ -]+[)）])))?`
const weekdayAfter = `(?:[,，]?\\s*(?:${englishWeekday}${dateEnding}|${chineseWeekdays}(?![的次到至和或及、-]))|\\s*[(（]${anyWeekday}[)）]|[)）](?<=${anyWeekday}\\s*[(（][^()（）]+[)）]))?`
/** A date with all that belongs to it: "by Friday, Jan 8", "1月8日（周五）前" */
const besideWeekday = (date: string) =>
  new RegExp(`${onOrBy}${weekdayBefore}${date}${weekdayAfter}${beforeSuffix}?`, 'gi')

export function weekdayOf(name = ''): number {
  return ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'].indexOf(name.slice(0, 3).toLowerCase())
}

const inDays = (days: number, { now }: Context) => ({ date: addDays(startOfDay(now), days) })

/** Month and day: "3/15" */
const shortDate = (separator: string) => `(?<![\\w.:/-])(\\d{1,2})${separator}(\\d{1,2})(?![\\d./:：-])`

export const dates: readonly Matcher<Day>[] = [
  {
    pattern: besideWeekday(`(?:${chineseYear}\\s*)?(\\d{1,2})\\s*月\\s*(\\d{1,2})\\s*[日号]`),
    read: ([, year, month, day], context) => findDay(Number(month), day, parseYear(year, context), context),
  },
  {
    pattern: besideWeekday('(?<![\\w./-])(\\d{4})([-/.])(\\d{1,2})\\2(\\d{1,2})(?![\\w/:-]|\\.\\d)'),
    read: ([, year, , month, day], context) => findDay(Number(month), day, year, context),
  },
  // Beside a weekday, "9.30" and "3-5" may be times.
  ...[besideWeekday(shortDate('/')), new RegExp(`${onOrBy}${shortDate('[.-]')}号?${beforeSuffix}?`, 'gi')].map(
    (pattern): Matcher<Day> => ({
      pattern,
      read: ([, month, day], context) => findDay(Number(month), day, undefined, context),
    }),
  ),
  {
    pattern: besideWeekday(`\\b(${monthNames})\\.?\\s+(\\d{1,2})(?:st|nd|rd|th)?(?!:?\\d)${englishYear}${dateEnding}`),
    read: ([, month, day, year], context) => findDay(monthOf(month), day, year, context),
  },
  {
    pattern: besideWeekday(
      `(?:\\bthe\\s+)?\\b(?<!\\d[.:])(\\d{1,2})(?:st|nd|rd|th)?\\s+(?:of\\s+)?(${monthNames})\\b${notDayAfterMonth}\\.?${englishYear}${dateEnding}`,
    ),
    read: ([, day, month, year], context) => findDay(monthOf(month), day, year, context),
  },
  {
    pattern: new RegExp(`(大后|今|明|(?<!大)后)(?:天|日(?=\\s*[\\d上下中早晚]))${beforeSuffix}?`, 'g'),
    isValidEnd: chineseEnding,
    read: ([, word = ''], context) => inDays(chineseDays.indexOf(word), context),
  },
  {
    pattern: dayWithPeriod('今明'),
    read: ([, word = ''], context) => inDays(chineseDays.indexOf(word), context),
  },
  {
    pattern: new RegExp(`${onOrBy}\\b(?:today|tonight|tom+or+ow|tmrw?|(?:the\\s+)?day\\s+after\\s+tomorrow)\\b`, 'gi'),
    read: ([word], context) => inDays(/to(?:day|night)$/i.test(word) ? 0 : /day\s+after/i.test(word) ? 2 : 1, context),
  },
  {
    pattern: new RegExp(`(${chineseWeekdays})${beforeSuffix}?`, 'g'),
    isValidEnd: chineseEnding,
    read([, word = ''], context) {
      const weekday = chineseWeekday(word.slice(-1))
      const weeks = word.split('下').length - 1
      return { date: weeks > 0 ? weekdayInWeeks(weekday, weeks, context) : comingWeekday(weekday, context) }
    },
  },
  {
    pattern: new RegExp(`${onOrBy}(${englishWeekday})`, 'gi'),
    isValidEnd: englishEnding,
    read: ([, words = ''], context) => ({
      date: (/^next/i.test(words) ? nextWeekday : comingWeekday)(weekdayOf(words.split(/\s+/).at(-1)), context),
    }),
  },
  {
    // "周五27号", "27号（周五）", "Friday the 27th"
    pattern: besideWeekday('(?:the\\s+)?(?<!\\d)(\\d{1,2})(?:[号日]|(?:st|nd|rd|th)\\b)'),
    read: ([words, day], context) => findDayOnWeekday(Number(day), words, context),
  },
  {
    pattern: new RegExp(`(?:${chineseYear}\\s*)?(?<!\\d|第|每\\s*)(\\d{1,2})月(?!\\s*\\d{1,2}[日号])`, 'g'),
    isValidEnd: boundary,
    read: ([, year, month], context) => findDay(Number(month), '1', parseYear(year, context), context),
  },
  {
    pattern: new RegExp(`\\bin\\s+(${monthNames})\\b\\.?`, 'gi'),
    isValidEnd: englishEnding,
    read: ([, month], context) => findDay(monthOf(month), '1', undefined, context),
  },
]

const unsupported = (patterns: readonly string[], isValidEnd?: Matcher<object>['isValidEnd']): Matcher<object> => ({
  pattern: new RegExp(patterns.join('|'), 'gi'),
  isValidEnd,
  read: () => ({}),
})

/**
 * Dates that are recognized but not supported. A time next to one must not be applied to today, and a part of one is no
 * date of its own.
 */
export const unsupportedDays: readonly Matcher<object>[] = [
  unsupported(
    [
      // "周五27号" if the coming Friday isn't the 27th
      `(?:${chineseWeekdays}\\s*)?(?<!\\d)(?:\\d{1,2}|[一二三四五六七八九十]{1,3})[号日](?:\\s*[(（]?${chineseWeekdays}[)）]?)?${beforeSuffix}?`,
      '礼拜[一二三四五六日天]|[上下这本每]个?(?:周末?|星期|礼拜|月|年)[一二三四五六日天]?|周末|昨天|前天|月[初底末]|年底|\\d月\\d{1,2}',
    ],
    chineseEnding,
  ),
  unsupported([
    `(?:${chineseWeekdays}[,，]?\\s*)?\\d月\\d{1,2}[-–]`,
    // "3/4/2027" and "28/11": the day may come first.
    '(?<![\\w./-])(?:\\d{1,2}/\\d{1,2}/\\d\\d|\\d{1,2}(?<dot>[.-])\\d{1,2}\\k<dot>(?=20\\d\\d)|(?:1[3-9]|[23]\\d)/\\d)',
    // "两周后下午3点", "两周后的下午3点", but not "两周后的会议".
    `[\\d几半一两二三四五六七八九十]\\s*个?(?:天|周|星期|礼拜|月|年)[之以]?后(?!的(?!\\s*(?:\\d|${periods})))`,
  ]),
  unsupported(
    [
      `(?:(?:${weekdayNames}),?\\s+)?(?:${monthNames})\\.?\\s+\\d{1,2}[-–]\\d{1,2}`,
      `(?<!-)\\d{1,2}(?:st|nd|rd|th)?[-–]\\d{1,2}(?:st|nd|rd|th)?\\s+(?:${monthNames})${notDayAfterMonth}`,
      `(?:${weekdayNames})\\s+next\\s+week`,
      `next\\s+week\\s+(?:on\\s+)?(?:${weekdayNames})`,
      '(?:next|last|this|every)\\s+(?:week|weekend|month|year)',
      `(?:last|black|good|easter|cyber)\\s+(?:${weekdayNames})`,
      `(?:${weekdayNames})s`,
      'yesterday',
      '(?:on|by)\\s+the\\s+\\d{1,2}(?:st|nd|rd|th)',
      `(?:(?:${weekdayNames})\\s+(?:the\\s+)?)?\\d{1,2}(?:st|nd|rd|th)(?=\\s*(?:$|[,.;]|at\\b|\\d))`,
      'in\\s+(?:\\d+|a(?:\\s+few|\\s+couple(?:\\s+of)?)?|one|two|three|four|five|six|seven|eight|nine|ten)\\s+(?:day|week|month|year)s?',
    ].map((pattern) => `\\b(?:${pattern})\\b(?!['’])`),
  ),
]

function nextWeekday(weekday: number, context: Context): Date {
  const day = comingWeekday(weekday, context)
  const today = startOfDay(context.now)
  return day.getTime() === today.getTime() ? addDays(today, 7) : day
}

/** Weeks begin on Monday: "下周一" is the Monday of the next calendar week. */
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

/** Without a year, the next occurrence. */
function findDay(month: number, day: string | undefined, year: string | undefined, context: Context): Day | undefined {
  const date = year ? new Date(Number(year), month - 1, Number(day)) : nextMonthAndDay(month, Number(day), context)
  return date && Number(year ?? 1000) >= 1000 && date.getMonth() === month - 1 ? { date } : undefined
}

const weekdayInWords = new RegExp(`[周期]([一二三四五六日天])|\\b(${weekdayNames})\\b`, 'i')

/** The next date with this day of the month, if it falls on the named weekday: not in "周五5号电池". */
function findDayOnWeekday(day: number, words: string, { now }: Context): Day | undefined {
  const [, chinese, english] = weekdayInWords.exec(words) ?? []
  const weekday = chinese ? chineseWeekday(chinese) : weekdayOf(english)
  const date = new Date(now.getFullYear(), now.getMonth() + Number(day < now.getDate()), day)
  return date.getDate() === day && date.getDay() === weekday ? { date } : undefined
}

/** "2026年", "明年" */
function parseYear(text: string | undefined, { now }: Context): string | undefined {
  if (!text) return undefined
  const yearsAhead = ['今年', '明年', '后年'].indexOf(text)
  return yearsAhead < 0 ? text.slice(0, 4) : String(now.getFullYear() + yearsAhead)
}
