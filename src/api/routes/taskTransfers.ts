import { changed, type JsonRequestArguments, type UpdateMergeBase } from '../changed'
import { requestJson } from '../plainRequest'
import { retryUntilConfirmed } from '../retryUntilConfirmed'
import { always, route, withQuery, workspaceQuery } from '../routeHelpers'
import type { SortPosition } from './notebooks'
import type { TaskLabel, TaskMetadata } from './taskLabels'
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

const metadata = '/user-preferences/task-metadata'

/**
 * Requests for the tasks of a given workspace. They bypass the offline copy and don't follow the window to another
 * workspace.
 */
export function tasksOnServer(workspaceId: string) {
  const at = (path: string) => withQuery(path, workspaceQuery(workspaceId))
  return {
    tasks: () => ask<Task[]>(at('/tasks')),
    projects: () => ask<TaskProject[]>(at('/task-projects')),
    dependencies: () => ask<TaskDependency[]>(at('/task-dependencies')),
    reminders: (taskId: string) => ask<TaskReminder[]>(route`/task-reminders/${taskId}`),
    createTask: (task: NewTask & { clientKey: string }) => send<Task>(at('/tasks'), 'POST', task),
    updateTask: (id: string, changes: TaskChange, base: UpdateMergeBase<TaskChange>) =>
      send(route`/tasks/${id}`, 'PUT', changed(changes, base)),
    /** `age`: see `deleteTask` in `tasks.ts`. */
    deleteTask: (id: string, age: number) => send(withQuery(route`/tasks/${id}`, { age: always(age) }), 'DELETE'),
    reorder: (items: readonly SortPosition[]) => send('/tasks/reorder/batch', 'PUT', changed({ items }, 'one value')),
    createProject: (project: TaskProjectChange & Pick<TaskProject, 'name'>) =>
      send<TaskProject>(at('/task-projects'), 'POST', project),
    updateProject: (id: string, changes: TaskProjectChange, base: UpdateMergeBase<TaskProjectChange>) =>
      send(route`/task-projects/${id}`, 'PUT', changed(changes, base)),
    deleteProject: (id: string) => send(route`/task-projects/${id}`, 'DELETE'),
    createDependency: (edge: Omit<TaskDependency, 'id'>) => send<TaskDependency>('/task-dependencies', 'POST', edge),
    deleteDependency: (id: string) => send(route`/task-dependencies/${id}`, 'DELETE'),
    createReminder: (taskId: string, offsetMinutes: number) =>
      send<TaskReminder>(route`/task-reminders/${taskId}`, 'POST', { offsetMinutes }),
    updateReminder: (id: string, changes: ReminderChange, base: UpdateMergeBase<ReminderChange>) =>
      send(route`/task-reminders/${id}`, 'PUT', changed(changes, base)),
    deleteReminder: (id: string) => send(route`/task-reminders/${id}`, 'DELETE'),
    metadata: () => ask<TaskMetadata>(withQuery(metadata, { workspaceId: always(workspaceId) })),
    createLabel: (label: Pick<TaskLabel, 'name' | 'color'>) =>
      send<{ label: TaskLabel }>(`${metadata}/labels`, 'POST', { ...label, workspaceId }),
    deleteLabel: (id: string) => send(metadata + route`/labels/${id}`, 'DELETE'),
    setLabels: (taskId: string, labelIds: readonly string[]) =>
      send(metadata + route`/tasks/${taskId}/labels`, 'PUT', changed({ labelIds }, { labelIds: [] })),
  }
}

/**
 * Milliseconds. A transfer sends many requests in sequence. They are repeated after a network failure, but the server
 * runs each only once.
 */
const requestTimeout = 30_000

const ask = <T>(path: string) => retryUntilConfirmed(() => requestJson<T>(path, { timeout: requestTimeout }))

function send<T>(path: string, ...[method, body]: JsonRequestArguments): Promise<T> {
  const call = { method, timeout: requestTimeout, ...(body && { body: JSON.stringify(body) }) }
  return retryUntilConfirmed(() => requestJson<T>(path, call))
}
