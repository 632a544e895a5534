/*
 * Turns phrases for repetition, such as "每3天" or "every mon wed", into a task patch and the date
 * of the first occurrence. `repeatRules` lists the matchers; the `read` of each takes the match
 * and the context. Simple rules go through `every`, while sets of weekdays and the end of the
 * month become JSON in `customRepeat`. A `read` that returns undefined yields no repeat.
 */
import type { Task } from '@/api/routes/tasks'
import { clamp } from '@/lib/clamp'
import {
  addDays,
  addMonths,
  chineseWeekday,
  comingWeekday,
  isFuture,
  lengthOfMonth,
  nextMonthAndDay,
  startOfDay,
  weekdayOf,
} from './dates'
import {
  beforeSuffix,
  type Context,
  chineseEnding,
  type collect,
  dayWithPeriod,
  englishEnding,
  weekdayNames,
} from './matchers'

interface Repeat {
  patch: Pick<Task, 'repeatRule' | 'repeatInterval' | 'repeatRuleJson'>
  /** The first occurrence. */
  anchor: Date
}

type RepeatMatcher = Parameters<typeof collect<Repeat>>[0][number]
type FixedRule = 'daily' | 'weekly' | 'monthly' | 'yearly'

/** "每3天": from today, or one interval later when today's time has passed. */
function repeatEveryN(rule: FixedRule, count: string | undefined, context: Context): Repeat | undefined {
  // "every 0 days" becomes 1 and "每1000天" becomes 999, so the step added below is never zero.
  const interval = clamp(Number(count ?? 1), 1, 999)
  const today = startOfDay(context.now)
  if (isFuture(today, context)) return every(rule, interval, today)
  if (rule === 'monthly') return every(rule, interval, addMonths(today, interval))
  return every(rule, interval, addDays(today, interval * (rule === 'weekly' ? 7 : 1)))
}

function every(repeatRule: FixedRule, repeatInterval: number, anchor: Date | undefined): Repeat | undefined {
  // Without a first date there is no repeat at all, so a rule is never set without its anchor.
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
    isValidEnd: chineseEnding,
    read: ([, count], context) => repeatEveryN(rule, count, context),
  },
  {
    pattern: new RegExp(`\\bevery\\s+(\\d+)\\s+${en}s?\\b`, 'gi'),
    priority,
    read: ([, count], context) => repeatEveryN(rule, count, context),
  },
])

