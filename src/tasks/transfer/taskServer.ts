import { requestJson } from '@/api/plainRequest'
import { ApiError } from '@/api/request'
import { route, withQuery, workspaceQuery } from '@/api/routeHelpers'
import type { SortPosition } from '@/api/routes/notebooks'
import type {
  NewTask,
  ReminderChange,
  Task,
  TaskChange,
  TaskDependency,
  TaskProject,
  TaskProjectChange,
  TaskReminder,
} from '@/api/routes/tasks'
import { getCurrentWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { taskOffline } from '../offline/install'
import './texts'

export type TaskServer = Awaited<ReturnType<typeof openTaskServer>>

/** Without an answer nobody knows whether it was done; a refusal says so. */
export const wasRefused = (error: unknown): error is ApiError => error instanceof ApiError

/**
 * Tasks of one space at the server itself: not the copy of this device, and the same space to the end, even when another
 * window leaves it. What still waits here goes first.
 */
export async function openTaskServer() {
  const workspaceId = getCurrentWorkspace()
  const offline = await taskOffline()
  await offline?.flush()
  if (offline && (await offline.pending()) > 0) throw new Error(t('taskTransferFiles.changesWaiting'))
  const at = (path: string) => withQuery(path, workspaceQuery(workspaceId))
  return {
    workspaceId,
    tasks: () => requestJson<Task[]>(at('/tasks')),
    projects: () => requestJson<TaskProject[]>(at('/task-projects')),
    dependencies: () => requestJson<TaskDependency[]>(at('/task-dependencies')),
    reminders: (taskId: string) => requestJson<TaskReminder[]>(route`/task-reminders/${taskId}`),
    createTask: (task: NewTask & { clientKey: string }) => send<Task>('POST', at('/tasks'), task),
    updateTask: (id: string, changes: TaskChange) => send('PUT', route`/tasks/${id}`, changes),
    deleteTask: (id: string) => send('DELETE', route`/tasks/${id}`),
    reorder: (items: readonly SortPosition[]) => send('PUT', '/tasks/reorder/batch', { items }),
    createProject: (project: TaskProjectChange & Pick<TaskProject, 'name'>) =>
      send<TaskProject>('POST', at('/task-projects'), project),
    updateProject: (id: string, changes: TaskProjectChange) => send('PUT', route`/task-projects/${id}`, changes),
    deleteProject: (id: string) => send('DELETE', route`/task-projects/${id}`),
    createDependency: (edge: Omit<TaskDependency, 'id'>) => send<TaskDependency>('POST', '/task-dependencies', edge),
    deleteDependency: (id: string) => send('DELETE', route`/task-dependencies/${id}`),
    createReminder: (taskId: string, offsetMinutes: number) =>
      send<TaskReminder>('POST', route`/task-reminders/${taskId}`, { offsetMinutes }),
    updateReminder: (id: string, changes: ReminderChange) => send('PUT', route`/task-reminders/${id}`, changes),
    deleteReminder: (id: string) => send('DELETE', route`/task-reminders/${id}`),
  }
}

function send<T>(method: string, path: string, body?: object): Promise<T> {
  return requestJson<T>(path, { method, ...(body && { body: JSON.stringify(body) }) })
}
