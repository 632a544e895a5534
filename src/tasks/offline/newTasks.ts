import type { TaskReminder } from '@/api/routes/tasks'
import type { TaskOfflineOp } from './changesHere'
import type { ServerMembers } from './replay'
import type { TaskSending } from './sending'
import { loadTaskOfflineState } from './state'

/** Reminders and pictures, which a task may get before the server knows it. */
export function createNewTasks(server: ServerMembers, { scopeNow, change, resolveTaskId }: TaskSending) {
  const isCreationOf = (taskId: string) => (op: TaskOfflineOp) => op.kind === 'task.create' && op.entityId === taskId

  /** Reminders and pictures of a task that the server doesn't know yet wait with it. */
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

  return {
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
