import type { Task } from '@/api/routes/tasks'
import { taskDatePart, taskTimePart } from '../model/fields'

export const timelineRowHeight = 32

/** How far behind a bar its arrow turns, in the timeline's own units. */
const elbow = 8

export interface TimelineBar {
  left: number
  width: number
  /** From 0 on. */
  row: number
}

export interface Point {
  x: number
  y: number
}

type Dates = Pick<Task, 'startDate' | 'dueDate'>

export function getGanttStartDay({ startDate, dueDate }: Dates): string | null {
  return taskDatePart(startDate) || taskDatePart(dueDate) || null
}

export function getGanttEndDay({ startDate, dueDate }: Dates): string | null {
  return taskDatePart(dueDate) || taskDatePart(startDate) || null
}

export function hasGanttDates({ startDate, dueDate }: Dates): boolean {
  return Boolean(startDate || dueDate)
}

export function listConsecutiveDays(start: Date, count: number): Date[] {
  return Array.from({ length: count }, (_, index) => {
    const day = new Date(start)
    day.setDate(day.getDate() + index)
    return day
  })
}

export function withOriginalTime(day: string, earlier: string | null): string {
  const time = taskTimePart(earlier)
  return time ? `${day}T${time}` : day
}

/** null: the task would end before it starts. */
export function resizeGanttTask(
  task: Dates,
  edge: 'start' | 'end',
  day: string,
): { startDate: string; dueDate: string } | null {
  const start = getGanttStartDay(task)
  const end = getGanttEndDay(task)
  if (!start && !end) return null
  const [from, to] = edge === 'start' ? [day, end ?? day] : [start ?? day, day]
  return from > to ? null : { startDate: withOriginalTime(from, task.startDate), dueDate: to }
}

/** From the end of the earlier bar to the start of the later one. */
export function buildDependencyConnectorPoints(from: TimelineBar, to: TimelineBar): Point[] {
  const centre = ({ row }: TimelineBar) => row * timelineRowHeight + timelineRowHeight / 2
  const start = { x: from.left + from.width, y: centre(from) }
  const end = { x: to.left, y: centre(to) }
  if (Math.abs(start.y - end.y) < 1) return [start, end]
  return [start, { x: start.x + elbow, y: start.y }, { x: start.x + elbow, y: end.y }, end]
}
