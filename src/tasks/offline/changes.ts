import type { CheckinStatus } from '@/api/routes/habits'
import { personalWorkspace } from '@/api/session'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { isEqual, mergeChange } from '@/lib/mergeChange'
import { randomUuid } from '@/lib/randomUuid'
import { withoutMergeMetadata } from '../model/fields'
import { upsertById, upsertTask } from '../model/lists'
import { newTask } from '../model/record'
import { withDescendants } from '../model/tree'
import { deletedTaskEditId } from './deletedTaskEdits'
import {
  canAmendOp,
  getTaskOfflineUserId,
  isLocalEntityId,
  type OfflineCheckin,
  type OfflineHabit,
  type OfflineTask,
  resolveMappedId,
  type TaskOfflineState,
} from './state'
import type { TaskOfflineOp } from './windowRecords'

/* Pure functions that apply changes to the local copy: new ones, pending ones and those in a server response. */

export function newOp(
  kind: TaskOfflineOp['kind'],
  entityId: string,
  fields: Partial<TaskOfflineOp> = {},
): TaskOfflineOp {
  const id = `${kind.startsWith('task') ? 'task' : 'habit'}-op:${randomUuid()}`
  return { id, kind, entityId, queuedAt: Date.now(), retryCount: 0, ...fields }
}

/** The tasks after this change. `extra`: more tasks to search if the list doesn't contain the changed one. */
export function applyToTasks(
  tasks: readonly OfflineTask[],
  op: TaskOfflineOp,
  { extra, idMap, workspace }: { extra: readonly OfflineTask[]; idMap: Record<string, string>; workspace: string },
): OfflineTask[] {
  const id = resolveMappedId(idMap, op.entityId)
  const find = () => tasks.find((task) => task.id === id) ?? extra.find((task) => task.id === id)
  switch (op.kind) {
    case 'task.create':
      if (op.isOrphan) return [...tasks]
      return upsertTask(
        tasks,
        find() ?? buildLocalTask(id, withServerParentId(op.data ?? {}, idMap), workspace, timeOf(op)),
      )
    case 'task.update': {
      const task = find()
      return task ? upsertTask(tasks, { ...task, ...getChanges(op), id, updatedAt: timeOf(op) }) : [...tasks]
    }
    case 'task.delete': {
      const deleted = withDescendants([id, op.entityId], tasks)
      return tasks.filter(({ id }) => !deleted.has(id))
    }
    default:
      return [...tasks]
  }
}

export function withServerParentId({ parentId, ...fields }: Data, idMap: Record<string, string>): Data {
  return parentId === undefined ? fields : { ...fields, parentId: parentId && resolveMappedId(idMap, String(parentId)) }
}

/** Only the changed fields, so that remote changes to other fields are kept. */
const getChanges = ({ data, base }: TaskOfflineOp): Data => mergeChange({ ...withoutMergeMetadata(data ?? {}), base })

const timeOf = (op: TaskOfflineOp) => new Date(op.queuedAt).toISOString()

type Data = Record<string, unknown>

function buildLocalTask(id: string, data: Data, workspace: string, time: string): OfflineTask {
  const isCompleted = data.isCompleted || data.status === 'done' ? 1 : 0
  const task = {
    userId: getTaskOfflineUserId(),
    workspaceId: workspace === personalWorkspace ? null : workspace,
    ...newTask,
    completedAt: isCompleted ? time : null,
    status: isCompleted ? 'done' : 'todo',
    createdAt: time,
    ...data,
    id,
    isCompleted,
    updatedAt: time,
  }
  return task as unknown as OfflineTask
}

export function applyToHabits(
  habits: readonly OfflineHabit[],
  op: TaskOfflineOp,
  { extra, idMap, workspace }: { extra: readonly OfflineHabit[]; idMap: Record<string, string>; workspace: string },
): OfflineHabit[] {
  const id = resolveMappedId(idMap, op.entityId)
  const habit = habits.find((one) => one.id === id) ?? extra.find((one) => one.id === id)
  function change(fields: Partial<OfflineHabit>): OfflineHabit[] {
    return habit ? upsertById(habits, { ...habit, ...fields, id, updatedAt: timeOf(op) }) : [...habits]
  }
  switch (op.kind) {
    case 'habit.create':
      return upsertById(habits, habit ?? buildLocalHabit(id, op.data ?? {}, workspace, timeOf(op)))
    case 'habit.update':
      return change(getChanges(op))
    case 'habit.archive':
      return change({ archivedAt: op.archived ? timeOf(op) : null })
    case 'habit.delete':
      return habits.filter((one) => one.id !== id && one.id !== op.entityId)
    case 'habit.checkin': {
      const today = dateKeyFromToday()
      if (op.data?.checkinDate !== today) return [...habits]
      const { status = habit?.todayStatus, note = habit?.todayNote ?? '' } = getChanges(op) as Partial<OfflineCheckin>
      return change({ todayStatus: status, todayNote: note, todayCheckinDate: today })
    }
    default:
      return [...habits]
  }
}

