import { classifyFailure } from '@/api/failures'
import { type DayPlan, type PlanChange, planPaths, readPlans, sendPlanChange } from '@/api/routes/taskPlans'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { announce } from '@/lib/events'
import { getOfflineScope, leaveClosedSpaces, openUnsentStore, rejectIfServerOffline } from '@/offline'
import { isLocalEntityId } from './state'

/* Offline support for the inbox and day plans. Changes are idempotent, so they can safely be sent twice. */

const copyPrefix = 'sorna-task-plans:v1:'
/** Upper bound of stored responses per workspace; the oldest are removed. */
const maxCopies = 20

/** Frees storage for pending changes when the device is full. */
export function dropPlanCopies(): void {
  for (const key of Object.keys(localStorage)) if (key.startsWith(copyPrefix)) localStorage.removeItem(key)
}

export interface PlanningResponse<T> {
  /** The server's response, or the last stored one for this path; null if there is none. */
  response: T | null
  /** Whether the response is current and not from storage. */
  isFresh: boolean
}

export async function readPlanning<T>(path: string): Promise<PlanningResponse<T>> {
  const workspaceId = getCurrentWorkspace()
  try {
    const response = await rejectIfServerOffline(readPlans<T>(path))
    storeCopy(workspaceId, path, response)
    return { response, isFresh: true }
  } catch (error) {
    if (classifyFailure(error) === 'rejected') throw error
    const copy = readCopies(copyKey(workspaceId)).find(([storedPath]) => storedPath === path)
    return { response: copy ? (copy[1] as T) : null, isFresh: false }
  }
}

export async function sendPlan<T>(change: QueuedPlanChange): Promise<T> {
  const answer = await sendPlanChange<T>(change)
  if (change.method === 'PUT') {
    const { date, workspaceId } = change.body as unknown as DayPlan
    storeCopy(workspaceId, planPaths.day(date, workspaceId), answer)
  }
  return answer
}

const copyKey = (workspaceId: string) => `${copyPrefix}${getOfflineScope()}:${encodeURIComponent(workspaceId)}`

function storeCopy(workspaceId: string, path: string, answer: unknown): void {
  const key = copyKey(workspaceId)
  const others = readCopies(key).filter(([storedPath]) => storedPath !== path)
  try {
    localStorage.setItem(key, JSON.stringify([...others, [path, answer]].slice(-maxCopies)))
  } catch {
    // The storage is full: this response won't be available offline.
  }
}

/** Responses of one workspace by their paths, the newest last. */
function readCopies(key: string): [path: string, answer: unknown][] {
  try {
    return JSON.parse(localStorage.getItem(key) ?? '[]')
  } catch {
    return []
  }
}

export interface QueuedPlanChange extends PlanChange {
  /** Reminders of a captured task, in minutes before it is due. */
  reminders?: readonly number[]
}

export const openPlanQueue = () => openUnsentStore<QueuedPlanChange>('task-plans')

/** Whether the change refers to tasks that the server hasn't created yet. */
export const hasLocalIds = (change: QueuedPlanChange) => /local-task:/.test(decodeURIComponent(JSON.stringify(change)))

export const listQueuedPlanChanges = () => openPlanQueue().list()

/** Moves pending captures to the personal space, but not day plans. Returns false if there were none. */
export function moveCapturedTasks(workspace: string): boolean {
  const captured = openPlanQueue()
    .list()
    .filter(({ content: { method, body } }) => method === 'POST' && body?.workspaceId === workspace)
  for (const record of captured) {
    const { id, content: change } = record
    const clientKey = `${change.body?.clientKey}:own`
    const body = { ...change.body, workspaceId: personalWorkspace, noteId: null, clientKey }
    if (openPlanQueue().save(`${id}:own`, { ...change, body })) openPlanQueue().delete(id, record)
  }
  return captured.length > 0
}

/** Sends pending changes. Call under the queue lock, after the tasks to which they refer were sent. */
export async function sendQueuedPlanChanges(
  resolveId: (id: string) => string,
  createReminder: (taskId: string, offset: number) => Promise<unknown>,
): Promise<void> {
  for (const record of openPlanQueue().list()) {
    let createdTaskId: string | undefined
    const text = JSON.stringify(record.content).replace(/local-task(:|%3A)[0-9a-f-]+/gi, (id) =>
      resolveId(decodeURIComponent(id)),
    )
    const change = JSON.parse(text) as QueuedPlanChange
    if (isLocalEntityId(/local-task:[0-9a-f-]+/.exec(text)?.[0])) continue
    try {
      const answer = await sendPlan<{ task?: { id: string } }>(change)
      const { task } = answer ?? {}
      createdTaskId = task?.id
      if (task) await Promise.allSettled((change.reminders ?? []).map((offset) => createReminder(task.id, offset)))
    } catch (error) {
      if (classifyFailure(error) !== 'rejected') return
      console.error('[task-offline] a plan was refused', error)
      // Only a captured task contains text that isn't stored anywhere else.
      if (change.method === 'POST') {
        void leaveClosedSpaces()
        continue
      }
    }
    // A newer change may have replaced the record in the meantime.
    if (
      openPlanQueue()
        .list(record.id)
        .some(({ page, savedAt: keptAt }) => page === record.page && keptAt === record.savedAt)
    ) {
      openPlanQueue().delete(record.id, record)
    }
    if (createdTaskId) announce('sorna:task-inbox-changed', { taskId: createdTaskId })
  }
}