export const repeatRules: readonly RepeatMatcher[] = [
  {
    pattern: /每个工作日|工作日每天|每周一[到至]周?五|(?<!下)周一[到至]周五每天|\bevery\s+weekday\b/gi,
    priority: 1,
    read: (_, context) => onWeekdays([1, 2, 3, 4, 5], context),
  },
  { pattern: /每周末重复|\bevery\s+weekend\b/gi, priority: 2, read: (_, context) => onWeekdays([0, 6], context) },
  {
    pattern: new RegExp(`每年\\s*(\\d{1,2})月\\s*(\\d{1,2})[日号](?!的)${beforeSuffix}?`, 'g'),
    priority: 3,
    read: ([, month, day], context) => every('yearly', 1, nextMonthAndDay(Number(month), Number(day), context)),
  },
  {
    pattern: /每年\s*(\d{1,2})月(?!\s*\d)/g,
    priority: 4,
    isValidEnd: chineseEnding,
    read: ([, month], context) => every('yearly', 1, nextMonthAndDay(Number(month), 1, context)),
  },
  {
    pattern: new RegExp(`(?:每月第\\s*(\\d{1,2})\\s*天|每个?月\\s*(\\d{1,2})\\s*[日号])(?!的)${beforeSuffix}?`, 'g'),
    priority: 5,
    read: ([, nth, day], context) => every('monthly', 1, onMonthDay(Number(nth ?? day), context)),
  },
  { pattern: /每月最后\s*[1一]?天/g, priority: 5, read: (_, context) => onMonthEnd(context) },
  ...intervals,
  {
    pattern: /每天|\bevery(?:\s+day\b|(?=\s+(?:morning|afternoon|evening)\b))|\bdaily\b/gi,
    priority: 9,
    read: (_, context) => repeatEveryN('daily', '1', context),
  },
  {
    pattern: dayWithPeriod('每'),
    priority: 9,
    read: (_, context) => repeatEveryN('daily', '1', context),
  },
  {
    // Not "每周二一节课" or "每周五六点".
    pattern: /每(?:周|星期)([一二三四五六日天](?:[、,，和及]?(?:周|星期)?[一二三四五六日天](?![节个点]))+)/g,
    priority: 9,
    isValidEnd: chineseEnding,
    read([, characters = ''], context) {
      const days = [...characters.matchAll(/[一二三四五六日天]/g)].map(([character]) => chineseWeekday(character))
      // Without separators, the days are in order: not in "每周四一小时英语" or "每周二二楼开会".
      const isUnordered = days.some((day, index) => day && day <= (days[index - 1] ?? 0))
      // "四一" has two days in two characters and 1 follows 4, so it is rejected. "四和一" has three
      // characters for two days, so the separator makes any order acceptable. Sunday is 0 and may
      // come last, as in "五六日".
      return isUnordered && days.length === characters.length
        ? undefined
        : onWeekdays([...new Set(days)].sort(), context)
    },
  },
  {
    pattern: new RegExp(`\\bevery\\s+(${weekdayNames})((?:(?:[\\s,/&]|and\\b)+(?:${weekdayNames})\\b)*)`, 'gi'),
    priority: 9,
    isValidEnd: englishEnding,
    read([, first = '', more = ''], context) {
      const others = [...more.matchAll(new RegExp(`\\b(?:${weekdayNames})\\b`, 'gi'))].map(([name]) => weekdayOf(name))
      if (others.length === 0) return every('weekly', 1, comingWeekday(weekdayOf(first), context))
      // The set drops repeated names, and sorting makes "every wed mon" give [1,3].
      return onWeekdays([...new Set([weekdayOf(first), ...others])].sort(), context)
    },
  },
  {
    pattern: /每个?(?:周|星期)([一二三四五六日天])/g,
    priority: 10,
    isValidEnd: chineseEnding,
    read: ([, character = ''], context) => every('weekly', 1, comingWeekday(chineseWeekday(character), context)),
  },
  {
    pattern: /每周(?![末一二三四五六日天两几])/g,
    priority: 10,
    isValidEnd: chineseEnding,
    // No weekday is named, so the week starts on Monday: "weekly" on Wednesday, June 11 gives June
    // 16.
    read: (_, context) => every('weekly', 1, comingWeekday(1, context)),
  },
  {
    pattern: /\bweekly\b|\bevery\s+week\b/gi,
    priority: 10,
    read: (_, context) => every('weekly', 1, comingWeekday(1, context)),
  },
]

function onWeekdays(weekdays: readonly number[], context: Context): Repeat {
  const today = startOfDay(context.now)
  // Two weeks, not one: if today is the only listed weekday and its time has passed, the same
  // weekday next week must still be found.
  const fortnight = Array.from({ length: 14 }, (_, days) => addDays(today, days))
  const first = fortnight.find((day) => weekdays.includes(day.getDay()) && isFuture(day, context)) ?? today
  return customRepeat({ frequency: 'week', interval: 1, weekdays }, first)
}

function customRepeat(rule: object, anchor: Date): Repeat {
  return {
    patch: { repeatRule: 'custom', repeatInterval: 1, repeatRuleJson: JSON.stringify(rule) },
    anchor,
  }
}

/** The next date with this day of the month. Today counts, regardless of the time. */
function onMonthDay(day: number, { now }: Context): Date | undefined {
  if (day < 1 || day > 31) return undefined
  // Months that are too short are skipped first, since `Date` would turn June 31 into July 1. On
  // June 11, day 31 therefore gives July 31.
  return months(now)
    .filter((month) => day <= lengthOfMonth(month))
    .map((month) => new Date(month.getFullYear(), month.getMonth(), day))
    .find((date) => date >= startOfDay(now))
}

/** The first days of the next 24 months, including the current one. */
function months(now: Date): Date[] {
  // `Date` carries month numbers above 11 into the next year: 5 + 7 = 12 is January.
  return Array.from({ length: 24 }, (_, index) => new Date(now.getFullYear(), now.getMonth() + index, 1))
}

function onMonthEnd(context: Context): Repeat {
  // The last day is the one before the next month's first: July 1 minus a day is June 30.
  const ends = months(context.now).map((month) => addDays(addMonths(month, 1), -1))
  const first = ends.find((day) => isFuture(day, context)) ?? startOfDay(context.now)
  // 31 stands for the end of any month, so it stays 31 even when the first occurrence is June 30.
  return customRepeat({ frequency: 'month', interval: 1, monthDay: 31 }, first)
}
