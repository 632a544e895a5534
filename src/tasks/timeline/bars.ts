import { addDaysToDateKey, daysBetween } from '@/lib/dateKeys'
import { getGanttEndDay, getGanttStartDay, type MovedDates, moveDates, type TaskDates } from '../planning/timeline'

export interface BarSpan {
  /** The index of the first column, and the number of columns. */
  left: number
  width: number
  clippedStart: boolean
  clippedEnd: boolean
}

/** Moves the task to a new start day. Its length in days stays the same, also across clock changes. */
export function shiftTaskDates(task: TaskDates, day: string): MovedDates | null {
  const start = getGanttStartDay(task)
  const end = getGanttEndDay(task)
  if (!start || !end || start === day) return null
  return moveDates(task, day, addDaysToDateKey(day, daysBetween(start, end)))
}

/** Returns null if the task is outside the visible period. */
export function ganttBarSpan(task: TaskDates, days: readonly string[]): BarSpan | null {
  const [first, last] = [days[0], days.at(-1)]
  const start = getGanttStartDay(task)
  const end = getGanttEndDay(task)
  if (!first || !last || !start || !end || end < first || start > last) return null
  const left = start < first ? 0 : daysBetween(first, start)
  const right = end > last ? days.length - 1 : daysBetween(first, end)
  return { left, width: Math.max(1, right - left + 1), clippedStart: start < first, clippedEnd: end > last }
}
