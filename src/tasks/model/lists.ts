import type { Task, TaskUpdateResult } from '@/api/routes/tasks'
import { withDescendants } from './tree'

/** Merged over the record of the same id, or put first. */
export function upsertById<T extends { id: string }>(list: readonly T[], record: T): T[] {
  if (!list.some(({ id }) => id === record.id)) return [record, ...list]
  return list.map((one) => (one.id === record.id ? { ...one, ...record } : one))
}

/**
 * New tasks come first, new steps of one last: they are written in their order. Into another project a task takes along
 * all below it, but for what was in one of its own.
 */
export function upsertTask(list: readonly Task[], task: Task): Task[] {
  const { id, projectId } = task
  const known = list.find((one) => one.id === id)
  if (!known) return task.parentId ? [...list, task] : [task, ...list]
  if (projectId === undefined || projectId === known.projectId) return upsertById(list, task)
  const moved = withDescendants([id], list)
  const isMoved = (one: Task) => moved.has(one.id) && one.projectId === known.projectId
  return upsertById(
    list.map((one) => (isMoved(one) ? { ...one, projectId } : one)),
    task,
  )
}

/** With single tasks as the server has them by now, in their places. `gone`: those that it no longer has. */
export function mergeTasks(list: readonly Task[], found: readonly Task[], gone: ReadonlySet<string>): Task[] {
  return found
    .reduce<readonly Task[]>(upsertTask, list)
    .filter(({ id }) => !gone.has(id))
    .sort((a, b) => a.sortOrder - b.sortOrder)
}

/** After a change: with the next one of a repeating task in its place. */
export function withAnswer(list: readonly Task[], { task, generatedTask }: TaskUpdateResult): readonly Task[] {
  const next = list.some(({ id }) => id === task?.id) ? upsertTask(list, task) : list
  const isNew = generatedTask && !next.some(({ id }) => id === generatedTask.id)
  return isNew ? mergeTasks(next, [generatedTask], new Set()) : next
}
