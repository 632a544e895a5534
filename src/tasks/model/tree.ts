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

const progressOf = new WeakMap<TaskTreeNode, TaskProgress>()

export const isDone = (task: Pick<Task, 'isCompleted'>) => !!task.isCompleted

type TaskOrder = (a: Task, b: Task) => number

/** Open tasks first, then by `compare`. The sort is stable. */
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
  const circles = tasksInCircles(nodes)
  const roots: TaskTreeNode[] = []
  for (const node of nodes.values()) {
    const parent = node.parentId && !circles.has(node.id) ? nodes.get(node.parentId) : undefined
    if (parent) parent.children.push(node)
    else roots.push(node)
  }
  return roots
}

/** Finds tasks in parent cycles, in linear time. */
function tasksInCircles(tasks: ReadonlyMap<string, Pick<Task, 'parentId'>>): Set<string> {
  const circles = new Set<string>()
  const done = new Set<string>()
  for (const start of tasks.keys()) {
    const path = new Map<string, number>()
    let at: string | null | undefined = start
    while (at && tasks.has(at) && !done.has(at) && !path.has(at)) {
      path.set(at, path.size)
      at = tasks.get(at)?.parentId
    }
    const from = at ? path.get(at) : undefined
    if (from !== undefined) for (const id of [...path.keys()].slice(from)) circles.add(id)
    for (const id of path.keys()) done.add(id)
  }
  return circles
}

export function flattenVisibleTaskTree(
  nodes: readonly TaskTreeNode[],
  expandedIds: ReadonlySet<string>,
  depth = 0,
): VisibleTask[] {
  const visible: VisibleTask[] = []
  /** A stack: the next task is the last element. */
  const left: VisibleTask[] = []
  function open(siblings: readonly TaskTreeNode[], at: number): void {
    for (const node of [...siblings].reverse()) left.push({ node, depth: at, isLastChild: node === siblings.at(-1) })
  }
  open(nodes, depth)
  for (let next = left.pop(); next; next = left.pop()) {
    visible.push(next)
    if (expandedIds.has(next.node.id)) open(next.node.children, next.depth + 1)
  }
  return visible
}

/** The mean of the children's progress. Cached per node, because every change builds a new tree. */
export function computeTaskProgress(node: TaskTreeNode): TaskProgress {
  const known = progressOf.get(node)
  if (known) return known
  const below = [node]
  for (const { children } of below) for (const child of children) if (!progressOf.has(child)) below.push(child)
  // Deepest nodes first, because a task's progress depends on its children.
  for (const one of below.reverse()) progressOf.set(one, progressFromChildren(one))
  return computeTaskProgress(node)
}

function progressFromChildren(node: TaskTreeNode): TaskProgress {
  const { children } = node
  const sum = children.reduce((total, child) => total + (progressOf.get(child)?.progress ?? 0), 0)
  return {
    progress: children.length > 0 ? Math.round(sum / children.length) : isDone(node) ? 100 : 0,
    completedChildren: children.filter(isDone).length,
    totalChildren: children.length,
  }
}

/** Up to `most` of the nearest ancestors, starting with the topmost. */
export function listTaskAncestors(task: Task, tasksById: ReadonlyMap<string, Task>, most = 3): Task[] {
  const ancestors: Task[] = []
  const seen = new Set([task.id])
  let at = task.parentId
  while (at && !seen.has(at) && ancestors.length < most) {
    const parent = tasksById.get(at)
    if (!parent) break
    seen.add(at)
    ancestors.unshift(parent)
    at = parent.parentId
  }
  return ancestors
}

/** The ids with those of all descendants, which are deleted together. */
export function withDescendants(ids: Iterable<string>, tasks: readonly Pick<Task, 'id' | 'parentId'>[]): Set<string> {
  const children = groupBy(tasks, ({ parentId }) => parentId)
  const all = new Set<string>()
  const left = [...ids]
  for (let id = left.pop(); id !== undefined; id = left.pop()) {
    if (all.has(id)) continue
    all.add(id)
    for (const child of children.get(id) ?? []) left.push(child.id)
  }
  return all
}
