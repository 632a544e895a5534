import { changed, type UpdateMergeBase } from '../changed'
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

type LabelForm = Pick<TaskLabel, 'name' | 'color'>

const at = '/user-preferences/task-metadata'

export const taskLabelRoutes = {
  taskMetadata: {
    read: () => getJson<TaskMetadata>(withQuery(at, alwaysWorkspaceQuery())),
    createLabel: (label: LabelForm) =>
      sendJson<{ label: TaskLabel }>('POST', `${at}/labels`, { ...label, ...alwaysWorkspaceQuery() }),
    updateLabel: (id: string, label: LabelForm, base: UpdateMergeBase<LabelForm>) =>
      sendJson('PUT', at + route`/labels/${id}`, changed(label, base)),
    deleteLabel: (id: string) => sendJson('DELETE', at + route`/labels/${id}`),
    /** The task's whole new list, and the one that it was made of. */
    setLabels: (taskId: string, labelIds: readonly string[], base: readonly string[]) =>
      sendJson('PUT', at + route`/tasks/${taskId}/labels`, changed({ labelIds }, { labelIds: base })),
    createView: (view: Pick<TaskSavedView, 'name' | 'filters'>) =>
      sendJson<{ view: TaskSavedView }>('POST', `${at}/views`, { ...view, ...alwaysWorkspaceQuery() }),
    updateView: (id: string, filters: TaskSmartFilter, base: TaskSmartFilter) =>
      sendJson('PUT', at + route`/views/${id}`, changed({ filters }, { filters: base })),
    deleteView: (id: string) => sendJson('DELETE', at + route`/views/${id}`),
  },
}
