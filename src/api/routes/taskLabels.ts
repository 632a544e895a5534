/*
 * Reads and changes task labels, their assignment to tasks, and saved filter views, all under one
 * base path. A single read returns the three together for the current workspace. Creating a label
 * or view names that workspace in the body, while later changes and deletions need only the id.
 * Updates carry the state they started from as a merge base.
 */
import { alwaysWorkspaceQuery, getJson, route, sendJson, withQuery } from '../routeHelpers'
import { type UpdateMergeBase, withBase } from '../updateBody'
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
  /**
   * Whether a task needs one of `labelIds` or all of them.
   */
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

const basePath = '/user-preferences/task-metadata'

export const taskLabelRoutes = {
  taskMetadata: {
    read: () => getJson<TaskMetadata>(withQuery(basePath, alwaysWorkspaceQuery())),
    // The workspace is spread last, so it would win over a field of the same name in `label`.
    createLabel: (label: LabelForm) =>
      sendJson<{ label: TaskLabel }>('POST', `${basePath}/labels`, { ...label, ...alwaysWorkspaceQuery() }),
    updateLabel: (id: string, label: LabelForm, base: UpdateMergeBase<LabelForm>) =>
      sendJson('PUT', basePath + route`/labels/${id}`, withBase(label, base)),
    deleteLabel: (id: string) => sendJson('DELETE', basePath + route`/labels/${id}`),
    /** Replaces the labels of a task. `base`: the labels that the user saw. */
    setLabels: (taskId: string, labelIds: readonly string[], base: readonly string[]) =>
      sendJson('PUT', basePath + route`/tasks/${taskId}/labels`, withBase({ labelIds }, { labelIds: base })),
    createView: (view: Pick<TaskSavedView, 'name' | 'filters'>) =>
      sendJson<{ view: TaskSavedView }>('POST', `${basePath}/views`, { ...view, ...alwaysWorkspaceQuery() }),
    // `filters` is sent as one field with its old value as the base, so pass the complete filter,
    // not just the parts that changed.
    updateView: (id: string, filters: TaskSmartFilter, base: TaskSmartFilter) =>
      sendJson('PUT', basePath + route`/views/${id}`, withBase({ filters }, { filters: base })),
    deleteView: (id: string) => sendJson('DELETE', basePath + route`/views/${id}`),
  },
}
