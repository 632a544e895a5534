/*
 * Flattens a task tree into a list in which each item points to its parent by index, using a stack
 * instead of recursion.
 */
import type { Task, TaskTemplateItem } from '@/api/routes/tasks'
import { daysBetween } from '@/lib/dateKeys'
import { groupBy } from '@/lib/groupBy'

/** The task and its descendants, parents first. Dates are stored relative to the root's due day. */
export function buildTemplateItems(root: Task, tasks: readonly Task[]): TaskTemplateItem[] {
  const children = groupBy(tasks, ({ parentId }) => parentId)
  const items: TaskTemplateItem[] = []
  const seen = new Set<string>()
  const stack: { task: Task; parentIndex: number | null }[] = [{ task: root, parentIndex: null }]
  for (let next = stack.pop(); next; next = stack.pop()) {
    const { task, parentIndex } = next
    // Guards against endless loops if parent links form a cycle.
    if (seen.has(task.id)) continue
    seen.add(task.id)
    const { title, description = '', priority, sortOrder = 0 } = task
    // With the root due on 2026-03-10, a child due on 2026-03-13 gets 3; if either date is
    // missing, it gets null.
    const relativeDueDays = root.dueDate && task.dueDate ? daysBetween(root.dueDate, task.dueDate) : null
    // Push returns the new length, so one less is this item's index.
    const index = items.push({ title, description, priority, relativeDueDays, parentIndex, sortOrder }) - 1
    // Reversed because the stack returns the last one first; this keeps siblings in their original
    // order.
    for (const child of [...(children.get(task.id) ?? [])].reverse()) stack.push({ task: child, parentIndex: index })
  }
  return items
}
