/*
 * Runs queued plan changes and inbox captures against a mocked route module whose state lives in
 * `server`: a test flips `isDown`, sets `plan` and reads the attempts back from `sent`. Day plans
 * are saved and fetched through the planning requests, then the queue is emptied by calling
 * `sendQueuedPlanChanges` directly. No local task ids occur here, so the id resolver simply
 * returns its argument.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { DayPlan, PlanChange } from '@/api/routes/taskPlans'
import { registerUnsentContent } from '@/offline'
import { fetchDayPlan, saveDayPlan } from '../planning/requests'
import { listQueuedPlanChanges, moveCapturedTasks, openPlanQueue, sendQueuedPlanChanges } from './planning'

const day = '2026-12-23'
const planOf = (...taskIds: string[]) => ({ taskIds, focusTaskIds: [] })
/**
 * Vitest moves `vi.mock` above the imports, so the state its factory uses has to be hoisted as
 * well.
 */
const server = vi.hoisted(() => ({
  isDown: false,
  plan: null as unknown,
  sent: [] as PlanChange[],
}))
vi.mock('@/api/routes/taskPlans', async (original) => ({
  ...(await original<object>()),
  async readPlans() {
    if (server.isDown) throw new TypeError('Failed to fetch')
    return server.plan
  },
  async sendPlanChange(change: PlanChange) {
    // Recorded before the connection check, so failed attempts are in `sent` too; the first test
    // reads its two bodies from there.
    server.sent.push(change)
    if (server.isDown) throw new TypeError('Failed to fetch')
    if (change.body?.workspaceId === 'closed') throw Object.assign(new Error(), { status: 403, code: 'FORBIDDEN' })
    return { ...change.body }
  },
}))

beforeEach(() => {
  localStorage.clear()
  // `plan` is carried over from the previous test, so a test must set it before it reads online.
  Object.assign(server, { isDown: true, sent: [] })
})

it('keeps an empty merge base for a day plan that was never loaded, however often it changes', async () => {
  expect(await fetchDayPlan(day)).toMatchObject({ response: null, isFresh: false, plan: { taskIds: [] } })
  await saveDayPlan(day, planOf('a'), planOf())
  await saveDayPlan(day, planOf('a', 'b'), planOf('a'))
  expect((await fetchDayPlan(day)).plan.taskIds).toEqual(['a', 'b'])
  const [first, second] = server.sent.map(({ body }) => body)
  // The caller passed `a` as the base of the second save, but `a` never reached the server. With
  // that base, a server plan without `a` would look as if another device had removed it, so the
  // first, empty base is kept.
  expect(second).toMatchObject({ taskIds: ['a', 'b'], base: planOf(), writer: first?.writer })
  expect(second?.step).not.toBe(first?.step)

  server.isDown = false
  server.plan = { date: day, ...planOf('elsewhere') } satisfies Partial<DayPlan>
  // Merged with the plan of another device.
  expect((await fetchDayPlan(day)).plan.taskIds.sort()).toEqual(['a', 'b', 'elsewhere'])
  await sendQueuedPlanChanges((id) => id, vi.fn())
  // The queued body goes out unchanged, with the same step and base as in the failed attempt.
  expect(server.sent.at(-1)?.body).toEqual(second)
  // Nothing is pending any more, so the mocked server plan is shown without a merge.
  expect(await fetchDayPlan(day)).toMatchObject({ isFresh: true, plan: planOf('elsewhere') })
})

it('shows the last saved day plan while offline', async () => {
  server.isDown = false
  server.plan = { date: day, ...planOf() }
  await fetchDayPlan(day)
  // `server.plan` stays empty, so the `a` expected below can only come from the answer to this
  // save.
  await saveDayPlan(day, planOf('a'), planOf())
  server.isDown = true
  expect(await fetchDayPlan(day)).toMatchObject({ isFresh: false, plan: planOf('a') })
})

it('moves a captured task to the personal inbox once its workspace is closed to the author', async () => {
  vi.spyOn(api, 'getWorkspaces').mockResolvedValue([])
  const moveToPersonalSpace = async (workspace: string) => moveCapturedTasks(workspace)
  registerUnsentContent({ listContainers: () => ['closed'], load: async () => ({ moveToPersonalSpace }) })
  const body = { title: 'Prune the pears', workspaceId: 'closed', clientKey: 'capture:1' }
  openPlanQueue().save('capture:1', { method: 'POST', path: '/capture', body })
  server.isDown = false
  // This pass gets the 403, which starts the move without awaiting it; hence the wait below.
  await sendQueuedPlanChanges((id) => id, vi.fn())
  await vi.waitFor(() => expect(openPlanQueue().read('capture:1')).toBeNull())
  // The capture is now queued as `capture:1:own` for the personal space, and this pass sends it.
  await sendQueuedPlanChanges((id) => id, vi.fn())
  expect(server.sent.at(-1)?.body).toMatchObject({ title: 'Prune the pears', workspaceId: 'personal' })
  expect(listQueuedPlanChanges()).toEqual([])
})
