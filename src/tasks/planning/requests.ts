import { type DayPlan, type DayPlanChange, type PlannedBlock, planChanges, planPaths } from '@/api/routes/taskPlans'
import { getCurrentWorkspace } from '@/api/session'
import { nextWriteStamp } from '@/api/writeStamps'
import { mergeChange } from '@/lib/mergeChange'
import { randomUuid } from '@/lib/randomUuid'
import { listWaitingPlans, type Planned, readPlanning } from '../offline/planning'
import { sendPlanning } from '../offline/sendPlanning'
import { emptyDayPlan } from './myDay'

type Ids = Pick<DayPlan, 'taskIds' | 'focusTaskIds'>

/** The stored or loaded plan, with the changes that still wait for the server merged into it. */
export async function fetchDayPlan(date: string): Promise<Planned<DayPlan> & { plan: DayPlan }> {
  const id = dayPlanId(date)
  const read = await readPlanning<DayPlan>(planPaths.day(date))
  const plan = { ...(read.answer ?? emptyDayPlan(date)) }
  for (const { content: words } of listWaitingPlans().filter((waiting) => waiting.id === id)) {
    const { taskIds, focusTaskIds, base } = words.body as unknown as Ids & { base?: Ids }
    Object.assign(plan, mergeChange({ taskIds, focusTaskIds, base }, { ...plan }))
  }
  return { ...read, plan }
}

const dayPlanId = (date: string) => `day ${getCurrentWorkspace()} ${date}`

/** `base`: the plan before the change, as the merge base. */
export function saveDayPlan(date: string, { taskIds, focusTaskIds }: Ids, base: Ids): Promise<DayPlan> {
  const plan = { date, taskIds, focusTaskIds, workspaceId: getCurrentWorkspace() }
  const change: DayPlanChange = { ...plan, step: nextWriteStamp(), writer: randomUuid() }
  return sendPlanning(dayPlanId(date), planChanges.saveDay(change, base), { ...plan, updatedAt: null })
}

export const listTimeBlocks = (range: { from: string; to: string }) =>
  readPlanning<{ blocks: PlannedBlock[] }>(planPaths.hours(range))
