import { getJson, route, sendJson, withQuery } from '@/api/routeHelpers'
import type { Task } from '@/api/routes/tasks'
import { getCurrentWorkspace } from '@/api/session'
import type { DayPlan } from './myDay'
import type { TimeBlock } from './planner'

/** An hour as the server lists it, with what it says of its task. */
export interface PlannedBlock extends TimeBlock {
  taskTitle: string
  isCompleted: Task['isCompleted']
  estimatedMinutes: number | null
}

type Hours = Pick<TimeBlock, 'startAt' | 'endAt'> & { timeZone: string }

const blocks = '/user-preferences/task-time-blocks'

export function fetchDayPlan(date: string): Promise<DayPlan> {
  return getJson(withQuery('/user-preferences/task-day-plans', { date, workspaceId: getCurrentWorkspace() }))
}

export function saveDayPlan(date: string, plan: Pick<DayPlan, 'taskIds' | 'focusTaskIds'>): Promise<DayPlan> {
  const { taskIds, focusTaskIds } = plan
  const body = { date, taskIds, focusTaskIds, workspaceId: getCurrentWorkspace() }
  return sendJson('PUT', '/user-preferences/task-day-plans', body)
}

export function listTimeBlocks(range: { from: string; to: string }): Promise<{ blocks: PlannedBlock[] }> {
  return getJson(withQuery(blocks, { workspaceId: getCurrentWorkspace(), ...range }))
}

export function createTimeBlock(block: Hours & Pick<TimeBlock, 'taskId'>): Promise<PlannedBlock> {
  return sendJson('POST', blocks, block)
}

export function updateTimeBlock(id: string, hours: Hours): Promise<PlannedBlock> {
  return sendJson('PUT', `${blocks}${route`/${id}`}`, hours)
}

export function deleteTimeBlock(id: string): Promise<unknown> {
  return sendJson('DELETE', `${blocks}${route`/${id}`}`)
}

export function saveTaskEstimate(taskId: string, estimatedMinutes: number | null): Promise<unknown> {
  return sendJson('PUT', `${blocks}${route`/tasks/${taskId}/estimate`}`, { estimatedMinutes })
}
