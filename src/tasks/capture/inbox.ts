import { api } from '@/api'
import { capturePath, planChanges, planPaths } from '@/api/routes/taskPlans'
import type { Task } from '@/api/routes/tasks'
import { getCurrentWorkspace } from '@/api/session'
import { announce } from '@/lib/events'
import { listQueuedPlanChanges, readPlanning } from '../offline/planning'
import { sendOrQueuePlanChange } from '../offline/sendPlanning'

export interface TaskInboxItem extends Task {
  captureExcerpt: string | null
  inboxAt: string
}

/** Offline, returns the stored copy, and false for `isFresh`. `isLoaded`: the inbox was loaded at least once. */
export async function listTaskInbox(): Promise<{ items: TaskInboxItem[]; isFresh: boolean; isLoaded: boolean }> {
  const { response, isFresh } = await readPlanning<{ items: TaskInboxItem[] }>(planPaths.inbox())
  return { items: withPendingCaptures(response?.items ?? []), isFresh, isLoaded: response !== null }
}

export function withPendingCaptures(items: readonly TaskInboxItem[]): TaskInboxItem[] {
  const workspaceId = getCurrentWorkspace()
  const queuedChanges = listQueuedPlanChanges()
  const waitingPaths = new Set(queuedChanges.map(({ content: change }) => change.path))
  const captured = queuedChanges.flatMap(({ id, content: { path, body }, savedAt: time }) =>
    path === capturePath && body?.workspaceId === workspaceId
      ? {
          ...(body as unknown as TaskInboxItem),
          ...capturedFields(body),
          id,
          inboxAt: new Date(time).toISOString(),
        }
      : [],
  )
  const listedIds = new Set(items.map(({ id }) => id))
  return [
    ...captured.filter(({ id }) => !listedIds.has(id)).reverse(),
    ...items.filter(({ id }) => !waitingPaths.has(planChanges.removeFromInbox(id).path)),
  ]
}

function capturedFields({ sourceType, sourceTitle, excerpt }: Record<string, unknown>): Partial<TaskInboxItem> {
  return {
    captureSourceType: sourceType,
    captureSourceTitle: sourceTitle,
    captureExcerpt: excerpt,
  } as Partial<TaskInboxItem>
}

/** Whether the capture hasn't been confirmed by the server, which creates the task. */
export const isPendingCapture = ({ id }: Pick<TaskInboxItem, 'id'>) => id.startsWith('capture:')

interface TaskInboxCapture extends Partial<Pick<Task, 'dueDate' | 'dueAt' | 'startDate'>> {
  title: string
  description: string
  priority: Task['priority']
  noteId: string | null
  sourceType: string
  sourceId: string | null
  sourceTitle: string | null
  excerpt: string
  /** Idempotency key: a retry with the same key creates no second task. */
  clientKey: string
}

export interface Captured {
  task?: Task
  count?: number
}

/** Until the server responds, the capture and its reminders are queued on this device. */
export async function captureToTaskInbox(capture: TaskInboxCapture, reminders: readonly number[]): Promise<Captured> {
  const body = { ...capture, workspaceId: getCurrentWorkspace() }
  const change = { ...planChanges.capture(body), reminders }
  const sending = sendOrQueuePlanChange<Captured>(capture.clientKey, change, {})
  // Shows the capture in the inbox before the server responds.
  announce('sorna:task-inbox-changed', { taskId: capture.clientKey })
  const answer = await sending
  const { task } = answer
  // The task is stored; the user can add a failed reminder later.
  if (task) await Promise.allSettled(reminders.map((offset) => api.createTaskReminder(task.id, offset)))
  return answer
}

/** Removes the task from the inbox without deleting it. */
export function deleteTaskInboxItem(id: string): Promise<{ count?: number }> {
  const change = planChanges.removeFromInbox(id)
  return sendOrQueuePlanChange<{ count?: number }>(change.path, change, {})
}
