import { getJson, route, sendJson, withQuery } from '@/api/routeHelpers'
import type { Task } from '@/api/routes/tasks'
import { getCurrentWorkspace } from '@/api/session'

/** A task that waits to be put in its place. */
export interface TaskInboxItem extends Task {
  captureExcerpt: string | null
  inboxAt: string
}

export interface TaskInboxCapture extends Partial<Pick<Task, 'dueDate' | 'dueAt' | 'startDate'>> {
  title: string
  description: string
  priority: Task['priority']
  noteId: string | null
  sourceType: string
  sourceId: string | null
  sourceTitle: string | null
  excerpt: string
  /** The same for a repeated attempt, which then makes no second task. */
  clientKey: string
}

export function listTaskInbox(): Promise<{ items: TaskInboxItem[] }> {
  return getJson(withQuery('/user-preferences/task-inbox', { workspaceId: getCurrentWorkspace() }))
}

export function captureToTaskInbox(capture: TaskInboxCapture): Promise<{ task: Task; count: number }> {
  const body = { ...capture, workspaceId: getCurrentWorkspace() }
  return sendJson('POST', '/user-preferences/task-inbox/capture', body)
}

/** Out of the inbox; the task itself stays. */
export function deleteTaskInboxItem(id: string): Promise<{ count: number }> {
  return sendJson('DELETE', route`/user-preferences/task-inbox/${id}`)
}
