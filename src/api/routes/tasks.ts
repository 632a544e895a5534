import { t } from '@/i18n'
import type { ServerCall } from '../callServer'
import type { Flag, SuccessResponse } from '../records'
import { apiRequest } from '../request'
import {
  directJson,
  getJson,
  getList,
  ifDefined,
  keepEmpty,
  route,
  sendForm,
  sendJson,
  withQuery,
  workspaceQuery,
} from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { type UpdateMergeBase, withBase } from '../updateBody'
import { longUploadTimeout } from '../upload'
import { type SortPosition, sendOrder } from './notebooks'

export type TaskStatus = 'todo' | 'doing' | 'blocked' | 'done'
/** 1 low, 2 medium, 3 high. */
export type TaskPriority = 1 | 2 | 3
export type TaskRepeatKind = 'none' | 'daily' | 'weekly' | 'monthly' | 'yearly' | 'custom'

/** Days are `YYYY-MM-DD`; with a time of day, `YYYY-MM-DDTHH:MM`. */
export interface Task {
  id: string
  userId: string
  workspaceId: string | null
  /** May contain Markdown images and links. */
  title: string
  /** Markdown. */
  description: string
  priority: TaskPriority
  /** Changes together with `isCompleted`: 'done' if it is 1. */
  status: TaskStatus
  isCompleted: Flag
  completedAt: string | null
  startDate: string | null
  dueDate: string | null
  /** null: due at any time of the day. */
  dueAt: string | null
  noteId: string | null
  parentId: string | null
  projectId: string | null
  sortOrder: number
  repeatRule: TaskRepeatKind
  repeatInterval: number
  /** The rule as JSON if `repeatRule` is 'custom'. */
  repeatRuleJson: string | null
  repeatEndDate: string | null
  repeatEndCount: number | null
  repeatGroupId: string | null
  repeatGeneratedFromId: string | null
  /** Position in the series, including deleted tasks. */
  repeatNumber?: number
  /** The first due day of the series, so that "the 31st" returns after a shorter month. */
  repeatSeriesDay?: string | null
  activeReminderCount?: number
  estimatedMinutes?: number | null
  captureSourceType?: 'note' | 'diary' | 'selection' | 'global' | 'manual' | null
  captureSourceTitle?: string | null
  creatorName?: string | null
  /** The idempotency key of its creation. Only in lists that request it. */
  clientKey?: string
  createdAt: string
  updatedAt: string
}

export type TaskChange = Partial<Omit<Task, 'id' | 'userId' | 'createdAt' | 'updatedAt'>> & TaskMergeMetadata

export interface TaskMergeMetadata {
  /** Id of the edited field: unconfirmed text isn't merged twice (`server/requests/lastSentMergeBase.ts`). */
  writer?: string
  /** Write stamps (`nextWriteStamp`). */
  titleStep?: string
  descriptionStep?: string
  /** Names of older versions for merge base and writer, which unsent changes on devices may still have. */
  descriptionBase?: string
  descriptionWriter?: string
}

export type NewTask = TaskChange &
  Pick<Task, 'title'> & {
    /** The task that this one was copied from. Only the attachments that the new task uses are copied. */
    copyOf?: string
  }

export type TaskFilter = 'all' | 'today' | 'week' | 'overdue' | 'completed'

export interface TaskUpdateResult {
  task: Task
  /** The next task of the series, if a repeating task was completed. */
  generatedTask: Task | null
}

export interface TaskStats {
  total: number
  completed: number
  pending: number
  today: number
  overdue: number
  /** The next seven days, including today. */
  week: number
}

export interface SuggestedSubtask {
  title: string
  priority?: TaskPriority
  dueDate?: string | null
  reason?: string
}

export interface TaskProject {
  id: string
  name: string
  icon: string
  color: string
  sortOrder: number
  taskCount: number
  completedCount: number
  /** 0 to 100. */
  progress: number
  createdAt: string
  updatedAt: string
}

export type TaskProjectChange = Partial<Pick<TaskProject, 'name' | 'icon' | 'color' | 'sortOrder'>>

