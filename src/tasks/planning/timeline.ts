import type { Task } from '@/api/routes/tasks'
import { composeDueAt, taskDatePart, taskDueDay, taskTimePart, withTimeOf } from '../model/fields'

export type TaskDates = Pick<Task, 'startDate' | 'dueDate' | 'dueAt'>
/** For a task with a due time, `dueDate` and `dueAt` must change together. */
export type MovedDates = Pick<Task, 'startDate' | 'dueDate'> & Partial<Pick<Task, 'dueAt'>>

export const timelineRowHeight = 32
/** The distance between the end of a bar and the bend of its arrow, in percent of the chart's width. */
const arrowBendDistance = 8

export const getGanttStartDay = (task: TaskDates) => taskDatePart(task.startDate) || taskDueDay(task)

export const getGanttEndDay = (task: TaskDates) => taskDueDay(task) || taskDatePart(task.startDate) || null

export const hasGanttDates = (task: TaskDates) => getGanttStartDay(task) !== null

export function moveDates(task: TaskDates, from: string, to: string): MovedDates {
  const dueAt = composeDueAt(to, taskTimePart(task.dueAt))
  return { startDate: withTimeOf(task.startDate, from), dueDate: to, ...(dueAt && { dueAt }) }
}

/** null: the task would end before it starts. */
export function resizeGanttTask(task: TaskDates, edge: 'start' | 'end', day: string): MovedDates | null {
  const start = getGanttStartDay(task)
  const end = getGanttEndDay(task)
  if (!start && !end) return null
  const [from, to] = edge === 'start' ? [day, end ?? day] : [start ?? day, day]
  return from > to ? null : moveDates(task, from, to)
}

/** `left` and `width` are in percent of the chart's width. */
interface TimelineBar {
  left: number
  width: number
  row: number
}

interface Point {
  x: number
  y: number
}

export function buildDependencyConnectorPoints(from: TimelineBar, to: TimelineBar): Point[] {
  const center = ({ row }: TimelineBar) => row * timelineRowHeight + timelineRowHeight / 2
  const start = { x: from.left + from.width, y: center(from) }
  const end = { x: to.left, y: center(to) }
  if (Math.abs(start.y - end.y) < 1) return [start, end]
  return [start, { x: start.x + arrowBendDistance, y: start.y }, { x: start.x + arrowBendDistance, y: end.y }, end]
}
