import { personalWorkspace } from '@/api/session'
import { randomUuid } from '@/lib/randomUuid'
import { areOtherPagesOpen } from '@/offline'
import { enqueue, newOp, withPendingOps } from './changes'
import {
  isUnderWay,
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
 * Moves pending changes of a workspace that is no longer accessible to the personal space. New tasks and habits are moved
 * unchanged; texts written in existing ones become new tasks and habits. Requires the queue lock. Returns false if there
 * were no pending changes.
 */
export function moveTasksToPersonalSpace(scope: TaskScope): boolean {
  const own = { ...scope, workspace: personalWorkspace }
  let hasMoved = false

  function store(ops: readonly TaskOfflineOp[]): void {
    if (ops.length === 0) return
    const state = loadTaskOfflineState(own)
    saveTaskOfflineState(own, withPendingOps({ ...state, queue: [...state.queue, ...ops] }, own.workspace), true)
    hasMoved = true
  }
  takeOrphanedTexts(scope.owner, keepUpdateIn(scope), scope.workspace)
  const closed = loadTaskOfflineState(scope)
  store(toPersonalOps(closed))
  saveTaskOfflineState(scope, { ...closed, queue: closed.queue.filter(isUnderWay) }, true)
  for (const typed of [taskDraft, subtaskDrafts, captureDrafts]) typed.takeOut(scope.workspace, store)
  return hasMoved
}

/** Returns a function that queues unsaved text of a task or a habit's note as a change. */
export function keepUpdateIn(scope: TaskScope, kind: 'task.update' | 'habit.checkin' = 'task.update') {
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
  const made = new Map<string, string>()

  function make(op: TaskOfflineOp, data: Record<string, unknown>): TaskOfflineOp {
    const type = op.kind === 'task.update' ? 'task' : 'habit'
    const entityId = `local-${type}:${randomUuid()}`
    made.set(resolveMappedId(idMap, op.entityId), entityId)
    return newOp(`${type}.create`, entityId, { id: `${op.id}:copy`, data })
  }

  return queue.flatMap((op) => {
    if (isUnderWay(op)) return []
    const id = resolveMappedId(idMap, op.entityId)
    const { projectId: _, noteId: _note, parentId, ...data } = op.data ?? {}
    if (op.kind.endsWith('.create')) made.set(id, op.entityId)
    const entityId = made.get(id)
    if (entityId) {
      const parent = made.get(resolveMappedId(idMap, String(parentId ?? '')))
      return { ...asNew(op), entityId, data: { ...data, ...(parent && { parentId: parent }) } }
    }
    if (op.kind === 'task.update' && (data.title || data.description)) {
      const { title = op.name ?? '', description = '' } = tasks.find((task) => task.id === id) ?? {}
      const written = { title: data.title || title, description: data.description || description }
      return make(op, { ...written, copyOf: id })
    }
    if (op.kind === 'habit.checkin' && data.note) {
      const { title, icon, color } = habits.find((habit) => habit.id === id) ?? {}
      const habit = make(op, { title, icon, color })
      return [habit, { ...asNew(op), entityId: habit.entityId }]
    }
    return []
  })
}

function asNew({ id, kind, entityId, data, base, archived, reminders, pictures }: TaskOfflineOp): TaskOfflineOp {
  return newOp(kind, entityId, { id: `${id}:own`, data, base, archived, reminders, pictures })
}