export interface TaskTemplateItem {
  title: string
  description: string
  priority: TaskPriority
  /** Days after the due day of the root task. */
  relativeDueDays: number | null
  /** Index of the parent in `items`, which comes before its children. null for the root. */
  parentIndex: number | null
  sortOrder: number
}

export interface TaskTemplate {
  id: string
  name: string
  description?: string
  items: TaskTemplateItem[]
}

export interface TaskDependency {
  id: string
  predecessorTaskId: string
  successorTaskId: string
  type?: 'finish_to_start'
}

export interface TaskReminder {
  id: string
  taskId: string
  /** Minutes before the task is due. */
  offsetMinutes: number
  enabled: Flag
  snoozedUntil: string | null
}

export interface ReminderChange {
  offsetMinutes?: number
  enabled?: boolean
  snoozedUntil?: string | null
}

export interface ReminderNotice {
  reminderId: string
  /** Default: 'task_reminder'. */
  type?: 'task_reminder' | 'dependency_ready' | 'overdue_daily'
  taskTitle: string
}

export interface ReminderOverviewItem extends Omit<TaskReminder, 'id'> {
  reminderId: string
  taskTitle: string
  reminderAt: string | null
  dueAt: string | null
  dueDate: string | null
}

export type ReminderOverview = Record<'missed' | 'today' | 'upcoming' | 'disabled', ReminderOverviewItem[]>

export interface TaskAttachmentUpload {
  id: string
  url: string
  filename: string
}

type TaskTemplateChange = Partial<Omit<TaskTemplate, 'id'>>

