/*
 * Task requests bound to one workspace, for copying tasks with their projects, dependencies,
 * reminders and labels. `tasksOnServer` captures the workspace id once, and its methods use it for
 * lists and for new tasks, projects and labels; requests about an existing item go by its id.
 * Reads pass through `fetchJson` and writes through `send`, and both repeat the request by way of
 * `retryUntilConfirmed`. Callers must create items in order, since a dependency, reminder or label
 * assignment needs the ids of what it refers to.
 */
import { requestJson } from '../plainRequest'
import { retryUntilConfirmed } from '../retryUntilConfirmed'
import { keepEmpty, route, withQuery, workspaceQuery } from '../routeHelpers'
import { type JsonRequestArguments, type UpdateMergeBase, withBase } from '../updateBody'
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

/** These requests bypass the offline copy and don't follow the window to another workspace. */
export function tasksOnServer(workspaceId: string) {
  const inWorkspace = (path: string) => withQuery(path, workspaceQuery(workspaceId))
  return {
    tasks: () => fetchJson<Task[]>(inWorkspace('/tasks')),
    projects: () => fetchJson<TaskProject[]>(inWorkspace('/task-projects')),
    dependencies: () => fetchJson<TaskDependency[]>(inWorkspace('/task-dependencies')),
    reminders: (taskId: string) => fetchJson<TaskReminder[]>(route`/task-reminders/${taskId}`),
    // `clientKey` is required here, unlike in `NewTask`, so that each creation can be recognized
    // by its key.
    createTask: (task: NewTask & { clientKey: string }) => send<Task>(inWorkspace('/tasks'), 'POST', task),
    updateTask: (id: string, changes: TaskChange, base: UpdateMergeBase<TaskChange>) =>
      send(route`/tasks/${id}`, 'PUT', withBase(changes, base)),
    /** `age`: see `deleteTask` in `tasks.ts`. */
    deleteTask: (id: string, age: number) => send(withQuery(route`/tasks/${id}`, { age: keepEmpty(age) }), 'DELETE'),
    reorder: (items: readonly SortPosition[]) => send('/tasks/reorder/batch', 'PUT', withBase({ items }, 'one value')),
    createProject: (project: TaskProjectChange & Pick<TaskProject, 'name'>) =>
      send<TaskProject>(inWorkspace('/task-projects'), 'POST', project),
    updateProject: (id: string, changes: TaskProjectChange, base: UpdateMergeBase<TaskProjectChange>) =>
      send(route`/task-projects/${id}`, 'PUT', withBase(changes, base)),
    deleteProject: (id: string) => send(route`/task-projects/${id}`, 'DELETE'),
    createDependency: (input: Omit<TaskDependency, 'id'>) => send<TaskDependency>('/task-dependencies', 'POST', input),
    deleteDependency: (id: string) => send(route`/task-dependencies/${id}`, 'DELETE'),
    createReminder: (taskId: string, offsetMinutes: number) =>
      send<TaskReminder>(route`/task-reminders/${taskId}`, 'POST', { offsetMinutes }),
    updateReminder: (id: string, changes: ReminderChange, base: UpdateMergeBase<ReminderChange>) =>
      send(route`/task-reminders/${id}`, 'PUT', withBase(changes, base)),
    deleteReminder: (id: string) => send(route`/task-reminders/${id}`, 'DELETE'),
    metadata: () => fetchJson<TaskMetadata>(withQuery(metadata, { workspaceId: keepEmpty(workspaceId) })),
    // The workspace goes into the body here, not into the query as for tasks and projects.
    createLabel: (label: Pick<TaskLabel, 'name' | 'color'>) =>
      send<{ label: TaskLabel }>(`${metadata}/labels`, 'POST', { ...label, workspaceId }),
    deleteLabel: (id: string) => send(metadata + route`/labels/${id}`, 'DELETE'),
    // The empty base says that the task had no labels before, so each id in `labelIds` counts as
    // added. This suits a newly created task.
    setLabels: (taskId: string, labelIds: readonly string[]) =>
      send(metadata + route`/tasks/${taskId}/labels`, 'PUT', withBase({ labelIds }, { labelIds: [] })),
  }
}

/**
 * Milliseconds. A transfer sends many requests in sequence. They are repeated after a network failure, but the server
 * runs each only once.
 */
const requestTimeout = 30_000

/**
 * The callback starts a new request for each attempt, so the time limit applies to one attempt and
 * not to the whole series.
 */
const fetchJson = <T>(path: string) => retryUntilConfirmed(() => requestJson<T>(path, { timeout: requestTimeout }))

/**
 * The body is turned into text once, before the first attempt, so a repeated request sends exactly
 * the same content even if the caller changes the object meanwhile.
 */
function send<T>(path: string, ...[method, body]: JsonRequestArguments): Promise<T> {
  // Without a body, as in the deletions, the spread adds nothing and `call` has no `body` key at
  // all.
  const call = { method, timeout: requestTimeout, ...(body && { body: JSON.stringify(body) }) }
  return retryUntilConfirmed(() => requestJson<T>(path, call))
}
