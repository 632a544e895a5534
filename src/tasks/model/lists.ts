import type { Task, TaskUpdateResult } from '@/api/routes/tasks'

/** Merges the record into the one with the same id, or inserts it at the start. */
export function upsertById<T extends { id: string }>(list: readonly T[], record: T): T[] {
  if (!list.some(({ id }) => id === record.id)) return [record, ...list]
  return list.map((one) => (one.id === record.id ? { ...one, ...record } : one))
}

/** Updates a task, or inserts it: top-level tasks at the start, subtasks at the end. */
export function upsertTask<T extends { id: string; parentId: string | null }>(list: readonly T[], task: T): T[] {
  return task.parentId && !list.some(({ id }) => id === task.id) ? [...list, task] : upsertById(list, task)
}

export function mergeTasks(list: readonly Task[], loaded: readonly Task[], deleted: ReadonlySet<string>): Task[] {
  return loaded
    .reduce<readonly Task[]>(upsertTask, list)
    .filter(({ id }) => !deleted.has(id))
    .sort((a, b) => a.sortOrder - b.sortOrder)
}

/** Applies the response to an update, including the next occurrence of a repeating task. */
export function applyUpdateResult(list: readonly Task[], { task, generatedTask }: TaskUpdateResult): readonly Task[] {
  // A parent that was just created may still be listed by its local id.
  const isParentListed = !task?.parentId || list.some(({ id }) => id === task.parentId)
  const next = list.map((one) =>
    one.id === task?.id ? { ...one, ...task, ...(!isParentListed && { parentId: one.parentId }) } : one,
  )
  const isNew = generatedTask && !next.some(({ id }) => id === generatedTask.id)
  return isNew ? mergeTasks(next, [generatedTask], new Set()) : next
}
