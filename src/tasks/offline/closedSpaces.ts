import type { Api } from '@/api/client'
import { personalWorkspace, runInWorkspace } from '@/api/session'
import { codeOf, statusOf } from '@/lib/errors'
import { randomUuid } from '@/lib/randomUuid'
import { areOthersOpen } from '@/offline'
import { enqueue, newOp, withPendingOps } from './changes'
import { notifyTasksMoved } from './notifyTasksMoved'
import {
  isUnderWay,
  loadTaskOfflineState,
  type OfflineHabit,
  resolveMappedId,
  saveTaskOfflineState,
  type TaskOfflineState,
  type TaskScope,
  waitingScopes,
} from './state'
import { captureDrafts, subtaskDrafts, taskDraft } from './taskDrafts'
import { listSpacesOfTexts, takeOrphanedTexts } from './taskTextDrafts'
import type { TaskOfflineOp } from './windowRecords'

/*
 * Somebody was put out of a team, or may only read there by now. What they had written for it without the server goes on in
 * their own space: new tasks and habits as they are, words in tasks of others as tasks of their own.
 */

const halfTyped = [taskDraft, subtaskDrafts, captureDrafts]

type AsksForStats = Pick<Api, 'getTaskStats'>

const isRefused = (error: unknown) => statusOf(error) === 403 && codeOf(error) === 'FORBIDDEN'

/** Whether the server refuses this change because the whole space is closed to its writer. */
export async function isClosedFor(
  server: AsksForStats,
  { workspace }: TaskScope,
  { kind }: TaskOfflineOp,
  error: unknown,
): Promise<boolean> {
  if (workspace === personalWorkspace || !(isRefused(error) || statusOf(error) === 404)) return false
  // Others' habits, and deleting, may be closed to those who write there.
  const isAboutWriting = kind.endsWith('.create') || kind === 'task.update'
  return (isAboutWriting && isRefused(error)) || isClosed(server, workspace)
}

export const isClosed = (server: AsksForStats, workspace: string): Promise<boolean> =>
  runInWorkspace(workspace, () => server.getTaskStats()).then(() => false, isRefused)

/** What was refused before, or is only half typed, tries nothing by itself: this asks for it. true: some has moved. */
export async function moveTasksFromClosedSpaces(server: AsksForStats, scope: TaskScope): Promise<boolean> {
  const refused = waitingScopes(scope)
    .filter((space) => loadTaskOfflineState(space).queue.some(({ blocked }) => blocked))
    .map(({ workspace }) => workspace)
  const typed = [...listSpacesOfTexts(), ...halfTyped.flatMap(({ listSpaces }) => listSpaces())]
  let hasMoved = false
  for (const workspace of new Set([...refused, ...typed])) {
    if (workspace === personalWorkspace || !(await isClosed(server, workspace))) continue
    moveToOwnSpace({ ...scope, workspace })
    hasMoved = true
  }
  return hasMoved
}

export function moveToOwnSpace(scope: TaskScope): void {
  const own = { ...scope, workspace: personalWorkspace }
  let hasMoved = false

  function store(changes: readonly TaskOfflineOp[]): void {
    const state = loadTaskOfflineState(own)
    // The page may have been closed in the middle of this.
    const moved = changes.filter(({ id }) => !state.queue.some((one) => one.id === id))
    if (moved.length === 0) return
    saveTaskOfflineState(own, withPendingOps({ ...state, queue: [...state.queue, ...moved] }, own.workspace), true)
    hasMoved = true
  }
  takeOrphanedTexts(scope.owner, keepUpdateIn(scope), scope.workspace)
  const closed = loadTaskOfflineState(scope)
  store(asOwn(closed))
  saveTaskOfflineState(scope, { ...closed, queue: closed.queue.filter(isUnderWay) }, true)
  for (const typed of halfTyped) typed.takeOut(scope.workspace, store)
  if (hasMoved) notifyTasksMoved()
}

/** For words that were still being typed in a task, or in a habit's note. */
export function keepUpdateIn(scope: TaskScope, kind: 'task.update' | 'habit.checkin' = 'task.update') {
  return (workspace: string, id: string, change: Partial<TaskOfflineOp>): void => {
    const space = { ...scope, workspace }
    const state = loadTaskOfflineState(space)
    const op = newOp(kind, resolveMappedId(state.idMap, id), change)
    const queue = enqueue(state.queue, op, !areOthersOpen())
    saveTaskOfflineState(space, withPendingOps({ ...state, queue }, workspace), true)
  }
}

/** What waits for a space, as changes of somebody's own. */
function asOwn({ queue, tasks, habits, idMap }: TaskOfflineState): TaskOfflineOp[] {
  const own: TaskOfflineOp[] = []
  /** By the id of the thing that they make. */
  const creations = new Map<string, TaskOfflineOp>()

  function add(op: TaskOfflineOp, key: string): void {
    own.push(op)
    if (op.kind.endsWith('.create')) creations.set(key, op)
  }

  function addHabit(habit: OfflineHabit, op: TaskOfflineOp): TaskOfflineOp {
    const { title, icon, color } = habit
    const creation = newOp('habit.create', `local-habit:${randomUuid()}`, {
      id: `habit-op:${partOf(op)}:habit`,
      data: { title, icon, color },
    })
    add(creation, habit.id)
    return creation
  }

  for (const op of queue.filter((one) => !isUnderWay(one))) {
    const { kind, data = {} } = op
    const id = resolveMappedId(idMap, op.entityId)
    const made = creations.get(id)
    if (kind.endsWith('.create')) {
      const parent = creations.get(resolveMappedId(idMap, String(data.parentId ?? '')))
      add({ ...asNew(op), data: { ...withoutPlace(data), ...(parent && { parentId: parent.entityId }) } }, id)
    } else if (kind.endsWith('.delete')) continue
    else if (made) {
      const change = { ...asNew(op), entityId: made.entityId }
      if (made.entityId === op.entityId) add({ ...change, ...(op.data && { data: withoutPlace(data) }) }, id)
      else if (kind === 'habit.checkin') add(change, id)
      else if (kind === 'task.update') Object.assign(made.data as object, wordsIn(data))
    } else if (kind === 'task.update' && Object.keys(wordsIn(data)).length > 0) {
      const task = tasks.find((one) => one.id === id)
      const { title = op.name ?? '', description = '' } = task ?? {}
      const copy = newOp('task.create', `local-task:${randomUuid()}`, {
        id: `task-op:${partOf(op)}:own`,
        data: { title, description, copyOf: id, ...wordsIn(data) },
      })
      add(copy, id)
    } else if (kind === 'habit.checkin' && data.note) {
      const habit = habits.find((one) => one.id === id)
      if (habit) add({ ...asNew(op), entityId: addHabit(habit, op).entityId }, id)
    }
  }
  return own
}

/** Sent again under another key: by the first one, the server may know a thing that is out of reach now. */
function asNew(op: TaskOfflineOp): TaskOfflineOp {
  const { sending: _, sender: _sender, sent: _sent, isTried: _isTried, lastError: _lastError, ...left } = op
  return { ...left, id: `${op.id}:own`, retryCount: 0, blocked: !!op.isOrphan }
}

const partOf = ({ id }: TaskOfflineOp) => id.replace(/^[a-z-]+:/, '')

/** Projects, notes and parents of the team stay there. */
function withoutPlace({ projectId: _, noteId: _note, parentId: _parent, ...data }: Record<string, unknown>) {
  return data
}

function wordsIn({ title, description }: Record<string, unknown>): Record<string, unknown> {
  return { ...(!!title && { title }), ...(!!description && { description }) }
}
