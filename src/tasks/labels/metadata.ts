/*
 * Defines the task labels, their assignments and the saved views, together with the requests that
 * read and change them. Reading and creating name the current workspace. Changes to an existing
 * label, view or task address it by its id.
 */
import { getJson, route, sendJson, withQuery } from '@/api/routeHelpers'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import type { TaskSmartFilter } from './smartFilter'

export interface TaskLabel {
  id: string
  name: string
  color: string
  taskCount: number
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

/**
 * Builds new lists on each call, so callers don't share arrays.
 */
export function emptyTaskMetadata(): TaskMetadata {
  return {
    workspaceId: personalWorkspace,
    labels: [],
    assignments: {},
    views: [],
  }
}

export const taskMetadata = {
  read: () => getJson<TaskMetadata>(withQuery(at, here())),
  createLabel: (label: Pick<TaskLabel, 'name' | 'color'>) => sendJson('POST', `${at}/labels`, { ...label, ...here() }),
  updateLabel: (id: string, label: Pick<TaskLabel, 'name' | 'color'>) =>
    sendJson('PUT', at + route`/labels/${id}`, label),
  deleteLabel: (id: string) => sendJson('DELETE', at + route`/labels/${id}`),
  /** The task's whole new list. */
  setLabels: (taskId: string, labelIds: readonly string[]) =>
    sendJson('PUT', at + route`/tasks/${taskId}/labels`, { labelIds }),
  createView: (view: Pick<TaskSavedView, 'name' | 'filters'>) =>
    sendJson<{ view: TaskSavedView }>('POST', `${at}/views`, { ...view, ...here() }),
  updateView: (id: string, filters: TaskSmartFilter) => sendJson('PUT', at + route`/views/${id}`, { filters }),
  deleteView: (id: string) => sendJson('DELETE', at + route`/views/${id}`),
}

/**
 * Runs with each request, so it names the workspace that is current at that moment. As a const it
 * can stand below its users because they call it only from functions that run later.
 */
const here = () => ({ workspaceId: getCurrentWorkspace() })
