/*
 * Rescues unsent work from a workspace by rewriting its queue as creations and changes in the
 * personal space. Leftover texts first go into the closed workspace's own queue, then that queue
 * is translated and stored under the personal scope, and finally the drafts are drained there.
 * Changes already being sent stay where they are. The function that queues the leftover texts is
 * exported too, and can also queue check-ins.
 */
import { personalWorkspace } from '@/api/session'
import { randomUuid } from '@/lib/randomUuid'
import { areOtherPagesOpen } from '@/offline'
import { enqueue, newOp, withPendingOps } from './changes'
import {
  isBeingSent,
  loadTaskOfflineState,
  resolveMappedId,
  saveTaskOfflineState,
  type TaskOfflineState,
  type TaskScope,
} from './state'
import { captureDrafts, subtaskDrafts, taskDraft } from './taskDrafts'
import { takeOrphanedTexts } from './taskTextDrafts'
import type { TaskOfflineOp } from './windowRecords'

/**
 * Moves pending changes of a workspace that is no longer accessible to the personal space. Texts written in existing
 * tasks and habits become new ones. Requires the queue lock. Returns false if there were no pending changes.
 */
export function moveTasksToPersonalSpace(scope: TaskScope): boolean {
  const target = { ...scope, workspace: personalWorkspace }
  let hasMoved = false

  function queueInPersonalSpace(ops: readonly TaskOfflineOp[]): void {
    if (ops.length === 0) return
    const state = loadTaskOfflineState(target)
    saveTaskOfflineState(target, withPendingOps({ ...state, queue: [...state.queue, ...ops] }, target.workspace), true)
    hasMoved = true
  }
  // Must run before the state is loaded below: the callback saves these texts as updates in the
  // closed workspace's queue, and `closedState` would miss them otherwise.
  takeOrphanedTexts(scope.owner, createUpdateEnqueuer(scope), scope.workspace)
  const closedState = loadTaskOfflineState(scope)
  queueInPersonalSpace(toPersonalOps(closedState))
  // The copies are stored first, so an exception there leaves the old queue intact.
  saveTaskOfflineState(scope, { ...closedState, queue: closedState.queue.filter(isBeingSent) }, true)
  for (const drafts of [taskDraft, subtaskDrafts, captureDrafts]) drafts.drain(scope.workspace, queueInPersonalSpace)
  return hasMoved
}

export function createUpdateEnqueuer(scope: TaskScope, kind: 'task.update' | 'habit.checkin' = 'task.update') {
  return (workspace: string, id: string, change: Partial<TaskOfflineOp>): void => {
    const space = { ...scope, workspace }
    const state = loadTaskOfflineState(space)
    const op = newOp(kind, resolveMappedId(state.idMap, id), change)
    const queue = enqueue(state.queue, op, !areOtherPagesOpen())
    saveTaskOfflineState(space, withPendingOps({ ...state, queue }, workspace), true)
  }
}

function toPersonalOps({ queue, tasks, habits, idMap }: TaskOfflineState): TaskOfflineOp[] {
  /** Maps ids in the workspace to the local ids of the new records in the personal space. */
  const newIds = new Map<string, string>()

  function createCopy(op: TaskOfflineOp, data: Record<string, unknown>): TaskOfflineOp {
    const type = op.kind === 'task.update' ? 'task' : 'habit'
    const entityId = `local-${type}:${randomUuid()}`
    newIds.set(resolveMappedId(idMap, op.entityId), entityId)
    return newOp(`${type}.create`, entityId, { id: `${op.id}:copy`, data })
  }

  return queue.flatMap((op) => {
    if (isBeingSent(op)) return []
    const id = resolveMappedId(idMap, op.entityId)
    const { projectId: _, noteId: _note, parentId, ...data } = op.data ?? {}
    if (op.kind.endsWith('.create')) newIds.set(id, op.entityId)
    const entityId = newIds.get(id)
    // Holds for records created in this queue and for those copied by an earlier change, so the
    // queue must be walked in order. A parent that has no new id by now is dropped, which leaves
    // the task at the top level.
    if (entityId) {
      const parent = newIds.get(resolveMappedId(idMap, String(parentId ?? '')))
      return { ...copyOp(op), entityId, data: { ...data, ...(parent && { parentId: parent }) } }
    }
    // With a pending title "B" for a task described as "x", the copy gets "B" and "x". Later
    // changes to that task then find its new id above and follow the copy.
    if (op.kind === 'task.update' && (data.title || data.description)) {
      const { title = op.name ?? '', description = '' } = tasks.find((task) => task.id === id) ?? {}
      const texts = { title: data.title || title, description: data.description || description }
      return createCopy(op, { ...texts, copyOf: id })
    }
    if (op.kind === 'habit.checkin' && data.note) {
      const { title, icon, color } = habits.find((habit) => habit.id === id) ?? {}
      const habit = createCopy(op, { title, icon, color })
      return [habit, { ...copyOp(op), entityId: habit.entityId }]
    }
    // What remains, such as a new status or a deletion of an existing task, has no text to rescue.
    return []
  })
}

/**
 * Starts afresh with a new queue time and no retries, and leaves out flags such as `blocked`. The
 * id derives from the old one, so it differs from that of a `:copy` creation.
 */
function copyOp({ id, kind, entityId, data, base, archived, reminders, pictures }: TaskOfflineOp): TaskOfflineOp {
  return newOp(kind, entityId, { id: `${id}:own`, data, base, archived, reminders, pictures })
}
