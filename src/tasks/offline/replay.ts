/*
 * Sends queued task and habit changes one at a time, space by space, while holding the queue lock.
 * Changes, texts and notes left behind are first taken into the queue, so they go out in the same
 * pass. Each round reloads the stored state, marks the first sendable change as being sent and
 * sends it. A response is merged into the stored lists; an error decides whether the change stays
 * queued, is blocked or is dropped. Stopping early in one space doesn't keep the others from being
 * sent.
 */
import type { Api } from '@/api/client'
import { classifyFailure } from '@/api/failures'
import type { NewCheckin } from '@/api/routes/habits'
import type { NewTask } from '@/api/routes/tasks'
import { isSessionOver } from '@/api/session'
import { nextWriteStamp } from '@/api/writeStamps'
import { t } from '@/i18n'
import { codeOf, messageOf, statusOf } from '@/lib/errors'
import { isWorkspaceClosed, leaveClosedSpaces } from '@/offline'
import { toast } from '@/shell/feedback'
import { takeOrphanedNotes } from '../habits/habitNoteDrafts'
import { upsertById, upsertTask } from '../model/lists'
import { applyLocalCheckin, replaceLocalId, withoutDeletedTask, withPendingOps, withServerParentId } from './changes'
import { createUpdateEnqueuer } from './closedSpaces'
import {
  isBeingSent,
  isLocalEntityId,
  listPendingScopes,
  loadTaskOfflineState,
  resolveMappedId,
  saveTaskOfflineState,
  type TaskOfflineState,
  type TaskScope,
  takeOverOrphanedChanges,
  withTaskQueueLock,
} from './state'
import { takeOrphanedTexts } from './taskTextDrafts'
import type { TaskOfflineOp } from './windowRecords'
import '../texts'

export type ServerApi = Pick<
  Api,
  | 'getTasks'
  | 'getTaskStats'
  | 'createTask'
  | 'updateTask'
  | 'toggleTask'
  | 'deleteTask'
  | 'getHabits'
  | 'getHabitStats'
  | 'getHabitCheckinLog'
  | 'createHabit'
  | 'updateHabit'
  | 'archiveHabit'
  | 'deleteHabit'
  | 'checkInHabit'
  | 'createTaskReminder'
  | 'getTaskReminders'
> & { bindPicture(id: string, taskId: string): Promise<unknown> }

type Failure = { status?: number; name?: string; code?: string; message?: string } | undefined

/**
 * Rounds per space in one pass; whatever is left stays queued for a later pass.
 */
const maxOps = 200
const maxAttempts = 10

/** Whether the error concerns the session or a disabled feature and not the change, which then stays queued. */
export function isUnrelatedError(error: unknown): boolean {
  const { status, code = '' } = (error as Failure) ?? {}
  // Any other 403 is about the space or the change itself and is handled by the caller.
  return status === 401 || (status === 403 && (isSessionOver({ status, code }) || code === 'FEATURE_DISABLED'))
}

/** Sends the pending changes of all spaces in order. Stops when `isCurrent` returns false, after a change of user. */
export function replayTaskQueues(server: ServerApi, scope: TaskScope, isCurrent: () => boolean): Promise<void> {
  return withTaskQueueLock(scope, async () => {
    // Checked inside the lock, because the user may have changed while this was waiting for it.
    if (isCurrent()) {
      takeOverOrphanedChanges(scope)
      takeOrphanedTexts(scope.owner, createUpdateEnqueuer(scope))
      const queueCheckin = createUpdateEnqueuer(scope, 'habit.checkin')
      // The base repeats the tick's own status, so only the note counts as changed. `tick` is
      // spread first, so that its fields can't replace the note, writer or new step.
      takeOrphanedNotes(scope.owner, (workspace, habitId, { note, base, writer, tick }) =>
        queueCheckin(workspace, habitId, {
          data: { ...tick, note, writer, step: nextWriteStamp() },
          base: { status: tick?.status, note: base },
        }),
      )
    }
    // The scopes are listed only after the takeovers above, which may have added changes to
    // further spaces.
    for (const space of listPendingScopes(scope)) await replaySpace(server, space, isCurrent)
  })
}

