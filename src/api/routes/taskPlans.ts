import { alwaysWorkspaceQuery, getJson, route, sendJson, withQuery } from '../routeHelpers'
import { getCurrentWorkspace } from '../session'
import { type UpdateBody, type UpdateMergeBase, withBase } from '../updateBody'
import type { Task } from './tasks'

/*
 * Inbox, day plans and time blocks. The device stores responses and changes by their paths
 * (`src/tasks/offline/planning.ts`), so requests are plain records here that can be sent later.
 */

export interface DayPlan {
  date: string
  /** 'personal' or a workspace id. */
  workspaceId: string
  taskIds: string[]
  focusTaskIds: string[]
  /** null if it isn't on the server yet. */
  updatedAt: string | null
}

export interface DayPlanChange extends Omit<DayPlan, 'updatedAt'> {
  /** Write stamp (`nextWriteStamp`), and the id of this edit (`server/requests/lastSentMergeBase.ts`). */
  step: string
  writer: string
}

/** A time block for a task. Start and end are ISO texts in UTC. */
export interface TimeBlock {
  id: string
  taskId: string
  startAt: string
  endAt: string
}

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
  timeBlocks: (range: { from: string; to: string }) => withQuery(blocks, { ...alwaysWorkspaceQuery(), ...range }),
  inbox: () => withQuery(inbox, alwaysWorkspaceQuery()),
}

export const planChanges = {
  saveDay: (plan: DayPlanChange, base: UpdateMergeBase<DayPlanChange>): PlanChange => ({
    method: 'PUT',
    path: dayPlans,
    body: { ...withBase(plan, base) },
  }),
  capture: (body: Record<string, unknown>): PlanChange => ({ method: 'POST', path: capturePath, body }),
  /** Removes a task from the inbox, not the task itself. */
  removeFromInbox: (taskId: string): PlanChange => ({ method: 'DELETE', path: inbox + route`/${taskId}` }),
}

export const readPlans = <T>(path: string) => getJson<T>(path)

export const sendPlanChange = <T>({ method, path, body }: PlanChange) =>
  method === 'PUT' ? sendJson<T>(method, path, body as UpdateBody | undefined) : sendJson<T>(method, path, body)

type BlockTime = Pick<TimeBlock, 'startAt' | 'endAt'> & { timeZone: string }

export function createTimeBlock(block: BlockTime & Pick<TimeBlock, 'taskId'>): Promise<PlannedBlock> {
  return sendJson('POST', blocks, block)
}

export function updateTimeBlock(id: string, times: BlockTime, base: UpdateMergeBase<BlockTime>): Promise<PlannedBlock> {
  return sendJson('PUT', blocks + route`/${id}`, withBase(times, base))
}

export const deleteTimeBlock = (id: string) => sendJson('DELETE', blocks + route`/${id}`)