function buildLocalHabit(id: string, data: Data, workspace: string, time: string): OfflineHabit {
  return {
    id,
    userId: getTaskOfflineUserId(),
    workspaceId: workspace === personalWorkspace ? null : workspace,
    title: String(data.title ?? ''),
    icon: String(data.icon || '🎯'),
    color: String(data.color || '#6366f1'),
    sortOrder: Number(data.sortOrder) || 0,
    archivedAt: null,
    createdAt: time,
    updatedAt: time,
  }
}

export function buildLocalCheckin(habitId: string, data: Data): OfflineCheckin {
  const now = new Date().toISOString()
  return {
    id: `local-checkin:${randomUuid()}`,
    habitId,
    checkinDate: String(data.checkinDate || dateKeyFromToday()),
    status: data.status as CheckinStatus,
    note: String(data.note ?? ''),
    createdAt: now,
    updatedAt: now,
  }
}

/** Adds a check-in, newest first. It replaces an earlier one of the same day. */
export function applyLocalCheckin(state: TaskOfflineState, habitId: string, checkin: OfflineCheckin): TaskOfflineState {
  const habit = state.habits.find(({ id }) => id === habitId)
  const entry = {
    ...checkin,
    habitId,
    habitTitle: habit?.title ?? '',
    habitColor: habit?.color || '#6366f1',
    habitIcon: habit?.icon || '🎯',
    habitArchivedAt: habit?.archivedAt ?? null,
  }
  const others = state.checkins.filter((one) => one.habitId !== habitId || one.checkinDate !== checkin.checkinDate)
  const { status: todayStatus, note: todayNote, checkinDate: todayCheckinDate, updatedAt } = checkin
  const isOfToday = todayCheckinDate === dateKeyFromToday()
  const today = isOfToday ? { todayStatus, todayNote, todayCheckinDate, updatedAt } : {}
  return {
    ...state,
    checkins: [entry, ...others],
    habits: state.habits.map((one) => (one.id === habitId ? { ...one, ...today } : one)),
  }
}

/** Applies all pending changes to the copy, so that they stay visible after each server response. */
export function withPendingOps(state: TaskOfflineState, workspace: string, queue = state.queue): TaskOfflineState {
  const { idMap } = state
  return {
    ...state,
    tasks: queue.reduce((tasks, op) => applyToTasks(tasks, op, { extra: state.tasks, idMap, workspace }), state.tasks),
    habits: queue.reduce(
      (habits, op) => applyToHabits(habits, op, { extra: state.habits, idMap, workspace }),
      state.habits,
    ),
  }
}

/**
 * Merges the change into an earlier pending one if possible, else appends it. Not merged: completions into creations,
 * because a repeating task created as completed has no next occurrence, and moves below a parent that has yet to be
 * created. A merged change gets a new id: another window may be sending the earlier one, and then removes it by its id.
 * A creation must keep its id, the idempotency key, so it is only amended if no other window is open (`isAlone`).
 */
export function enqueue(queue: readonly TaskOfflineOp[], op: TaskOfflineOp, isAlone: boolean): TaskOfflineOp[] {
  const isAmendable = (one: TaskOfflineOp) => one.entityId === op.entityId && !one.blocked && canAmendOp(one)
  const last = queue
    .filter((one) => isAmendable(one) && one.kind === op.kind && one.data?.checkinDate === op.data?.checkinDate)
    .at(-1)
  if (op.kind === 'habit.archive') return [...queue.filter((one) => one !== last), op]
  const createKind = op.kind === 'task.update' ? 'task.create' : op.kind === 'habit.update' ? 'habit.create' : null
  const creation =
    isCompletion(op.data) || !isAlone ? undefined : queue.find((one) => isAmendable(one) && one.kind === createKind)
  const target = last ?? creation
  if (!target || !canMerge(target, op) || isLocalEntityId(op.data?.parentId)) return [...queue, op]
  return queue.map((one) => (one === target ? mergeOps(target, op) : one))
}

const isCompletion = (data: Data = {}) => 'isCompleted' in data || 'status' in data

/**
 * Changes with and without a merge base are not merged with each other, nor are texts from different fields: the server
 * uses `writer` and `base` to detect which part of a text it has already received.
 */
function canMerge(earlier: TaskOfflineOp, { data = {}, base }: TaskOfflineOp): boolean {
  if (earlier.kind.endsWith('.create')) return true
  return !earlier.base === !base && earlier.data?.writer === data.writer && !('descriptionBase' in data)
}

