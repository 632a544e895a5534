import {
  beforeSuffix,
  boundary,
  boundaryOrTime,
  type Context,
  chineseEnding,
  dayWithPeriod,
  englishEnding,
  type Matcher,
  periods,
  type TimeOfDay,
  weekdayNames,
} from './matchers'
import type { TextRange } from './ranges'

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

/** "Friday" or "next Fri.", but not "last friday", "the sun" or "sun cream". */
const englishWeekday = `(?<!\\blast\\s)\\b(?:(?:next|this)\\s+)?(?!(?<=\\bthe\\s)sun\\b|sun\\s+(?:cream|screen|block|glasses|hat|lotion)\\b)(?:${weekdayNames})\\b\\.?`
/** "问一下周三 …" means this week's Wednesday; "上周三" is in the past and doesn't match. */
const chineseWeekdays = '(?:(?<!一)下{1,2}个?|这个?|本)?(?<!上个?)(?:周|星期)[一二三四五六日天]'
const anyWeekday = `(?:${englishWeekday}|${chineseWeekdays})`
/** Unlike a weekday, a date may end a question or stand in brackets. */
const dateEnding = '(?=$|[\\s,，。.;；:：!！?？)）])'
/** A weekday beside a date belongs to it: "Friday, Jan 8", "1月8日（周五）", "周五（1月8日）". */
const weekdayBefore = `(?:${anyWeekday}(?:[,，]?\\s*|\\s*[(（](?=[\\w月日号年/ -]+[)）])))?`
/** "Jan 9 SAT exam", "3/5 sun glasses", but not "Jan 9 Sat at 9" */
const otherSatOrSun =
  '(?:sat|sun)\\s+(?!(?:at|by|for|from|in|this|to|until|with|morning|afternoon|evening|night|noon)\\b)[a-z]'
const weekdayAfter = `(?:[,，]?\\s*(?:(?!${otherSatOrSun})${englishWeekday}${dateEnding}|${chineseWeekdays}(?![的次到至和或及、-]))|\\s*[(（]${anyWeekday}[)）]|[)）](?<=${anyWeekday}\\s*[(（][^()（）]+[)）]))?`
/** "aug 3-7" and "8月3-7日" aren't supported, and a weekday before them isn't the coming one. */
const notDaysOfMonth = `(?![,，]?\\s*(?:(?:${monthNames})\\.?\\s+|\\d{1,2}月)\\d{1,2}[-–])`

export function weekdayOf(name = ''): number {
  return ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'].indexOf(name.slice(0, 3).toLowerCase())
}

const inDays = (days: number, { now }: Context) => ({ date: addDays(startOfDay(now), days) })

/** Units after a number that isn't a date: "2.5升", "3/4 cup", "2-3 lemons", "3-5pm". */
const unitAfterNumber =
  /\s*(?:[%％升斤克吨米元块万亿倍岁个只瓶盒箱次页章点版折人份层楼寸]|[天周集](?![气边会报合])|公[斤里]|毫升|厘米|小时|分钟|(?:[ap]m|k?g|m?l|[ck]?m|lb|oz|cup|mile|inch|hour|pound|of)s?\b)|(?<=-\d+)\s+[a-z]+s\b/iy
/** Prefixes of a number that isn't a date: "第5-6章", "chapter 3.2", "version 2.1", "$3.50". */
const prefixBeforeNumber =
  /(?<=(?:[第$€£¥￥]|版本?|\b(?:chapter|section|page|step|episode|season|level|version|ver|v)s?)\s*)\d/iy

/** "10.5 shoes" and "9-5 job", but not "on 3.15 dentist" or "3.15 at 9am". */
const wordAfterDecimal =
  /(?<=(?<!\b(?:on|by|due)\s+|\d)\d+(?:\.\d+|-(?:\d|1[0-2])))\s*(?!(?:(?:at|by|from|before|after|around)\s+)?\d{1,2}(?::\d|\s*[ap]\.?m\b)|(?:(?:in\s+the|this|at)\s+)?(?:morning|afternoon|evening|tonight|noon)\b)\p{Script=Latin}/iuy
/** "aug 3-7", "8月3-7日" */
const daysOfMonth = new RegExp(`(?<=(?:\\b(?:${monthNames})\\.?|\\d月)\\s*)\\d+-`, 'iy')

