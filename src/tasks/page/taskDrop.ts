import type { Task } from '@/api/routes/tasks'
import { isDone } from '../model/tree'

interface TaskDrop {
  /** All siblings in their new order. */
  siblings: Task[]
  targetId: string
  /** The edge of the target at which the task lands. */
  edge: 'top' | 'bottom'
}

interface Pointer {
  draggedId: string | null
  /** null: below the list. */
  targetId: string | null
  isInLowerHalf: boolean
}

/**
 * Where a dragged task lands: at the edge of the target that is nearer to the pointer. Next to its own place, it changes
 * places with the target. null if not allowed: the parent and the completion never change.
 */
export function findTaskDrop(
  allTasks: readonly Task[],
  listedIds: ReadonlySet<string>,
  { draggedId, targetId, isInLowerHalf }: Pointer,
): TaskDrop | null {
  const dragged = allTasks.find(({ id }) => id === draggedId)
  if (!dragged) return null
  const siblings = allTasks.filter(({ parentId }) => (parentId || null) === (dragged.parentId || null))
  const order = siblings.filter((task) => listedIds.has(task.id) && isDone(task) === isDone(dragged))
  const from = order.indexOf(dragged)
  order.splice(from, 1)
  const index = targetId === null ? order.length - 1 : order.findIndex(({ id }) => id === targetId)
  const target = order[index]
  if (!target) return null
  const isOwnPlace = index + Number(isInLowerHalf) === from
  const isBelow = targetId === null || isInLowerHalf !== isOwnPlace
  order.splice(index + Number(isBelow), 0, dragged)

  // All others keep their places.
  const moved = new Set(order)
  const reordered = siblings.map((task) => (moved.has(task) && order.shift()) || task)
  return { siblings: reordered, targetId: target.id, edge: isBelow ? 'bottom' : 'top' }
}
