import type { Task } from '@/api/routes/tasks'
import { clamp } from '@/lib/clamp'
import {
  addDays,
  addMonths,
  chineseWeekday,
  isAhead,
  lengthOfMonth,
  nextMonthAndDay,
  startOfDay,
  thisWeekday,
  weekdayNames,
  weekdayOf,
} from './dates'
import { boundaryOrClock, boundaryOrTime, type Context, type collect, englishEnding, halfDayEnding } from './matchers'

interface Repeat {
  patch: Pick<Task, 'repeatRule' | 'repeatInterval' | 'repeatRuleJson'>
  /** The day of the first one. */
  anchor: Date
}

type RepeatMatcher = Parameters<typeof collect<Repeat>>[0][number]
type FixedRule = 'daily' | 'weekly' | 'monthly' | 'yearly'

/** A day of the month or year that repeats can be nothing else, unless it goes on: "每月1号和15号". */
const unlessMore = /(?!\s*(?:[的到至或和及~～—–-]|[、,，]\s*\d))/y

/** "每3天": from today, or one interval later when today's time has passed. */
function everyN(rule: FixedRule, count: string | undefined, context: Context): Repeat | undefined {
  const interval = clamp(Number(count ?? 1), 1, 999)
  const today = startOfDay(context.now)
  if (isAhead(today, context)) return every(rule, interval, today)
  if (rule === 'monthly') return every(rule, interval, addMonths(today, interval))
  return every(rule, interval, addDays(today, interval * (rule === 'weekly' ? 7 : 1)))
}

function every(repeatRule: FixedRule, repeatInterval: number, anchor: Date | undefined): Repeat | undefined {
  return anchor && { patch: { repeatRule, repeatInterval, repeatRuleJson: null }, anchor }
}

const intervals = (
  [
    ['daily', '天', 'day', 6],
    ['weekly', '周', 'week', 7],
    ['monthly', '月', 'month', 8],
  ] as const
).flatMap(([rule, zh, en, priority]): RepeatMatcher[] => [
  {
    pattern: new RegExp(`每\\s*(\\d+)\\s*${zh}`, 'g'),
    priority,
    after: boundaryOrTime,
    read: ([, count], context) => everyN(rule, count, context),
  },
  {
    pattern: new RegExp(`\\bevery\\s+(\\d+)\\s+${en}s?\\b`, 'gi'),
    priority,
    read: ([, count], context) => everyN(rule, count, context),
  },
])

export const repeatRules: readonly RepeatMatcher[] = [
  {
    pattern: /每个工作日|\bevery\s+weekday\b/gi,
    priority: 1,
    read: (_, context) => onWeekdays([1, 2, 3, 4, 5], context),
  },
  { pattern: /每周末重复|\bevery\s+weekend\b/gi, priority: 2, read: (_, context) => onWeekdays([0, 6], context) },
  {
    pattern: /每年\s*(\d{1,2})月\s*(\d{1,2})[日号]/g,
    priority: 3,
    after: unlessMore,
    read: ([, month, day], context) => every('yearly', 1, nextMonthAndDay(Number(month), Number(day), context)),
  },
  {
    pattern: /每年\s*(\d{1,2})月(?!\s*\d)/g,
    priority: 4,
    after: boundaryOrTime,
    read: ([, month], context) => every('yearly', 1, nextMonthAndDay(Number(month), 1, context)),
  },
  {
    pattern: /每月第\s*(\d{1,2})\s*天|每个?月\s*(\d{1,2})\s*[日号]/g,
    priority: 5,
    after: unlessMore,
    read: ([, nth, day], context) => every('monthly', 1, onMonthDay(Number(nth ?? day), context)),
  },
  { pattern: /每月最后\s*[1一]?天/g, priority: 5, read: (_, context) => onMonthEnd(context) },
  ...intervals,
  {
    // "每天的数据" and "daily paper" say what kind of a thing it is.
    pattern: /每天(?![的都])|\bevery\s+day\b(?!['’])|\bdaily\b(?=\s*$|[,.;]|\s+(?:at\s+)?\d)/gi,
    priority: 9,
    read: (_, context) => everyN('daily', '1', context),
  },
  {
    pattern: /每(?=[晚早])/g,
    priority: 9,
    after: halfDayEnding,
    read: (_, context) => everyN('daily', '1', context),
  },
  {
    pattern: /每(?:周|星期)([一二三四五六日天](?:[、,，和及]?(?:周|星期)?[一二三四五六日天])+)/g,
    priority: 9,
    after: boundaryOrClock,
    read: ([, signs = ''], context) =>
      onWeekdays(
        [...new Set([...signs.matchAll(/[一二三四五六日天]/g)].map(([sign]) => chineseWeekday(sign)))].sort(),
        context,
      ),
  },
  {
    pattern: new RegExp(`\\bevery\\s+(${weekdayNames})((?:\\s*(?:,|and|&)\\s*(?:${weekdayNames})\\b)*)`, 'gi'),
    priority: 9,
    after: englishEnding,
    read([, first = '', more = ''], context) {
      const others = [...more.matchAll(new RegExp(`\\b(?:${weekdayNames})\\b`, 'gi'))].map(([name]) => weekdayOf(name))
      if (others.length === 0) return every('weekly', 1, thisWeekday(weekdayOf(first), context))
      return onWeekdays([...new Set([weekdayOf(first), ...others])].sort(), context)
    },
  },
  {
    pattern: /每个?(?:周|星期)([一二三四五六日天])/g,
    priority: 10,
    after: boundaryOrTime,
    read: ([, sign = ''], context) => every('weekly', 1, thisWeekday(chineseWeekday(sign), context)),
  },
  {
    pattern: /每周(?!末)/g,
    priority: 10,
    after: boundaryOrClock,
    read: (_, context) => every('weekly', 1, thisWeekday(1, context)),
  },
  {
    pattern: /\bweekly\b(?=\s*$|[,.;]|\s+(?:at\s+)?\d)|\bevery\s+week\b(?!['’])/gi,
    priority: 10,
    read: (_, context) => every('weekly', 1, thisWeekday(1, context)),
  },
]

function onWeekdays(weekdays: readonly number[], context: Context): Repeat {
  const today = startOfDay(context.now)
  const fortnight = Array.from({ length: 14 }, (_, days) => addDays(today, days))
  const first = fortnight.find((day) => weekdays.includes(day.getDay()) && isAhead(day, context)) ?? today
  return custom({ frequency: 'week', interval: 1, weekdays }, first)
}

function custom(rule: object, anchor: Date): Repeat {
  return {
    patch: { repeatRule: 'custom', repeatInterval: 1, repeatRuleJson: JSON.stringify(rule) },
    anchor,
  }
}

/** Today counts whatever the time. */
function onMonthDay(day: number, { now }: Context): Date | undefined {
  if (day < 1 || day > 31) return undefined
  return months(now)
    .filter((month) => day <= lengthOfMonth(month))
    .map((month) => new Date(month.getFullYear(), month.getMonth(), day))
    .find((date) => date >= startOfDay(now))
}

/** Two years, month by month. */
function months(now: Date): Date[] {
  return Array.from({ length: 24 }, (_, index) => new Date(now.getFullYear(), now.getMonth() + index, 1))
}

function onMonthEnd(context: Context): Repeat {
  const ends = months(context.now).map((month) => addDays(addMonths(month, 1), -1))
  const first = ends.find((day) => isAhead(day, context)) ?? startOfDay(context.now)
  return custom({ frequency: 'month', interval: 1, monthDay: 31 }, first)
}