async function replaySpace(server: ServerApi, scope: TaskScope, isCurrent: () => boolean): Promise<void> {
  // Loads the state anew for each write. One kept from before a request would overwrite whatever
  // was queued while the request was running.
  function change(next: (state: TaskOfflineState) => TaskOfflineState, strict = true): void {
    saveTaskOfflineState(scope, next(loadTaskOfflineState(scope)), strict)
  }

  function updateOp(id: string, fields: Partial<TaskOfflineOp>, strict = true): void {
    change(
      (state) => ({ ...state, queue: state.queue.map((op) => (op.id === id ? { ...op, ...fields } : op)) }),
      strict,
    )
  }

  for (let count = 0; count < maxOps && isCurrent(); count += 1) {
    const state = loadTaskOfflineState(scope)
    // A change that can't be sent yet doesn't hold up those behind it. For a queued creation
    // followed by an update of the same task, the first round sends the creation; its response
    // maps the local id, and the next round can send the update.
    const op = state.queue.find((one, index) => !one.blocked && canBeSent(one, state) && isFirstOfRecord(index, state))
    if (!op) return
    // `sent` stays set on a creation when the connection fails, since the server may have created
    // the record without the answer arriving. Only a refusal clears it.
    updateOp(op.id, { sending: true, sender: 'replay', ...(op.kind.endsWith('.create') && { sent: true }) }, false)
    try {
      const apply = await send(server, op, state, scope)
      // The sent change is removed first, then the response applied, then the remaining changes
      // put on top, so that the response doesn't hide newer local edits.
      change((fresh) =>
        withPendingOps(apply({ ...fresh, queue: fresh.queue.filter(({ id }) => id !== op.id) }), scope.workspace),
      )
    } catch (error) {
      const message = messageOf(error, String(error || t('tasks.notSent')))
      // Has to come before the other checks, so that an expired session neither uses up an attempt
      // nor blocks the change.
      if (isUnrelatedError(error)) {
        updateOp(op.id, { sending: false })
        return
      }
      if (classifyFailure(error) !== 'rejected') {
        // Only responses count as attempts, not connection failures.
        const retryCount = op.retryCount + (statusOf(error) ? 1 : 0)
        // With `maxAttempts` at 10, a change that has 9 failed responses is blocked by the next
        // one, while a lost connection leaves it at 9.
        updateOp(op.id, {
          sending: false,
          isTried: true,
          retryCount,
          lastError: message,
          blocked: retryCount >= maxAttempts,
        })
        return
      }
      // The change isn't blocked, and the rest of this space is left alone because its changes
      // would be refused too.
      if (await isWorkspaceClosed(scope.workspace, error)) {
        updateOp(op.id, { sending: false })
        void leaveClosedSpaces()
        return
      }
      // Applies to updates only: a deletion that meets a 404 has already reached its goal and is
      // accepted in `send`.
      if (op.kind === 'task.update' && statusOf(error) === 404) {
        change((fresh) => withoutDeletedTask(fresh, op))
        continue
      }
      // The deletion is dropped rather than blocked, as a retry would go against the newer edit;
      // the user just gets a message.
      if (isEditedSince(error)) {
        change((fresh) => ({ ...fresh, queue: fresh.queue.filter(({ id }) => id !== op.id) }))
        toast.info(message)
        continue
      }
      // Blocked changes are passed over when the next one is picked, so the loop goes on with the
      // rest of the queue.
      updateOp(op.id, { sending: false, sent: false, retryCount: op.retryCount + 1, lastError: message, blocked: true })
    }
  }
}

/** Whether all records that the change refers to exist on the server. */
function canBeSent(op: TaskOfflineOp, { idMap }: TaskOfflineState): boolean {
  const isOnServer = (id: unknown) => typeof id !== 'string' || !isLocalEntityId(resolveMappedId(idMap, id))
  if ((op.heldUntil ?? 0) > Date.now()) return false
  // A creation may have a local id of its own, but its parent must exist: a new subtask waits
  // until its new parent task has been created.
  return (op.kind.endsWith('.create') || isOnServer(op.entityId)) && isOnServer(op.data?.parentId)
}

