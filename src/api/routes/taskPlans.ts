import { changed, type UpdateBody, type UpdateMergeBase } from '../changed'
import { alwaysWorkspaceQuery, getJson, route, sendJson, withQuery } from '../routeHelpers'
import { getCurrentWorkspace } from '../session'
import type { Task } from './tasks'

/*
 * Inbox, day plans and hours. The device keeps answers and changes under their paths (`src/tasks/offline/planning.ts`), so
 * what is asked and what is changed are records here, which it sends when it can.
 */

/** What somebody means to do on one day, in one space. */
export interface DayPlan {
  date: string
  /** "personal" or the workspace's id. */
  workspaceId: string
  taskIds: string[]
  focusTaskIds: string[]
  /** null: not stored yet. */
  updatedAt: string | null
}

export interface DayPlanChange extends Omit<DayPlan, 'updatedAt'> {
  /** When it was chosen (`nextWriteStamp`), and what tells it from others that wait (`server/requests/lastSentMergeBase.ts`). */
  step: string
  writer: string
}

/** An hour given to a task. Both ends are instants, as ISO text in UTC. */
export interface TimeBlock {
  id: string
  taskId: string
  startAt: string
  endAt: string
}

/** An hour as the server lists it, with what it says of its task. */
export interface PlannedBlock extends TimeBlock {
  taskTitle: string
  isCompleted: Task['isCompleted']
  estimatedMinutes: number | null
}

export interface PlanChange {
  method: 'POST' | 'PUT' | 'DELETE'
  path: string
  body?: Record<string, unknown>
}

const blocks = '/user-preferences/task-time-blocks'
const dayPlans = '/user-preferences/task-day-plans'
const inbox = '/user-preferences/task-inbox'
export const capturePath = `${inbox}/capture`

export const planPaths = {
  day: (date: string, workspaceId = getCurrentWorkspace()) => withQuery(dayPlans, { date, workspaceId }),
  hours: (range: { from: string; to: string }) => withQuery(blocks, { ...alwaysWorkspaceQuery(), ...range }),
  inbox: () => withQuery(inbox, alwaysWorkspaceQuery()),
}

export const planChanges = {
  saveDay: (plan: DayPlanChange, base: UpdateMergeBase<DayPlanChange>): PlanChange => ({
    method: 'PUT',
    path: dayPlans,
    body: { ...changed(plan, base) },
  }),
  capture: (body: Record<string, unknown>): PlanChange => ({ method: 'POST', path: capturePath, body }),
  /** Out of the inbox; the task itself stays. */
  organize: (taskId: string): PlanChange => ({ method: 'DELETE', path: inbox + route`/${taskId}` }),
}

export const readPlans = <T>(path: string) => getJson<T>(path)

export const sendPlanChange = <T>({ method, path, body }: PlanChange) =>
  method === 'PUT' ? sendJson<T>(method, path, body as UpdateBody | undefined) : sendJson<T>(method, path, body)

type Hours = Pick<TimeBlock, 'startAt' | 'endAt'> & { timeZone: string }

export function createTimeBlock(block: Hours & Pick<TimeBlock, 'taskId'>): Promise<PlannedBlock> {
  return sendJson('POST', blocks, block)
}

export function updateTimeBlock(id: string, hours: Hours, base: UpdateMergeBase<Hours>): Promise<PlannedBlock> {
  return sendJson('PUT', blocks + route`/${id}`, changed(hours, base))
}

export const deleteTimeBlock = (id: string) => sendJson('DELETE', blocks + route`/${id}`)
