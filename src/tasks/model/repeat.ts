/*
 * Converts stored repeat rules to editor drafts and back, and finds the next day of a repeating
 * task. Numbers are clamped on the way in and out, and again before the search, because stored
 * rules are parsed without checking their fields. For the search, each frequency supplies the days
 * that lie a number of units from the due day, and one shared function picks the first suitable
 * day. Day keys are compared as text.
 */
import type { Task } from '@/api/routes/tasks'
import {
  addDaysToDateKey,
  addMonthsToDateKey,
  daysBetween,
  maxDateKey,
  parseLocalDateKey,
  toDateKey,
} from '@/lib/dateKeys'
import { clampTaskInteger, normalizeWeekdays } from './fields'
import { findLunarDay, toLunarDate } from './lunar'
import { parseRepeatRule, type RepeatFrequency, type RepeatRuleDraft, type TaskRepeatRule } from './repeatRule'

export type RepeatEndMode = 'never' | 'date' | 'count'

/**
 * "none" and "custom" have no entry, so looking them up gives undefined.
 */
const frequencyOf: Partial<Record<Task['repeatRule'], RepeatFrequency>> = {
  daily: 'day',
  weekly: 'week',
  monthly: 'month',
  yearly: 'year',
}

/**
 * Missing days and months are taken from `today`. A missing interval becomes 2 here, but 1 in
 * `buildRepeatRule` and `nextRepeatDay`.
 */
export function readRepeatRuleDraft(stored: unknown, today = new Date()): RepeatRuleDraft {
  const rule = parseRepeatRule(stored)
  const calendar = rule.calendar === 'lunar' ? 'lunar' : 'gregorian'
  const frequency = (['week', 'month', 'year'] as const).find((known) => known === rule.frequency) ?? 'day'
  return {
    calendar,
    frequency: calendar === 'lunar' ? 'year' : frequency,
    interval: clampTaskInteger(rule.interval, 1, 999, 2),
    weekdays: normalizeWeekdays(rule.weekdays),
    monthDay: clampTaskInteger(rule.monthDay, 1, 31, today.getDate()),
    yearMonth: clampTaskInteger(rule.yearMonth, 1, 12, today.getMonth() + 1),
    yearDay: clampTaskInteger(rule.yearDay, 1, 31, today.getDate()),
    lunarMonth: clampTaskInteger(rule.lunarMonth, 1, 12, 1),
    lunarDay: clampTaskInteger(rule.lunarDay, 1, 30, 1),
  }
}

/**
 * `changes` win over `draft`, then fields of other frequencies are dropped. A weekly rule without
 * weekdays omits them, and `nextRepeatDay` then uses the weekday of the due day.
 */
export function buildRepeatRule(draft: TaskRepeatRule, changes: TaskRepeatRule = {}): TaskRepeatRule {
  const rule = { ...draft, ...changes }
  const interval = clampTaskInteger(rule.interval, 1, 999, 1)
  if (rule.calendar === 'lunar') {
    return {
      calendar: 'lunar',
      frequency: 'year',
      interval,
      lunarMonth: clampTaskInteger(rule.lunarMonth, 1, 12, 1),
      lunarDay: clampTaskInteger(rule.lunarDay, 1, 30, 1),
    }
  }
  const frequency = rule.frequency ?? 'day'
  const weekdays = normalizeWeekdays(rule.weekdays)
  return {
    calendar: 'gregorian',
    frequency,
    interval,
    ...(frequency === 'week' && weekdays.length > 0 && { weekdays }),
    ...(frequency === 'month' && { monthDay: clampTaskInteger(rule.monthDay, 1, 31, 1) }),
    ...(frequency === 'year' && {
      yearMonth: clampTaskInteger(rule.yearMonth, 1, 12, 1),
      yearDay: clampTaskInteger(rule.yearDay, 1, 31, 1),
    }),
  }
}

export function getRepeatEndMode(task: Pick<Task, 'repeatEndCount' | 'repeatEndDate'>): RepeatEndMode {
  // A count wins if both limits are set; a count of 0 is no limit.
  if (task.repeatEndCount) return 'count'
  return task.repeatEndDate ? 'date' : 'never'
}

/** null: no limit. */
export function parseRepeatEndCount(text: string): number | null {
  const typed = text.trim()
  if (!typed) return null
  // Reads the leading digits: "12x" gives 12. Without any, as in "-3", the result is 1.
  return clampTaskInteger(/^\d+/.exec(typed)?.[0], 1, 999, 1)
}

export const isRepeating = (task: Pick<Task, 'repeatRule'>): boolean => !!task.repeatRule && task.repeatRule !== 'none'

