/*
 * Loads and saves day plans and lists time blocks, with support for working offline. Saving sends
 * the change or queues it under an id made from workspace and date; loading looks up queued
 * changes by the same id and merges them over the stored plan, so unsent edits stay visible.
 */
import { type DayPlan, type DayPlanChange, type PlannedBlock, planChanges, planPaths } from '@/api/routes/taskPlans'
import { getCurrentWorkspace } from '@/api/session'
import { nextWriteStamp } from '@/api/writeStamps'
import { mergeChange } from '@/lib/mergeChange'
import { randomUuid } from '@/lib/randomUuid'
import { listQueuedPlanChanges, type PlanningResponse, readPlanning } from '../offline/planning'
import { sendOrQueuePlanChange } from '../offline/sendPlanning'
import { emptyDayPlan } from './myDay'

type PlanTaskIds = Pick<DayPlan, 'taskIds' | 'focusTaskIds'>

/** The stored or loaded plan, with the changes that still wait for the server merged into it. */
export async function fetchDayPlan(date: string): Promise<PlanningResponse<DayPlan> & { plan: DayPlan }> {
  const id = dayPlanId(date)
  const result = await readPlanning<DayPlan>(planPaths.day(date))
  // A copy, because `Object.assign` below would otherwise write into the response that is returned
  // beside it.
  const plan = { ...(result.response ?? emptyDayPlan(date)) }
  // Changes are applied one after another, each to the result of those before it.
  for (const { content: request } of listQueuedPlanChanges().filter((change) => change.id === id)) {
    const { taskIds, focusTaskIds, base } = request.body as unknown as PlanTaskIds & { base?: PlanTaskIds }
    Object.assign(plan, mergeChange({ taskIds, focusTaskIds, base }, { ...plan }))
  }
  return { ...result, plan }
}

/**
 * The workspace is part of the id, which keeps plans for the same date in different workspaces
 * apart.
 */
const dayPlanId = (date: string) => `day ${getCurrentWorkspace()} ${date}`

/**
 * `base` is the plan the edit started from and travels with the change, so that `fetchDayPlan` can
 * merge it later.
 */
export function saveDayPlan(date: string, { taskIds, focusTaskIds }: PlanTaskIds, base: PlanTaskIds): Promise<DayPlan> {
  const plan = { date, taskIds, focusTaskIds, workspaceId: getCurrentWorkspace() }
  const change: DayPlanChange = { ...plan, step: nextWriteStamp(), writer: randomUuid() }
  return sendOrQueuePlanChange(dayPlanId(date), planChanges.saveDay(change, base), { ...plan, updatedAt: null })
}

export const listTimeBlocks = (range: { from: string; to: string }) =>
  readPlanning<{ blocks: PlannedBlock[] }>(planPaths.timeBlocks(range))
