/*
 * Turns tasks and activity events into the numbers behind the charts. Events first pass through
 * mergeEvents, which gives them a parsed time; the weekly and heat map counts then group them by
 * date key. Date ranges are built from whole weeks that start on Monday, so they can include days
 * of a neighbouring month or year. The functions keep no state, and those that depend on the
 * current day take it as a parameter.
 */
import type { TaskActivityEvent } from '@/api/apiExtensions'
import type { Task, TaskProject } from '@/api/routes/tasks'
import { addDaysToDateKey, addMonthsToDateKey, daysBetween, mondayOf, toDateKey, twoDigits } from '@/lib/dateKeys'
import { isDone } from '../model/tree'
import { parseDateValue } from '../planning/stats'

/**
 * The parsed form of occurredAt, added once by mergeEvents so that sorting and counting needn't
 * parse again.
 */
export type DatedEvent = TaskActivityEvent & { time: Date }

/** The activity history, completed with events derived from the tasks; newest first. */
export function mergeEvents(loaded: readonly TaskActivityEvent[], tasks: readonly Task[]): DatedEvent[] {
  // The control character separates the two parts, so that different pairs don't run together into
  // one key.
  const keyOf = ({ taskId, eventType }: TaskActivityEvent) => `${taskId}\u001f${eventType}`
  const loadedKeys = new Set(loaded.map(keyOf))
  // A loaded event suppresses the derived one of the same task and type. Loaded events aren't
  // compared with each other, so a task completed twice in the history counts twice.
  return [...loaded, ...deriveTaskActivityEvents(tasks).filter((event) => !loadedKeys.has(keyOf(event)))]
    .flatMap((event) => {
      // An event whose time can't be parsed is dropped, as it could be neither sorted nor assigned
      // to a day.
      const time = parseDateValue(event.occurredAt)
      return time ? { ...event, time } : []
    })
    .sort((a, b) => b.time.getTime() - a.time.getTime())
}

/** Derives events from the timestamps of tasks, for tasks older than the history. */
function deriveTaskActivityEvents(tasks: readonly Task[]): TaskActivityEvent[] {
  // Gives up to two events per task, none for a missing timestamp. Ids such as "created-42" are
  // the same on every run, so they work as list keys.
  return tasks.flatMap((task) =>
    (['created', 'completed'] as const).flatMap((eventType) => {
      const time = eventType === 'created' ? task.createdAt : task.completedAt
      if (!time) return []
      const { id: taskId, title: taskTitle, userId, workspaceId, projectId } = task
      return {
        id: `${eventType}-${taskId}`,
        taskId,
        taskTitle,
        eventType,
        userId,
        workspaceId,
        projectId,
        occurredAt: time,
        createdAt: time,
      }
    }),
  )
}

interface ProjectRow {
  id: string
  /** null: the tasks without a project. undefined: the project isn't in the list. */
  name: string | null | undefined
  done: number
  total: number
}

/**
 * Rows appear in the order in which their project is first met among the tasks, and a project
 * without tasks gets no row.
 */
export function countByProject(tasks: readonly Task[], projects: readonly TaskProject[]): ProjectRow[] {
  const names = new Map(projects.map(({ id, name }) => [id, name]))
  const rows = new Map<string, ProjectRow>()
  for (const task of tasks) {
    // Tasks without a project share the row "none", whose name is null.
    const id = task.projectId ?? 'none'
    const row = rows.get(id) ?? { id, name: task.projectId ? names.get(id) : null, done: 0, total: 0 }
    rows.set(id, { ...row, total: row.total + 1, done: row.done + (isDone(task) ? 1 : 0) })
  }
  return [...rows.values()]
}

/** Created and completed tasks of the last twelve weeks, including the current one. `monday` is a date key. */
export function countByWeek(
  events: readonly DatedEvent[],
  now: Date,
): { monday: string; created: number; completed: number }[] {
  const created = countByDay(events, 'created')
  const completed = countByDay(events, 'completed')
  return Array.from({ length: 12 }, (_, index) => {
    // Index 0 is 77 days before the current Monday, index 11 is that Monday itself.
    const monday = addDaysToDateKey(mondayOf(toDateKey(now)), (index - 11) * 7)
    const sum = (counts: ReadonlyMap<string, number>) =>
      daysOfWeeks(monday).reduce((total, day) => total + (counts.get(day) ?? 0), 0)
    return { monday, created: sum(created), completed: sum(completed) }
  })
}

/** Columns of seven days, Monday on top; `count` is null outside the year. */
export function buildHeatMap(events: readonly DatedEvent[], now: Date): { key: string; count: number | null }[][] {
  const counts = countByDay(events, 'completed')
  const year = toDateKey(now).slice(0, 4)
  // For 2026 the range runs from 2025-12-29 to 2027-01-03: 371 days, or 53 columns. The padding
  // days get null, while a day of the year without completions gets 0.
  const days = daysOfWeeks(`${year}-01-01`, `${year}-12-31`).map((key) => ({
    key,
    count: key.startsWith(year) ? (counts.get(key) ?? 0) : null,
  }))
  return Array.from({ length: days.length / 7 }, (_, week) => days.slice(week * 7, week * 7 + 7))
}

function countByDay(events: readonly DatedEvent[], type: DatedEvent['eventType']): ReadonlyMap<string, number> {
  const counts = new Map<string, number>()
  for (const { time, eventType } of events) {
    if (eventType !== type) continue
    const key = toDateKey(time)
    counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  return counts
}

export const weekDays = (now: Date) => daysOfWeeks(toDateKey(now))

/**
 * February 2026 gives 35 days, from 2026-01-26 to 2026-03-01, since the 1st is a Sunday and the
 * 28th a Saturday.
 */
export function monthDays(now: Date): string[] {
  const first = `${toDateKey(now).slice(0, 8)}01`
  // The last day of the month is the day before the first of the next, which copes with any month
  // length.
  return daysOfWeeks(first, addDaysToDateKey(addMonthsToDateKey(first, 1), -1))
}

/** "2026-01" to "2026-12" */
export const yearMonths = (now: Date) =>
  Array.from({ length: 12 }, (_, index) => `${toDateKey(now).slice(0, 4)}-${twoDigits(index + 1)}`)

/** The days of whole weeks, Monday first, that contain all days from `first` to `last`. */
function daysOfWeeks(first: string, last = first): string[] {
  const monday = mondayOf(first)
  // The 7 adds the last week itself: if both days lie in one week, the Mondays are 0 days apart
  // and the result has 7 days.
  const dayCount = daysBetween(monday, mondayOf(last)) + 7
  return Array.from({ length: dayCount }, (_, index) => addDaysToDateKey(monday, index))
}
