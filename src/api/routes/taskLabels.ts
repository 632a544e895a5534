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
  /** null: tasks without a project. undefined: all tasks. */
  projectId?: string | null
}

export interface TaskSavedView {
  id: string
  name: string
  filters: TaskSmartFilter
}

/** Labels belong to the workspace, views to the user. */
export interface TaskMetadata {
  workspaceId: string
  labels: TaskLabel[]
  /** Label ids by task id. */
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
    /** Replaces the labels of a task. `base`: the labels that the user saw. */
    setLabels: (taskId: string, labelIds: readonly string[], base: readonly string[]) =>
      sendJson('PUT', at + route`/tasks/${taskId}/labels`, changed({ labelIds }, { labelIds: base })),
    createView: (view: Pick<TaskSavedView, 'name' | 'filters'>) =>
      sendJson<{ view: TaskSavedView }>('POST', `${at}/views`, { ...view, ...alwaysWorkspaceQuery() }),
    updateView: (id: string, filters: TaskSmartFilter, base: TaskSmartFilter) =>
      sendJson('PUT', at + route`/views/${id}`, changed({ filters }, { filters: base })),
    deleteView: (id: string) => sendJson('DELETE', at + route`/views/${id}`),
  },
}
