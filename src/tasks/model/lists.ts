import type { Task, TaskUpdateResult } from '@/api/routes/tasks'

/** Merged over the record of the same id, or put first. */
export function upsertById<T extends { id: string }>(list: readonly T[], record: T): T[] {
  if (!list.some(({ id }) => id === record.id)) return [record, ...list]
  return list.map((one) => (one.id === record.id ? { ...one, ...record } : one))
}

/** New tasks come first, new steps of one last: they are written in their order. */
export function upsertTask<T extends { id: string; parentId: string | null }>(list: readonly T[], task: T): T[] {
  return task.parentId && !list.some(({ id }) => id === task.id) ? [...list, task] : upsertById(list, task)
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
  const next = list.map((one) => (one.id === task?.id ? { ...one, ...task } : one))
  const isNew = generatedTask && !next.some(({ id }) => id === generatedTask.id)
  return isNew ? mergeTasks(next, [generatedTask], new Set()) : next
}