function isQuantity({ text }: Context, { start, end }: TextRange): boolean {
  const matchesAt = (pattern: RegExp, index: number) => {
    pattern.lastIndex = index
    return pattern.test(text)
  }
  return (
    [unitAfterNumber, wordAfterDecimal].some((pattern) => matchesAt(pattern, end)) ||
    [prefixBeforeNumber, daysOfMonth].some((pattern) => matchesAt(pattern, start))
  )
}

/** Month and day: "3/15". */
const shortDate = (separator: string) => `(?<![\\w.:/-])(\\d{1,2})${separator}(\\d{1,2})(?![\\d./:：-])`

export const dates: readonly Matcher<Day>[] = [
  {
    pattern: new RegExp(
      `${weekdayBefore}(?:${chineseYear}\\s*)?(\\d{1,2})\\s*月\\s*(\\d{1,2})\\s*[日号]${weekdayAfter}${beforeSuffix}?`,
      'gi',
    ),
    read: ([, year, month, day], context) => findDay(Number(month), day, parseYear(year, context), context),
  },
  {
    pattern: new RegExp(
      `${onOrBy}${weekdayBefore}(?<![\\w./-])(\\d{4})([-/.])(\\d{1,2})\\2(\\d{1,2})(?![\\w/:-]|\\.\\d)${weekdayAfter}`,
      'gi',
    ),
    read: ([, year, , month, day], context) => findDay(Number(month), day, year, context),
  },
  // Beside a weekday, "9.30" and "3-5" may be times.
  ...[`${weekdayBefore}${shortDate('/')}${weekdayAfter}`, shortDate('[.-]')].map(
    (date): Matcher<Day> => ({
      pattern: new RegExp(`${onOrBy}${date}${beforeSuffix}?`, 'gi'),
      read: ([, month, day], context, range) =>
        isQuantity(context, range) ? undefined : findDay(Number(month), day, undefined, context),
    }),
  ),
  {
    pattern: new RegExp(
      `${onOrBy}${weekdayBefore}\\b(${monthNames})\\.?\\s+(\\d{1,2})(?:st|nd|rd|th)?(?!\\d)${englishYear}${weekdayAfter}${dateEnding}`,
      'gi',
    ),
    read: ([, month, day, year], context) => findDay(monthOf(month), day, year, context),
  },
  {
    pattern: new RegExp(
      `${onOrBy}${weekdayBefore}(?:\\bthe\\s+)?\\b(?<!\\d[.:])(\\d{1,2})(?:st|nd|rd|th)?\\s+(?:of\\s+)?(${monthNames})\\b${notDayAfterMonth}\\.?${englishYear}${weekdayAfter}${dateEnding}`,
      'gi',
    ),
    read: ([, day, month, year], context) => findDay(monthOf(month), day, year, context),
  },
  ...dayMatchers('(大后|今|明|(?<!大)后)(?:天|日(?=\\s*[\\d上下中早晚]))', ([, word = ''], context) =>
    inDays(chineseDays.indexOf(word), context),
  ),
  {
    pattern: dayWithPeriod('今明'),
    read: ([, word = ''], context) => inDays(chineseDays.indexOf(word), context),
  },
  {
    pattern: new RegExp(`${onOrBy}\\b(?:today|tonight|tom+or+ow|tmrw?|(?:the\\s+)?day\\s+after\\s+tomorrow)\\b`, 'gi'),
    read: ([word], context) => inDays(/to(?:day|night)$/i.test(word) ? 0 : /day\s+after/i.test(word) ? 2 : 1, context),
  },
  ...dayMatchers(`(${chineseWeekdays})${notDaysOfMonth}`, ([, word = ''], context) => {
    const weekday = chineseWeekday(word.slice(-1))
    const weeks = word.split('下').length - 1
    return { date: weeks > 0 ? weekdayInWeeks(weekday, weeks, context) : comingWeekday(weekday, context) }
  }),
  {
    pattern: new RegExp(`${onOrBy}(${englishWeekday})${notDaysOfMonth}`, 'gi'),
    isValidEnd: englishEnding,
    read: ([, words = ''], context) => ({
      date: (/^next/i.test(words) ? nextWeekday : comingWeekday)(weekdayOf(words.split(/\s+/).at(-1)), context),
    }),
  },
  {
    // "周五27号", "27号（周五）", "Friday the 27th"
    pattern: new RegExp(
      `${onOrBy}${weekdayBefore}(?:the\\s+)?(?<!\\d)(\\d{1,2})(?:[号日](?![线楼门院]|电池|会议室)|(?:st|nd|rd|th)\\b(?!\\s+(?:aid|floor)\\b))${weekdayAfter}`,
      'gi',
    ),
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

const unsupportedEnglishDays = [
  `(?:${monthNames})\\.?\\s+\\d{1,2}[-–]\\d{1,2}`,
  `(?<!-)\\d{1,2}(?:st|nd|rd|th)?[-–]\\d{1,2}(?:st|nd|rd|th)?\\s+(?:${monthNames})${notDayAfterMonth}`,
  `(?:${weekdayNames})\\s+next\\s+week`,
  `next\\s+week\\s+(?:on\\s+)?(?:${weekdayNames})`,
  '(?:next|last|this|every)\\s+(?:week|weekend|month|year)',
  `last\\s+(?:${weekdayNames})`,
  `(?:${weekdayNames})s`,
  'yesterday',
  '(?:on|by)\\s+the\\s+\\d{1,2}(?:st|nd|rd|th)(?!\\s+floor)',
  `(?:(?:${weekdayNames})\\s+(?:the\\s+)?)?\\d{1,2}(?:st|nd|rd|th)(?=\\s*(?:$|[,.;]|at\\b|\\d))`,
].join('|')

/**
 * Dates that are recognized but not supported. A time next to one must not be applied to today, and a part of one is no
 * date of its own.
 */
export const unsupportedDays: readonly Matcher<object>[] = [
  {
    pattern:
      /(?<!\d)(?:\d{1,2}|[一二三四五六七八九十]{1,3})[号日](?![线楼门院])|礼拜[一二三四五六日天]|(?<!一)[上下这本每]个?(?:周末?|星期|礼拜|月|年)[一二三四五六日天]?|周末|昨天|前天|月[初底末]|年底|\d月\d{1,2}/g,
    isValidEnd: chineseEnding,
    read: () => ({}),
  },
  {
    pattern: new RegExp(`\\b(?:${unsupportedEnglishDays})\\b(?!['’])`, 'gi'),
    read: () => ({}),
  },
  {
    // "周五27号" if the coming Friday isn't the 27th, but not "周五5号电池".
    pattern: new RegExp(`${chineseWeekdays}\\s*\\d{1,2}[号日]|\\d{1,2}[号日]\\s*[(（]?${chineseWeekdays}[)）]?`, 'g'),
    isValidEnd: boundaryOrTime,
    read: () => ({}),
  },
  {
    // "3/4/2027" and "28/11": the day may come first.
    pattern: /(?<![\w./-])(?:\d{1,2}\/\d{1,2}\/\d\d|\d{1,2}([.-])\d{1,2}\1(?=20\d\d)|(?!24\/7)(?:1[3-9]|[23]\d)\/\d)/g,
    read: () => ({}),
  },
  {
    // "两周后下午3点", "两周后的下午3点", but not "两周后的会议".
    pattern: new RegExp(
      `[\\d几半一两二三四五六七八九十]\\s*个?(?:天|周|星期|礼拜|月|年)[之以]?后(?!的(?!\\s*(?:\\d|${periods})))`,
      'g',
    ),
    read: () => ({}),
  },
  {
    pattern:
      /\bin\s+(?:\d+|a(?:\s+few|\s+couple(?:\s+of)?)?|one|two|three|four|five|six|seven|eight|nine|ten)\s+(?:day|week|month|year)s?\b/gi,
    read: () => ({}),
  },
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

/** Matches the day only if the phrase may end there: "周五 交" and "周五前交报告", but not "周五的会". */
function dayMatchers(day: string, read: Matcher<Day>['read']): Matcher<Day>[] {
  return [
    { pattern: new RegExp(`${day}${beforeSuffix}`, 'g'), read },
    { pattern: new RegExp(day, 'g'), isValidEnd: chineseEnding, read },
  ]
}