export const taskRoutes = {
  /** `clientKeys`: return `clientKey` for the tasks that were created with these keys. */
  getTasks: (filter?: TaskFilter, noteId?: string, projectId?: string, clientKeys: readonly string[] = []) =>
    getList<Task>(
      withQuery('/tasks', {
        filter: filter === 'all' ? undefined : filter,
        noteId,
        projectId,
        clientKeys: clientKeys.join() || undefined,
        ...workspaceQuery(),
      }),
    ),
  getTask: (id: string) => getJson<Task>(route`/tasks/${id}`),
  createTask: (task: NewTask) => sendJson<Task>('POST', withQuery('/tasks', workspaceQuery()), task),
  updateTask: (id: string, changes: TaskChange, base: UpdateMergeBase<TaskChange>) =>
    sendJson<TaskUpdateResult>('PUT', route`/tasks/${id}`, withBase(changes, base)),
  reorderTasks: (items: readonly SortPosition[], previousOrder: readonly { id: string }[]) =>
    sendOrder('/tasks/reorder/batch', items, previousOrder),
  /** `isCompleted`: the new state. Without it, the state is toggled. */
  toggleTask: (id: string, isCompleted?: boolean) =>
    sendJson<TaskUpdateResult>(
      'PATCH',
      route`/tasks/${id}/toggle`,
      isCompleted === undefined ? undefined : withBase({ isCompleted }, 'one value'),
    ),
  /** No time limit, since AI providers are slow. */
  aiBreakdownTask: (id: string, lang: string) =>
    directJson<{ subtasks: SuggestedSubtask[] }>(route`/tasks/${id}/ai-breakdown`, {
      method: 'POST',
      body: { lang },
      failure: (status) => t('api.failed.request', { status }),
    }),
  /** `age`: milliseconds since the user deleted it. If others have edited it since, fails with `TASK_WRITTEN`. */
  deleteTask: (id: string, age?: number) =>
    // Completes even if the page is closed.
    apiRequest<SuccessResponse>(withQuery(route`/tasks/${id}`, { age: ifDefined(age) }), {
      method: 'DELETE',
      keepalive: true,
    }),
  batchTasks: (ids: readonly string[], action: 'complete' | 'delete', age?: number) =>
    sendJson<SuccessResponse>('POST', '/tasks/batch', { ids, action, age }),
  getTaskStats: () => getJson<TaskStats>(withQuery('/tasks/stats/summary', workspaceQuery())),

  getTaskProjects: () => getList<TaskProject>(withQuery('/task-projects', workspaceQuery())),
  createTaskProject: (project: TaskProjectChange & Pick<TaskProject, 'name'>) =>
    sendJson<TaskProject>('POST', withQuery('/task-projects', workspaceQuery()), project),
  updateTaskProject: (id: string, changes: TaskProjectChange, base: UpdateMergeBase<TaskProjectChange>) =>
    sendJson<TaskProject>('PUT', route`/task-projects/${id}`, withBase(changes, base)),
  deleteTaskProject: (id: string) => sendJson<SuccessResponse>('DELETE', route`/task-projects/${id}`),

  getTaskTemplates: () => getList<TaskTemplate>(withQuery('/task-templates', workspaceQuery())),
  createTaskTemplate: (template: Omit<TaskTemplate, 'id'>) =>
    sendJson<TaskTemplate>('POST', withQuery('/task-templates', workspaceQuery()), template),
  updateTaskTemplate: (id: string, changes: TaskTemplateChange, base: UpdateMergeBase<TaskTemplateChange>) =>
    sendJson<TaskTemplate>('PUT', route`/task-templates/${id}`, withBase(changes, base)),
  deleteTaskTemplate: (id: string) => sendJson<SuccessResponse>('DELETE', route`/task-templates/${id}`),
  applyTaskTemplate: (id: string, options: { projectId: string | null; baseDate: string | null }) =>
    sendJson<SuccessResponse>('POST', route`/task-templates/${id}/apply`, options),

  getTaskDependencies: (taskId?: string) =>
    getList<TaskDependency>(withQuery('/task-dependencies', { ...workspaceQuery(), taskId })),
  createTaskDependency: (dependency: Omit<TaskDependency, 'id'>) =>
    sendJson<TaskDependency>('POST', '/task-dependencies', dependency),
  deleteTaskDependency: (id: string) => sendJson<SuccessResponse>('DELETE', route`/task-dependencies/${id}`),

  /** `since`: milliseconds since the epoch. */
  getRecentReminders: (since: number) =>
    getJson<{ reminders: ReminderNotice[]; now?: number }>(
      withQuery('/task-reminders/recent', { since: keepEmpty(since) }),
    ),
  getTaskReminders: (taskId: string) => getList<TaskReminder>(route`/task-reminders/${taskId}`),
  createTaskReminder: (taskId: string, offsetMinutes: number) =>
    sendJson<TaskReminder>('POST', route`/task-reminders/${taskId}`, { offsetMinutes }),
  updateTaskReminder: (reminderId: string, changes: ReminderChange, base: UpdateMergeBase<ReminderChange>) =>
    sendJson<TaskReminder>('PUT', route`/task-reminders/${reminderId}`, withBase(changes, base)),
  deleteTaskReminder: (reminderId: string) => sendJson<SuccessResponse>('DELETE', route`/task-reminders/${reminderId}`),
  getReminderOverview: (days?: number) =>
    getJson<ReminderOverview>(withQuery('/task-reminders/overview', { ...workspaceQuery(), days })),

  taskAttachments: {
    /** Without `taskId`, the file is assigned later by `bind`. */
    upload: (file: File, taskId?: string, call?: Pick<ServerCall, 'timeout' | 'isStoredLocally' | 'signal'>) =>
      sendForm<TaskAttachmentUpload>(
        withQuery('/task-attachments', taskId ? {} : workspaceQuery()),
        [
          ['file', file],
          ['taskId', taskId],
        ],
        { failure: (status) => t('api.failed.taskFile', { status }), timeout: longUploadTimeout(file), ...call },
      ),
    bind: (id: string, taskId: string) =>
      sendJson<SuccessResponse>('PATCH', route`/task-attachments/${id}/bind`, withBase({ taskId }, 'one value')),
    remove: (id: string) => sendJson<SuccessResponse>('DELETE', route`/task-attachments/${id}`),
    /** With `taskId`, the server only sends the file if this task may show it to all its readers. */
    urlFor: (id: string, taskId?: string) => getBaseUrl() + withQuery(route`/task-attachments/${id}`, { taskId }),
  },
}
