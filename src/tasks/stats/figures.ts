import {
  type EachDayOfIntervalResult,
  eachDayOfInterval,
  eachMonthOfInterval,
  endOfMonth,
  endOfWeek,
  endOfYear,
  startOfMonth,
  startOfWeek,
  startOfYear,
  subWeeks,
} from 'date-fns'
import type { TaskActivityEvent } from '@/api/apiExtensions'
import type { Task, TaskProject } from '@/api/routes/tasks'
import { toDateKey } from '@/lib/dateKeys'
import { isDone } from '../model/tree'
import { parseDateValue } from '../planning/stats'

export type DatedEvent = TaskActivityEvent & { time: Date }

const options = { weekStartsOn: 1 } as const

/** The activity history, completed with events derived from the tasks; newest first. */
export function mergeEvents(loaded: readonly TaskActivityEvent[], tasks: readonly Task[]): DatedEvent[] {
  const keyOf = ({ taskId, eventType }: TaskActivityEvent) => `${taskId}\u001f${eventType}`
  const loadedKeys = new Set(loaded.map(keyOf))
  return [...loaded, ...deriveTaskActivityEvents(tasks).filter((event) => !loadedKeys.has(keyOf(event)))]
    .flatMap((event) => {
      const time = parseDateValue(event.occurredAt)
      return time ? { ...event, time } : []
    })
    .sort((a, b) => b.time.getTime() - a.time.getTime())
}

/** Derives events from the timestamps of tasks, for tasks older than the history. */
function deriveTaskActivityEvents(tasks: readonly Task[]): TaskActivityEvent[] {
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

export function countByProject(tasks: readonly Task[], projects: readonly TaskProject[]): ProjectRow[] {
  const names = new Map(projects.map(({ id, name }) => [id, name]))
  const rows = new Map<string, ProjectRow>()
  for (const task of tasks) {
    const id = task.projectId ?? 'none'
    const row = rows.get(id) ?? { id, name: task.projectId ? names.get(id) : null, done: 0, total: 0 }
    rows.set(id, { ...row, total: row.total + 1, done: row.done + (isDone(task) ? 1 : 0) })
  }
  return [...rows.values()]
}

/** Created and completed tasks of the last twelve weeks, including the current one. */
export function countByWeek(
  events: readonly DatedEvent[],
  now: Date,
): { created: number; completed: number; key: string; start: Date }[] {
  const counts = new Map<string, { created: number; completed: number }>()
  for (const { time, eventType } of events) {
    const key = toDateKey(startOfWeek(time, options))
    const week = counts.get(key) ?? { created: 0, completed: 0 }
    counts.set(key, { ...week, [eventType]: week[eventType] + 1 })
  }
  return Array.from({ length: 12 }, (_, index) => {
    const start = startOfWeek(subWeeks(now, 11 - index), options)
    const key = toDateKey(start)
    return { key, start, ...(counts.get(key) ?? { created: 0, completed: 0 }) }
  })
}

/** Columns of seven days, Monday on top; `count` is null outside the year. */
export function buildHeatMap(events: readonly DatedEvent[], now: Date): { key: string; count: number | null }[][] {
  const counts = new Map<string, number>()
  for (const { time, eventType } of events) {
    if (eventType !== 'completed') continue
    const key = toDateKey(time)
    counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  const days = eachDayOfInterval({
    start: startOfWeek(startOfYear(now), options),
    end: endOfWeek(endOfYear(now), options),
  }).map((day) => {
    const key = toDateKey(day)
    return { key, count: day.getFullYear() === now.getFullYear() ? (counts.get(key) ?? 0) : null }
  })
  return Array.from({ length: days.length / 7 }, (_, week) => days.slice(week * 7, week * 7 + 7))
}

export function weekDays(now: Date): EachDayOfIntervalResult<{ start: Date; end: Date }, undefined> {
  return eachDayOfInterval({ start: startOfWeek(now, options), end: endOfWeek(now, options) })
}

export function monthDays(now: Date): EachDayOfIntervalResult<{ start: Date; end: Date }, undefined> {
  return eachDayOfInterval({
    start: startOfWeek(startOfMonth(now), options),
    end: endOfWeek(endOfMonth(now), options),
  })
}

export const yearMonths = (now: Date) => eachMonthOfInterval({ start: startOfYear(now), end: endOfYear(now) })
