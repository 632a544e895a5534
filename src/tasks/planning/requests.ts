import { type DayPlan, type PlannedBlock, planChanges, planPaths } from '@/api/routes/taskPlans'
import { getCurrentWorkspace } from '@/api/session'
import { listWaitingPlans, readPlanning, sendPlanning } from '../offline/planning'
import { emptyDayPlan } from './myDay'

/** Without the server, too: then with what was planned here. */
export async function fetchDayPlan(date: string): Promise<DayPlan> {
  const plan = await readPlanning(planPaths.day(date), emptyDayPlan(date))
  const waiting = listWaitingPlans().findLast(({ id }) => id === dayPlanId(date))
  return { ...plan, ...(waiting?.words.body as Partial<DayPlan> | undefined) }
}

const dayPlanId = (date: string) => `day ${getCurrentWorkspace()} ${date}`

export function saveDayPlan(
  date: string,
  { taskIds, focusTaskIds }: Pick<DayPlan, 'taskIds' | 'focusTaskIds'>,
): Promise<DayPlan> {
  const plan = { date, taskIds, focusTaskIds, workspaceId: getCurrentWorkspace() }
  return sendPlanning(dayPlanId(date), planChanges.saveDay(plan), { ...plan, updatedAt: null })
}

export function listTimeBlocks(range: { from: string; to: string }): Promise<{ blocks: PlannedBlock[] }> {
  return readPlanning(planPaths.hours(range), { blocks: [] })
}