function mergeOps(earlier: TaskOfflineOp, later: TaskOfflineOp): TaskOfflineOp {
  const { queuedAt } = later
  if (earlier.kind.endsWith('.create')) {
    return { ...earlier, data: { ...earlier.data, ...withoutMergeMetadata(later.data ?? {}) }, queuedAt }
  }
  const data = { ...earlier.data, ...later.data }
  const base = later.base && { ...later.base, ...earlier.base }
  // The server may have received a value that was reverted since. Without this, the revert would look like no change.
  for (const [name, value] of Object.entries(earlier.isTried ? (earlier.data ?? {}) : {})) {
    if (base && isEqual(data[name], base[name])) base[name] = value
  }
  return { ...earlier, id: later.id, data, ...(base && { base }), queuedAt }
}

type TaskTexts = Pick<OfflineTask, 'title' | 'description'>

/** Keeps text written in a task that another user has deleted, as one entry per task and page. */
export function withDeletedTaskEdit(
  queue: readonly TaskOfflineOp[],
  { id, title, description }: TaskTexts & { id: string },
  editedTexts: Partial<TaskTexts>,
): TaskOfflineOp[] {
  const opId = deletedTaskEditId(id)
  const existing = queue.find((one) => one.id === opId)
  // Includes both texts, because other users may have written parts of them.
  const data = { title, description, copyOf: id, ...existing?.data, ...editedTexts }
  const op = existing ?? newOp('task.create', `local-task:${randomUuid()}`, { id: opId, blocked: true, isOrphan: true })
  return [...queue.filter((one) => one !== existing), { ...op, data }]
}

/** Handles a pending change to a task deleted on the server: only its title and description are kept. */
export function withoutDeletedTask(state: TaskOfflineState, op: TaskOfflineOp): TaskOfflineState {
  const id = resolveMappedId(state.idMap, op.entityId)
  const { title, description } = (op.data ?? {}) as Partial<TaskTexts>
  const queue = state.queue.filter((one) => one.id !== op.id)
  const tasks = state.tasks.filter((task) => task.id !== id)
  // An open panel has already stored newer text.
  const hasNewerText = queue.some((one) => one.id === deletedTaskEditId(id))
  if (hasNewerText || !(title?.trim() || description?.trim())) return { ...state, tasks, queue }
  const before = state.tasks.find((task) => task.id === id)
  const task = { id, title: op.name ?? before?.title ?? '', description: before?.description ?? '' }
  const editedTexts = { ...(title?.trim() && { title }), ...(description !== undefined && { description }) }
  return { ...state, tasks, queue: withDeletedTaskEdit(queue, task, editedTexts) }
}

/** Deletes the record, its descendants and their unsent changes. `wasNeverSent`: it existed only on this device. */
export function afterDeletion(
  state: TaskOfflineState,
  kind: 'task.delete' | 'habit.delete',
  entityId: string,
): { state: TaskOfflineState; wasNeverSent: boolean } {
  const id = resolveMappedId(state.idMap, entityId)
  const deleted = kind === 'task.delete' ? withDescendants([id, entityId], state.tasks) : new Set([id, entityId])
  const isDeleted = (one: string) => deleted.has(one) || deleted.has(resolveMappedId(state.idMap, one))
  const isBeingCreated = state.queue.some((op) => op.kind.endsWith('.create') && op.entityId === id && !canAmendOp(op))
  return {
    wasNeverSent: isLocalEntityId(id) && !isBeingCreated,
    state: {
      ...state,
      tasks: state.tasks.filter(({ id }) => !deleted.has(id)),
      habits: state.habits.filter(({ id }) => !deleted.has(id)),
      checkins: state.checkins.filter(({ habitId }) => !deleted.has(habitId)),
      queue: state.queue.filter((op) => !canAmendOp(op) || !isDeleted(op.entityId)),
    },
  }
}

/** Replaces a local id with the server's id after the record was created there. */
export function replaceLocalId(state: TaskOfflineState, localId: string, serverId: string): TaskOfflineState {
  const swap = (id: string) => (id === localId ? serverId : id)
  return {
    ...state,
    idMap: { ...state.idMap, [localId]: serverId },
    tasks: state.tasks
      .filter(({ id }) => id !== localId)
      .map((task) => (task.parentId === localId ? { ...task, parentId: serverId } : task)),
    habits: state.habits.filter(({ id }) => id !== localId),
    checkins: state.checkins.map((checkin) => ({ ...checkin, habitId: swap(checkin.habitId) })),
    queue: state.queue.map((op) => ({
      ...op,
      entityId: swap(op.entityId),
      ...(op.data?.parentId === localId && { data: { ...op.data, parentId: serverId } }),
    })),
  }
}
