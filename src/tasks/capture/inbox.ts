import { api } from '@/api'
import { capturePath, planChanges, planPaths } from '@/api/routes/taskPlans'
import type { Task } from '@/api/routes/tasks'
import { getCurrentWorkspace } from '@/api/session'
import { announce } from '@/lib/events'
import { listWaitingPlans, readPlanning } from '../offline/planning'
import { sendPlanning } from '../offline/sendPlanning'

/** A task that waits to be put in its place. */
export interface TaskInboxItem extends Task {
  captureExcerpt: string | null
  inboxAt: string
}

/** Without the server, too: then with what was captured and organised here. `isRead`: this device knows what it holds. */
export async function listTaskInbox(): Promise<{ items: TaskInboxItem[]; isNow: boolean; isRead: boolean }> {
  const { answer, isNow } = await readPlanning<{ items: TaskInboxItem[] }>(planPaths.inbox())
  return { items: withPendingCaptures(answer?.items ?? []), isNow, isRead: answer !== null }
}

/** The list with what has been captured and organised on this device since. */
export function withPendingCaptures(items: readonly TaskInboxItem[]): TaskInboxItem[] {
  const workspaceId = getCurrentWorkspace()
  const waiting = listWaitingPlans()
  const organized = new Set(waiting.map(({ words }) => words.path))
  const captured = waiting.flatMap(({ id, words: { path, body }, keptAt }) =>
    path === capturePath && body?.workspaceId === workspaceId
      ? { ...(body as unknown as TaskInboxItem), ...capturedFields(body), id, inboxAt: new Date(keptAt).toISOString() }
      : [],
  )
  const known = new Set(items.map(({ id }) => id))
  return [
    ...captured.filter(({ id }) => !known.has(id)).reverse(),
    ...items.filter(({ id }) => !organized.has(planChanges.organize(id).path)),
  ]
}

function capturedFields({ sourceType, sourceTitle, excerpt }: Record<string, unknown>): Partial<TaskInboxItem> {
  return {
    captureSourceType: sourceType,
    captureSourceTitle: sourceTitle,
    captureExcerpt: excerpt,
  } as Partial<TaskInboxItem>
}

/** It waits for the server, which alone can make a task of it. */
export const isOnItsWay = ({ id }: Pick<TaskInboxItem, 'id'>) => id.startsWith('capture:')

interface TaskInboxCapture extends Partial<Pick<Task, 'dueDate' | 'dueAt' | 'startDate'>> {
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

export interface Captured {
  task?: Task
  count?: number
}

/** Without an answer there is no task yet: it waits here, with its reminders. */
export async function captureToTaskInbox(capture: TaskInboxCapture, reminders: readonly number[]): Promise<Captured> {
  const body = { ...capture, workspaceId: getCurrentWorkspace() }
  const change = { ...planChanges.capture(body), reminders }
  const coming = sendPlanning<Captured>(capture.clientKey, change, {})
  // It stands in the inbox at once, whenever the server answers.
  announce('sorna:task-inbox-changed', { taskId: capture.clientKey })
  const answer = await coming
  const { task } = answer
  // The task is safe; a reminder that fails can be set there.
  if (task) await Promise.allSettled(reminders.map((offset) => api.createTaskReminder(task.id, offset)))
  return answer
}

/** Out of the inbox; the task itself stays. */
export function deleteTaskInboxItem(id: string): Promise<{ count?: number }> {
  const change = planChanges.organize(id)
  return sendPlanning<{ count?: number }>(change.path, change, {})
}
