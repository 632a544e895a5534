import { requestJson } from '../plainRequest'
import { route, withQuery, workspaceQuery } from '../routeHelpers'
import type { SortPosition } from './notebooks'
import type {
  NewTask,
  ReminderChange,
  Task,
  TaskChange,
  TaskDependency,
  TaskProject,
  TaskProjectChange,
  TaskReminder,
} from './tasks'

/**
 * Tasks of one space at the server itself: not the copy of this device, and the same space to the end, even when another
 * window leaves it.
 */
export function tasksOnServer(workspaceId: string) {
  const at = (path: string) => withQuery(path, workspaceQuery(workspaceId))
  return {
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
