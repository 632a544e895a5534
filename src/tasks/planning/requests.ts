import { route, sendJson, withQuery } from '@/api/routeHelpers'
import type { Task } from '@/api/routes/tasks'
import { getCurrentWorkspace } from '@/api/session'
import { listWaitingPlans, readPlanning, sendPlanning } from '../offline/planning'
import { type DayPlan, emptyDayPlan } from './myDay'
import type { TimeBlock } from './planner'

/** An hour as the server lists it, with what it says of its task. */
export interface PlannedBlock extends TimeBlock {
  taskTitle: string
  isCompleted: Task['isCompleted']
  estimatedMinutes: number | null
}

const blocks = '/user-preferences/task-time-blocks'
const dayPlans = '/user-preferences/task-day-plans'

/** Without the server, too: then with what was planned here. */
export async function fetchDayPlan(date: string): Promise<DayPlan> {
  const path = withQuery(dayPlans, { date, workspaceId: getCurrentWorkspace() })
  const plan = await readPlanning(path, emptyDayPlan(date))
  const waiting = listWaitingPlans().findLast(({ id }) => id === dayPlanId(date))
  return { ...plan, ...(waiting?.words.body as Partial<DayPlan> | undefined) }
}

const dayPlanId = (date: string) => `day ${getCurrentWorkspace()} ${date}`

export function saveDayPlan(
  date: string,
  { taskIds, focusTaskIds }: Pick<DayPlan, 'taskIds' | 'focusTaskIds'>,
): Promise<DayPlan> {
  const body = { date, taskIds, focusTaskIds, workspaceId: getCurrentWorkspace() }
  return sendPlanning(dayPlanId(date), { method: 'PUT', path: dayPlans, body }, { ...body, updatedAt: null })
}

export function listTimeBlocks(range: { from: string; to: string }): Promise<{ blocks: PlannedBlock[] }> {
  return readPlanning(withQuery(blocks, { workspaceId: getCurrentWorkspace(), ...range }), { blocks: [] })
}

type Hours = Pick<TimeBlock, 'startAt' | 'endAt'> & { timeZone: string }

export function createTimeBlock(block: Hours & Pick<TimeBlock, 'taskId'>): Promise<PlannedBlock> {
  return sendJson('POST', blocks, block)
}

export function updateTimeBlock(id: string, hours: Hours): Promise<PlannedBlock> {
  return sendJson('PUT', `${blocks}${route`/${id}`}`, hours)
}

export const deleteTimeBlock = (id: string) => sendJson('DELETE', `${blocks}${route`/${id}`}`)
