import type { Task, TaskTemplateItem } from '@/api/routes/tasks'
import { daysBetween } from '@/lib/dateKeys'

/** The task and all below it, parents first. Days count from the root's due day. */
export function buildTemplateItems(root: Task, tasks: readonly Task[]): TaskTemplateItem[] {
  const childrenOf = new Map<string, Task[]>()
  for (const task of tasks) {
    if (task.parentId) childrenOf.set(task.parentId, [...(childrenOf.get(task.parentId) ?? []), task])
  }
  const items: TaskTemplateItem[] = []
  const seen = new Set<string>()
  function add(task: Task, parentIndex: number | null): void {
    if (seen.has(task.id)) return
    seen.add(task.id)
    const { title, description = '', priority, sortOrder = 0 } = task
    const relativeDueDays = root.dueDate && task.dueDate ? daysBetween(root.dueDate, task.dueDate) : null
    const index = items.push({ title, description, priority, relativeDueDays, parentIndex, sortOrder }) - 1
    for (const child of childrenOf.get(task.id) ?? []) add(child, index)
  }
  add(root, null)
  return items
}