/** The next day after `due`, not before `today`. `seriesDay`, the first due day, restores a 31st after a 30th. */
export function nextRepeatDay(
  task: Pick<Task, 'repeatRule' | 'repeatInterval' | 'repeatRuleJson'>,
  due: string,
  { seriesDay = due, today = due }: { seriesDay?: string; today?: string } = {},
): string | null {
  const isCustom = task.repeatRule === 'custom'
  const rule: TaskRepeatRule = isCustom
    ? parseRepeatRule(task.repeatRuleJson)
    : { frequency: frequencyOf[task.repeatRule], interval: task.repeatInterval }
  // Only built-in rules stop here; a custom rule without a known frequency repeats daily.
  if (!isCustom && !rule.frequency) return null
  const interval = clampTaskInteger(rule.interval, 1, 999, 1)
  if (rule.calendar === 'lunar') {
    const month = clampTaskInteger(rule.lunarMonth, 1, 12, 1)
    const day = clampTaskInteger(rule.lunarDay, 1, 30, 1)
    // The lunar year may differ from the Gregorian one: 2024-02-09 is still in lunar year 2023, so
    // a year later means 2024, whose twelfth month ends on 2025-01-28.
    const { year } = toLunarDate(due)
    return findNextDay(toLunarDate(today).year - year, (years) => [findLunarDay(year + years, month, day)])
  }
  switch (rule.frequency) {
    case 'week': {
      const weekday = parseLocalDateKey(due).getDay()
      const weekdays = normalizeWeekdays(rule.weekdays)
      const selectedWeekdays = weekdays.length > 0 ? weekdays : [weekday]
      // Weeks begin on Monday.
      const monday = addDaysToDateKey(due, -((weekday + 6) % 7))
      // `(day + 6) % 7` counts from Monday, so Sunday is 6. Weekdays [0, 3] would yield Sunday
      // before Wednesday without the sorting, and the search takes the first match.
      return findNextDay(Math.floor(daysBetween(monday, today) / 7), (weeks) =>
        selectedWeekdays.map((day) => addDaysToDateKey(monday, weeks * 7 + ((day + 6) % 7))).sort(),
      )
    }
    case 'month': {
      const day = clampTaskInteger(rule.monthDay, 1, 31, dayOf(seriesDay))
      // Counts calendar months and ignores the days: 31 January to 10 April is 3.
      const elapsed = yearsBetween(due, today) * 12 + monthOf(today) - monthOf(due)
      return findNextDay(elapsed, (months) => [dayInMonth(due, months, day)])
    }
    case 'year': {
      const month = clampTaskInteger(rule.yearMonth, 1, 12, monthOf(seriesDay))
      const day = clampTaskInteger(rule.yearDay, 1, 31, dayOf(seriesDay))
      // From May to March of the next year: 12 + 3 - 5 = 10 months.
      return findNextDay(yearsBetween(due, today), (years) => [dayInMonth(due, years * 12 + month - monthOf(due), day)])
    }
    default:
      return findNextDay(daysBetween(due, today), (days) => [addDaysToDateKey(due, days)])
  }

  /** The first match after the due day and not before today. The interval after the current one always has a match. */
  function findNextDay(elapsed: number, daysAfter: (units: number) => (string | null)[]): string | null {
    // Skips whole intervals: 7 days at an interval of 3 start at step 2. A `today` before the due
    // day would make this negative.
    const first = Math.max(0, Math.floor(elapsed / interval))
    for (const step of [first, first + 1]) {
      for (const day of daysAfter(step * interval)) {
        // Dates after the supported range are clamped to its last day.
        if (!day || day >= maxDateKey) return null
        // Step 0 can return the due day itself or an earlier weekday of its week.
        if (day > due && day >= today) return day
      }
    }
    return null
  }
}

const yearsBetween = (from: string, to: string) => Number(to.slice(0, 4)) - Number(from.slice(0, 4))

const dayOf = (key: string) => Number(key.slice(8, 10))

const monthOf = (key: string) => Number(key.slice(5, 7))

/** The given day after a number of months, clamped to the end of the month; null if outside the supported range. */
function dayInMonth(key: string, months: number, day: number): string | null {
  // Counting from the 1st keeps a short month from shifting the result: 31 January plus one month
  // starts at 1 February.
  const first = addMonthsToDateKey(`${key.slice(0, 8)}01`, months)
  // Any day but the 1st means that the date was clamped to the end of the range.
  if (dayOf(first) > 1) return null
  const date = parseLocalDateKey(first)
  // Day 0 of the next month is the last of this one, 29 for February 2024.
  const last = new Date(date.getFullYear(), date.getMonth() + 1, 0).getDate()
  return toDateKey(new Date(date.setDate(Math.min(day, last))))
}
