import type { NewTask, Task, TaskReminder } from '@/api/routes/tasks'
import { randomUuid } from '@/lib/randomUuid'
import { afterDeletion, newOp, tasksAfter } from './changes'
import type { ServerMembers } from './replay'
import type { TaskSending } from './sending'
import { loadTaskOfflineState, resolveMappedId, type TaskOfflineState, type TaskScope } from './state'
import type { TaskOfflineOp } from './windowRecords'

/** API members for tasks that the server hasn't created yet. */
export function createNewTaskMembers(server: ServerMembers, { scopeNow, flush, change, resolveTaskId }: TaskSending) {
  const isCreationOf = (taskId: string) => (op: TaskOfflineOp) => op.kind === 'task.create' && op.entityId === taskId

  /** Adds reminders and images to the pending creation of their task. Returns false if there is none. */
  function keepWithNewTask(taskId: string, add: (op: TaskOfflineOp) => TaskOfflineOp): boolean {
    const scope = scopeNow()
    const isItsCreation = isCreationOf(taskId)
    if (!loadTaskOfflineState(scope).queue.some(isItsCreation)) return false
    change(
      scope,
      (state) => {
        const queue = state.queue.map((op) => (isItsCreation(op) ? add(op) : op))
        const activeReminderCount = queue.find(isItsCreation)?.reminders?.length ?? 0
        const tasks = state.tasks.map((task) => (task.id === taskId ? { ...task, activeReminderCount } : task))
        return { ...state, tasks, queue }
      },
      true,
    )
    return true
  }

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
   * Creates a task that lists show at once. It is queued on this device until the server responds, and changes made until
   * then are sent after it. `isSent` resolves to the server's task, or to the local one while offline, and rejects if the
   * server refuses it. `task` is null if device storage is full: the server has to respond first.
   */
  function makeTask(data: NewTask, reminders: readonly number[]): { task: Task | null; isSent: Promise<Task> } {
    const scope = scopeNow()
    const { workspace } = scope
    const id = `local-task:${randomUuid()}`
    const op = newOp('task.create', id, { data: { ...data }, reminders: [...reminders] })
    function show(tasks: readonly Task[], idMap: Record<string, string>): Task[] {
      const shown = tasksAfter(tasks, op, { known: tasks, idMap, workspace })
      return shown.map((task) => (task.id === id ? { ...task, activeReminderCount: reminders.length } : task))
    }
    try {
      const keep = (state: TaskOfflineState) => ({
        ...state,
        tasks: show(state.tasks, state.idMap),
        queue: [...state.queue, op],
      })
      const task = change(scope, keep, true).tasks.find((one) => one.id === id) ?? null
      return { task, isSent: sendKept(scope, op) }
    } catch {
      return { task: null, isSent: sendAtOnce(op) }
    }
  }

  async function sendKept(scope: TaskScope, { id: opId, entityId }: TaskOfflineOp): Promise<Task> {
    // The first flush may have started before the task was queued.
    for (const _ of [1, 2]) {
      await flush()
      const left = loadTaskOfflineState(scope).queue.find(({ id }) => id === opId)
      if (left?.blocked) {
        change(scope, (state) => {
          const queue = state.queue.filter(({ id }) => id !== opId)
          return afterDeletion({ ...state, queue }, 'task.delete', entityId).state
        })
        throw new Error(left.lastError)
      }
      if (!left || left.isTried) break
    }
    const { tasks, idMap } = loadTaskOfflineState(scope)
    const id = resolveMappedId(idMap, entityId)
    return tasks.find((task) => task.id === id) ?? ({ id } as Task)
  }

  async function sendAtOnce({ id: clientKey, data, reminders = [] }: TaskOfflineOp): Promise<Task> {
    const fields = { ...data, ...(!!data?.parentId && { parentId: resolveTaskId(String(data.parentId)) }), clientKey }
    const task = await server.createTask(fields as unknown as NewTask)
    await Promise.allSettled(reminders.map((offset) => server.createTaskReminder(task.id, offset)))
    return { ...task, activeReminderCount: reminders.length }
  }

  return {
    makeTask,
    async createTaskReminder(taskId: string, offsetMinutes: number): Promise<TaskReminder> {
      const isKept = keepWithNewTask(taskId, (op) => ({
        ...op,
        reminders: [...new Set([...(op.reminders ?? []), offsetMinutes])],
      }))
      if (!isKept) return server.createTaskReminder(resolveTaskId(taskId), offsetMinutes)
      return localReminder(taskId, offsetMinutes)
    },
    async getTaskReminders(taskId: string): Promise<TaskReminder[]> {
      const creation = loadTaskOfflineState(scopeNow()).queue.find(isCreationOf(taskId))
      if (!creation) return server.getTaskReminders(resolveTaskId(taskId))
      return (creation.reminders ?? []).map((offset) => localReminder(taskId, offset))
    },
    async bindPicture(pictureId: string, taskId: string): Promise<unknown> {
      const isKept = keepWithNewTask(taskId, (op) => ({ ...op, pictures: [...(op.pictures ?? []), pictureId] }))
      return isKept ? { success: true } : server.bindPicture(pictureId, resolveTaskId(taskId))
    },
  }
}
