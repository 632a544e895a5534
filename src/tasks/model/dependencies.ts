/*
 * Works out from predecessor and successor pairs which tasks wait for others, whether a new pair
 * would close a circle, and which dates would place a task after its predecessors. The blocked
 * check and the suggestion both build on blockingPredecessors. Its cache compares the lists by
 * reference, so they must be replaced rather than changed in place.
 */
import type { Task, TaskDependency } from '@/api/routes/tasks'
import { addDaysToDateKey, dateKeyFromToday, daysBetween } from '@/lib/dateKeys'
import { groupBy } from '@/lib/groupBy'
import { taskDatePart, taskDueDay, taskTimePart, withTimeOf } from './fields'
import { isDone } from './tree'

type Edge = Pick<TaskDependency, 'predecessorTaskId' | 'successorTaskId'>

interface BlockerIndex {
  edges: readonly Edge[]
  tasks: readonly Task[]
  blockersOf: Map<string, Task[]>
}

/**
 * Holds the latest pair of lists only; calls that alternate between different lists compute anew
 * each time.
 */
let cache: BlockerIndex | null = null

export function wouldCreateDependencyCycle(edges: readonly Edge[], predecessor: string, successor: string): boolean {
  const edgesFrom = groupBy(edges, ({ predecessorTaskId }) => predecessorTaskId)
  const reached = new Set([successor])
  // A Set's loop also visits ids added while it runs, so this follows the edges from the successor
  // to the end, and circles don't trap it. With A before B and B before C, adding C before A
  // reaches A, B and C, which includes the predecessor.
  for (const id of reached) for (const { successorTaskId } of edgesFrom.get(id) ?? []) reached.add(successorTaskId)
  return reached.has(predecessor)
}

/** The unfinished predecessors of a task. Cached, because every row calls this with the same lists. */
export function blockingPredecessors(taskId: string, edges: readonly Edge[], tasks: readonly Task[]): Task[] {
  if (cache?.edges !== edges || cache.tasks !== tasks) cache = { edges, tasks, blockersOf: findBlockers(edges, tasks) }
  return cache.blockersOf.get(taskId) ?? []
}

export function isTaskBlocked(taskId: string, edges: readonly Edge[], tasks: readonly Task[]): boolean {
  return blockingPredecessors(taskId, edges, tasks).length > 0
}

function findBlockers(edges: readonly Edge[], tasks: readonly Task[]): Map<string, Task[]> {
  const openTasks = new Map(tasks.filter((task) => !isDone(task)).map((task) => [task.id, task]))
  const edgesTo = groupBy(edges, ({ successorTaskId }) => successorTaskId)
  // Finished predecessors, and those absent from the task list, block nothing.
  const blockers = (incoming: readonly Edge[]) =>
    incoming.flatMap(({ predecessorTaskId }) => openTasks.get(predecessorTaskId) ?? [])
  return new Map([...edgesTo].map(([id, incoming]) => [id, blockers(incoming)]))
}

interface ScheduleSuggestion {
  startDay: string
  dueDay: string | null
}

/**
 * Suggests dates after the task's predecessors; null if its dates are fine or can't be compared.
 * An overdue predecessor ends today at the earliest.
 */
export function suggestDependencySchedule(
  taskId: string,
  edges: readonly Edge[],
  tasks: readonly Task[],
  today = dateKeyFromToday(),
): ScheduleSuggestion | null {
  const task = tasks.find(({ id }) => id === taskId)
  const dueDays = blockingPredecessors(taskId, edges, tasks).flatMap((blocker) => taskDueDay(blocker) ?? [])
  if (!task || dueDays.length === 0) return null
  const latest = [today, ...dueDays].sort().at(-1) ?? today
  const start = taskDatePart(task.startDate)
  const due = taskDueDay(task)
  // One date on or before the latest predecessor's day is enough for a suggestion; a missing date
  // doesn't count.
  if (!(start && start <= latest) && !(due && due <= latest)) return null
  const startDay = addDaysToDateKey(latest, 1)
  if (!due) return { startDay, dueDay: null }
  // Keeps the length in days: with the latest day 10 May, a task from 6 to 8 May moves to 11 to 13
  // May. A due day before the start counts as length 0.
  return { startDay, dueDay: start ? addDaysToDateKey(startDay, Math.max(0, daysBetween(start, due))) : startDay }
}

/** Applies the suggested days and keeps the times of day. */
export function applySuggestion(
  task: Pick<Task, 'startDate' | 'dueAt'>,
  { startDay, dueDay }: ScheduleSuggestion,
): Partial<Pick<Task, 'startDate' | 'dueDate' | 'dueAt'>> {
  // Without a due day the due fields are left out of the change, and dueAt is set only if it had a
  // time: 09:30 stays 09:30 on the new day.
  return {
    startDate: withTimeOf(task.startDate, startDay),
    ...(dueDay && { dueDate: dueDay, ...(taskTimePart(task.dueAt) && { dueAt: withTimeOf(task.dueAt, dueDay) }) }),
  }
}
