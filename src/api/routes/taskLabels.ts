import { alwaysWorkspaceQuery, getJson, route, sendJson, withQuery } from '../routeHelpers'
import type { TaskPriority, TaskStatus } from './tasks'

export interface TaskLabel {
  id: string
  name: string
  color: string
  taskCount: number
}

export type DueRange = 'all' | 'pending' | 'today' | 'week' | 'overdue' | 'completed'

export interface TaskSmartFilter {
  labelIds: string[]
  labelMode: 'any' | 'all'
  priorities: TaskPriority[]
  statuses: TaskStatus[]
  due: DueRange
  keyword: string
  /** null: tasks without a project; missing: any. */
  projectId?: string | null
}

export interface TaskSavedView {
  id: string
  name: string
  filters: TaskSmartFilter
}

/** Labels belong to everybody in the workspace, views to the account. */
export interface TaskMetadata {
  workspaceId: string
  labels: TaskLabel[]
  /** From a task's id to the ids of its labels. */
  assignments: Record<string, string[]>
  views: TaskSavedView[]
}

const at = '/user-preferences/task-metadata'

export const taskLabelRoutes = {
  taskMetadata: {
    read: () => getJson<TaskMetadata>(withQuery(at, alwaysWorkspaceQuery())),
    createLabel: (label: Pick<TaskLabel, 'name' | 'color'>) =>
      sendJson('POST', `${at}/labels`, { ...label, ...alwaysWorkspaceQuery() }),
    updateLabel: (id: string, label: Pick<TaskLabel, 'name' | 'color'>) =>
      sendJson('PUT', at + route`/labels/${id}`, label),
    deleteLabel: (id: string) => sendJson('DELETE', at + route`/labels/${id}`),
    /** The task's whole new list. */
    setLabels: (taskId: string, labelIds: readonly string[]) =>
      sendJson('PUT', at + route`/tasks/${taskId}/labels`, { labelIds }),
    createView: (view: Pick<TaskSavedView, 'name' | 'filters'>) =>
      sendJson<{ view: TaskSavedView }>('POST', `${at}/views`, { ...view, ...alwaysWorkspaceQuery() }),
    updateView: (id: string, filters: TaskSmartFilter) => sendJson('PUT', at + route`/views/${id}`, { filters }),
    deleteView: (id: string) => sendJson('DELETE', at + route`/views/${id}`),
  },
}