/** Whether no earlier change to the same record is being sent. */
function isFirstOfRecord(index: number, { queue, idMap }: TaskOfflineState): boolean {
  const id = resolveMappedId(idMap, queue[index]?.entityId ?? '')
  // The slice includes the change itself, so one that is already being sent isn't sent twice. Both
  // ids are mapped, because one record may be queued under its local id and later under its server
  // id.
  return !queue.slice(0, index + 1).some((one) => isBeingSent(one) && resolveMappedId(idMap, one.entityId) === id)
}

type ApplyResponse = (state: TaskOfflineState) => TaskOfflineState

/** Sends a change, and returns a function that applies the response to the copy. */
async function send(
  server: ServerApi,
  op: TaskOfflineOp,
  { idMap }: TaskOfflineState,
  scope: TaskScope,
): Promise<ApplyResponse> {
  const id = resolveMappedId(idMap, op.entityId)
  const data = withServerParentId(op.data ?? {}, idMap)
  // Parent ids are translated here as in `data`; otherwise an unchanged parent would differ
  // between the two and look like a move.
  const base = op.base ? withServerParentId(op.base, idMap) : 'one value'
  // Uses the change's own space, because another one may be open now.
  const creationData = { ...data, clientKey: op.id, workspaceId: scope.workspace }
  switch (op.kind) {
    case 'task.create': {
      const task = await server.createTask(creationData as unknown as NewTask)
      // Reminders and images may have been added while the task was being sent.
      const { reminders, pictures } = loadTaskOfflineState(scope).queue.find(({ id }) => id === op.id) ?? op
      // An error here fails the whole creation, although the task already exists. The next attempt
      // calls `createTask` again with the same client key.
      for (const offset of reminders ?? []) await server.createTaskReminder(task.id, offset)
      for (const picture of pictures ?? []) await server.bindPicture(picture, task.id).catch(ignoreNotFound)
      // The task was returned before its reminders were added: a count of 0 with two reminders
      // becomes 2. The larger number is used, not the sum, because after a repeated attempt the
      // response may already include them.
      const created = {
        ...task,
        activeReminderCount: Math.max(task.activeReminderCount ?? 0, reminders?.length ?? 0),
      }
      return (state) => {
        // The local id is replaced before the task is inserted, so that the server's task updates
        // the local entry instead of appearing beside it.
        const next = replaceLocalId(state, op.entityId, task.id)
        return { ...next, tasks: upsertTask(next.tasks, created) }
      }
    }
    case 'task.update': {
      const { task, generatedTask } = await server.updateTask(id, data, base)
      return (state) => ({
        ...state,
        tasks: [task, generatedTask].reduce((tasks, one) => (one ? upsertTask(tasks, one) : tasks), state.tasks),
      })
    }
    case 'task.delete':
      // The age lets the server recognise edits made after the deletion was requested, without
      // relying on the device's clock matching its own.
      await server.deleteTask(id, ageOf(op)).catch(ignoreNotFound)
      return (state) => state
    case 'habit.create': {
      const habit = await server.createHabit(creationData as unknown as Parameters<ServerApi['createHabit']>[0])
      return (state) => {
        const next = replaceLocalId(state, op.entityId, habit.id)
        return { ...next, habits: upsertById(next.habits, habit) }
      }
    }
    case 'habit.update':
    case 'habit.archive': {
      const habit = await (op.kind === 'habit.update'
        ? server.updateHabit(id, data, base)
        : server.archiveHabit(id, op.archived))
      return (state) => ({ ...state, habits: upsertById(state.habits, habit) })
    }
    case 'habit.delete':
      await server.deleteHabit(id).catch(ignoreNotFound)
      return (state) => state
    case 'habit.checkin': {
      const checkin = await server.checkInHabit(id, data as unknown as NewCheckin, base)
      return (state) => applyLocalCheckin(state, id, checkin)
    }
  }
}

/** Milliseconds since the user made the change. */
export const ageOf = ({ queuedAt }: Pick<TaskOfflineOp, 'queuedAt'>) => Math.max(0, Date.now() - queuedAt)

/** The task was edited by another user after its deletion was requested, and is therefore kept. */
export const isEditedSince = (error: unknown) => codeOf(error) === 'TASK_WRITTEN'

/**
 * Any other error is thrown again, so that `replaySpace` can decide what happens to the change.
 */
export function ignoreNotFound(error: unknown): void {
  if (statusOf(error) !== 404) throw error
}
