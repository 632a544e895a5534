/*
 * Lets a task be shown and extended before the server knows it. `addTask` stores the task and its
 * creation op in one state change, then flushes the queue. While that op is queued, reminders and
 * images for the task are written into it, as the server has no id to attach them to; afterwards
 * the same calls go to the server with the local id resolved. If queueing throws, the task is sent
 * directly instead.
 */
import type { NewTask, Task, TaskReminder } from '@/api/routes/tasks'
import { randomUuid } from '@/lib/randomUuid'
import { afterDeletion, applyToTasks, newOp } from './changes'
import type { ServerApi } from './replay'
import { loadTaskOfflineState, resolveMappedId, type TaskOfflineState, type TaskScope } from './state'
import type { TaskSync } from './taskSync'
import type { TaskOfflineOp } from './windowRecords'

export function createNewTaskMembers(server: ServerApi, { getScope, flush, change, resolveTaskId }: TaskSync) {
  const isCreationOf = (taskId: string) => (op: TaskOfflineOp) => op.kind === 'task.create' && op.entityId === taskId

  /** Adds reminders and images to the pending creation of their task. Returns false if there is none. */
  function addToPendingCreation(taskId: string, add: (op: TaskOfflineOp) => TaskOfflineOp): boolean {
    const scope = getScope()
    const isCreation = isCreationOf(taskId)
    // Without a queued creation the state is not touched, and the caller turns to the server.
    if (!loadTaskOfflineState(scope).queue.some(isCreation)) return false
    change(
      scope,
      (state) => {
        const queue = state.queue.map((op) => (isCreation(op) ? add(op) : op))
        // The count comes from the amended op, so the listed task agrees with the reminders that
        // will be sent.
        const activeReminderCount = queue.find(isCreation)?.reminders?.length ?? 0
        const tasks = state.tasks.map((task) => (task.id === taskId ? { ...task, activeReminderCount } : task))
        return { ...state, tasks, queue }
      },
      true,
    )
    return true
  }

  // The id is built from task and offset, so repeated reads of the same queued reminder give the
  // same id.
  function localReminder(taskId: string, offsetMinutes: number): TaskReminder {
    return {
      id: `local-reminder:${taskId}:${offsetMinutes}`,
      taskId,
      offsetMinutes,
      enabled: 1,
      snoozedUntil: null,
    }
  }

  /**
   * Queues a new task and returns it at once; later changes to it are sent after it. `task` is null if the storage is
   * full. `serverTask` resolves to the server's task, or to the local one while the server is offline.
   */
  function addTask(data: NewTask, reminders: readonly number[]): { task: Task | null; serverTask: Promise<Task> } {
    const scope = getScope()
    const { workspace } = scope
    const id = `local-task:${randomUuid()}`
    const op = newOp('task.create', id, { data: { ...data }, reminders: [...reminders] })
    function insertTask(tasks: readonly Task[], idMap: Record<string, string>): Task[] {
      const updated = applyToTasks(tasks, op, { extra: tasks, idMap, workspace })
      return updated.map((task) => (task.id === id ? { ...task, activeReminderCount: reminders.length } : task))
    }
    try {
      const enqueueTask = (state: TaskOfflineState) => ({
        ...state,
        tasks: insertTask(state.tasks, state.idMap),
        queue: [...state.queue, op],
      })
      const task = change(scope, enqueueTask, true).tasks.find((one) => one.id === id) ?? null
      // `sendQueued` is async, so its failures reject `serverTask` and don't reach this `catch`,
      // which would send the task a second time.
      return { task, serverTask: sendQueued(scope, op) }
    } catch {
      return { task: null, serverTask: sendDirectly(op) }
    }
  }

  async function sendQueued(scope: TaskScope, { id: opId, entityId }: TaskOfflineOp): Promise<Task> {
    // The first flush may have started before the task was queued.
    for (const _ of [1, 2]) {
      await flush()
      const pendingOp = loadTaskOfflineState(scope).queue.find(({ id }) => id === opId)
      if (pendingOp?.blocked) {
        // A refused creation is taken out of the queue, and its task is then removed as if
        // deleted; otherwise the list would keep a task that the caller is told has failed.
        change(scope, (state) => {
          const queue = state.queue.filter(({ id }) => id !== opId)
          return afterDeletion({ ...state, queue }, 'task.delete', entityId).state
        })
        throw new Error(pendingOp.lastError)
      }
      // The op is gone once it was sent, and `isTried` means that an attempt was made without
      // success. Another flush is useful only if neither holds.
      if (!pendingOp || pendingOp.isTried) break
    }
    const { tasks, idMap } = loadTaskOfflineState(scope)
    const id = resolveMappedId(idMap, entityId)
    // The task may have left the list meanwhile; the caller then still gets its id.
    return tasks.find((task) => task.id === id) ?? ({ id } as Task)
  }

  async function sendDirectly({ id: clientKey, data, reminders = [] }: TaskOfflineOp): Promise<Task> {
    // The op's id serves as `clientKey`, and a parent created offline is replaced by its id on the
    // server.
    const fields = { ...data, ...(!!data?.parentId && { parentId: resolveTaskId(String(data.parentId)) }), clientKey }
    const task = await server.createTask(fields as unknown as NewTask)
    // A reminder that fails doesn't reject the creation, because the task already exists by then.
    await Promise.allSettled(reminders.map((offset) => server.createTaskReminder(task.id, offset)))
    return { ...task, activeReminderCount: reminders.length }
  }

  return {
    addTask,
    async createTaskReminder(taskId: string, offsetMinutes: number): Promise<TaskReminder> {
      // The set drops repeated offsets: adding 30 to [30, 60] leaves [30, 60].
      const isQueued = addToPendingCreation(taskId, (op) => ({
        ...op,
        reminders: [...new Set([...(op.reminders ?? []), offsetMinutes])],
      }))
      if (!isQueued) return server.createTaskReminder(resolveTaskId(taskId), offsetMinutes)
      return localReminder(taskId, offsetMinutes)
    },
    async getTaskReminders(taskId: string): Promise<TaskReminder[]> {
      const creation = loadTaskOfflineState(getScope()).queue.find(isCreationOf(taskId))
      if (!creation) return server.getTaskReminders(resolveTaskId(taskId))
      return (creation.reminders ?? []).map((offset) => localReminder(taskId, offset))
    },
    async bindPicture(pictureId: string, taskId: string): Promise<unknown> {
      const isQueued = addToPendingCreation(taskId, (op) => ({ ...op, pictures: [...(op.pictures ?? []), pictureId] }))
      return isQueued ? { success: true } : server.bindPicture(pictureId, resolveTaskId(taskId))
    },
  }
}
