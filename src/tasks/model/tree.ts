import type { Task } from '@/api/routes/tasks'
import { groupBy } from '@/lib/groupBy'

export interface TaskTreeNode extends Task {
  children: TaskTreeNode[]
}

export interface VisibleTask {
  node: TaskTreeNode
  /** 0 for a root. */
  depth: number
  isLastChild: boolean
}

export interface TaskProgress {
  /** 0 to 100 */
  progress: number
  completedChildren: number
  totalChildren: number
}

const progressCache = new WeakMap<TaskTreeNode, TaskProgress>()

export const isDone = (task: Pick<Task, 'isCompleted'>) => !!task.isCompleted

type TaskOrder = (a: Task, b: Task) => number

export function orderTasksIncompleteFirst(tasks: readonly Task[], compare: TaskOrder = () => 0): Task[] {
  return [...tasks].sort((a, b) => Number(isDone(a)) - Number(isDone(b)) || compare(a, b))
}

/** Tasks without a date come last. */
export function compareTasksByDue(a: Task, b: Task): number {
  const [first, second] = [taskDueInstant(a), taskDueInstant(b)]
  if (first !== second) return first < second ? -1 : 1
  return (
    (a.isCompleted || 0) - (b.isCompleted || 0) ||
    (a.sortOrder || 0) - (b.sortOrder || 0) ||
    compareTexts(b.createdAt || '', a.createdAt || '')
  )
}

/** The due time in milliseconds, in local time; tasks without a time are due at the end of the day. */
function taskDueInstant({ dueAt, dueDate }: Pick<Task, 'dueAt' | 'dueDate'>): number {
  const due = dueAt || (dueDate ? `${dueDate}T23:59:59` : '')
  const instant = due ? Date.parse(due) : Number.NaN
  return Number.isNaN(instant) ? Number.POSITIVE_INFINITY : instant
}

const compareTexts = (a: string, b: string): number => (a === b ? 0 : a < b ? -1 : 1)

/** Root tasks first, so that subtasks with a missing parent are listed after them. */
export function orderForTree(tasks: readonly Task[], compareRoots?: TaskOrder): Task[] {
  const roots = tasks.filter(({ parentId }) => !parentId)
  const children = tasks.filter(({ parentId }) => parentId)
  return [...orderTasksIncompleteFirst(roots, compareRoots), ...orderTasksIncompleteFirst(children)]
}

/** Builds the task tree. Tasks with a missing parent, or in a cycle of parents, become roots. */
export function buildTaskTree(tasks: readonly Task[]): TaskTreeNode[] {
  const nodes = new Map<string, TaskTreeNode>()
  for (const task of tasks) if (!nodes.has(task.id)) nodes.set(task.id, { ...task, children: [] })
  const tasksInCycles = findTasksInCycles(nodes)
  const roots: TaskTreeNode[] = []
  for (const node of nodes.values()) {
    const parent = node.parentId && !tasksInCycles.has(node.id) ? nodes.get(node.parentId) : undefined
    if (parent) parent.children.push(node)
    else roots.push(node)
  }
  return roots
}

function findTasksInCycles(tasks: ReadonlyMap<string, Pick<Task, 'parentId'>>): Set<string> {
  const tasksInCycles = new Set<string>()
  const visited = new Set<string>()
  for (const start of tasks.keys()) {
    const path = new Map<string, number>()
    let currentId: string | null | undefined = start
    while (currentId && tasks.has(currentId) && !visited.has(currentId) && !path.has(currentId)) {
      path.set(currentId, path.size)
      currentId = tasks.get(currentId)?.parentId
    }
    const from = currentId ? path.get(currentId) : undefined
    if (from !== undefined) for (const id of [...path.keys()].slice(from)) tasksInCycles.add(id)
    for (const id of path.keys()) visited.add(id)
  }
  return tasksInCycles
}

export function flattenVisibleTaskTree(
  nodes: readonly TaskTreeNode[],
  expandedIds: ReadonlySet<string>,
  depth = 0,
): VisibleTask[] {
  const visible: VisibleTask[] = []
  const stack: VisibleTask[] = []
  function pushSiblings(siblings: readonly TaskTreeNode[], level: number): void {
    for (const node of [...siblings].reverse())
      stack.push({ node, depth: level, isLastChild: node === siblings.at(-1) })
  }
  pushSiblings(nodes, depth)
  for (let next = stack.pop(); next; next = stack.pop()) {
    visible.push(next)
    if (expandedIds.has(next.node.id)) pushSiblings(next.node.children, next.depth + 1)
  }
  return visible
}

/** The mean of the children's progress. Cached per node, because every change builds a new tree. */
export function computeTaskProgress(node: TaskTreeNode): TaskProgress {
  const cached = progressCache.get(node)
  if (cached) return cached
  const pending = [node]
  for (const { children } of pending) for (const child of children) if (!progressCache.has(child)) pending.push(child)
  // Deepest nodes first, because a task's progress depends on its children.
  for (const one of pending.reverse()) progressCache.set(one, progressFromChildren(one))
  return computeTaskProgress(node)
}

function progressFromChildren(node: TaskTreeNode): TaskProgress {
  const { children } = node
  const sum = children.reduce((total, child) => total + (progressCache.get(child)?.progress ?? 0), 0)
  return {
    progress: children.length > 0 ? Math.round(sum / children.length) : isDone(node) ? 100 : 0,
    completedChildren: children.filter(isDone).length,
    totalChildren: children.length,
  }
}

/** Up to `maxCount` of the nearest ancestors, starting with the topmost. */
export function listTaskAncestors(task: Task, tasksById: ReadonlyMap<string, Task>, maxCount = 3): Task[] {
  const ancestors: Task[] = []
  const seen = new Set([task.id])
  let currentId = task.parentId
  while (currentId && !seen.has(currentId) && ancestors.length < maxCount) {
    const parent = tasksById.get(currentId)
    if (!parent) break
    seen.add(currentId)
    ancestors.unshift(parent)
    currentId = parent.parentId
  }
  return ancestors
}

/** The ids with those of all descendants, which are deleted together. */
export function withDescendants(ids: Iterable<string>, tasks: readonly Pick<Task, 'id' | 'parentId'>[]): Set<string> {
  const children = groupBy(tasks, ({ parentId }) => parentId)
  const all = new Set<string>()
  const stack = [...ids]
  for (let id = stack.pop(); id !== undefined; id = stack.pop()) {
    if (all.has(id)) continue
    all.add(id)
    for (const child of children.get(id) ?? []) stack.push(child.id)
  }
  return all
}
