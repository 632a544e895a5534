/*
 * Checks what happens to a habit's check-in and deletion when a request fails or answers late.
 * Each test opens an offline layer over a mocked server, holds one response back with a pending
 * promise, acts on the habit meanwhile, then settles the promise. Repeated flushes must then empty
 * the queue.
 */
import { expect, it, vi } from 'vitest'
import type { Habit, NewCheckin } from '@/api/routes/habits'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { createTaskOffline } from './api'
import type { ServerApi } from './replay'

const run = { id: 'run', title: 'Run' } as Habit
const checkin: NewCheckin = { status: 'success', note: '', checkinDate: dateKeyFromToday() }
const lostResponse = new TypeError('Failed to fetch')

/** A request that stays pending until `end` is called. */
function createPending<T>() {
  // The Promise constructor runs its callback synchronously, so `end` is already set when the
  // function returns it.
  let end: { resolve(answer: T): void; reject(error: Error): void } | undefined
  const answer = new Promise<T>((resolve, reject) => {
    end = { resolve, reject }
  })
  return { answer, ...end! }
}

function openPage() {
  const server = {
    getHabits: vi.fn(async () => [run]),
    createHabit: vi.fn(async () => run),
    checkInHabit: vi.fn(async (habitId: string) => ({ ...checkin, habitId })),
    deleteHabit: vi.fn(async () => ({ success: true })),
  }
  const options = { getServerUrl: () => '', getWorkspaceId: () => '' }
  return { server, ...createTaskOffline(server as unknown as ServerApi, options) }
}

it.each(['arrives', 'is lost'])(
  'sends the check-in of a habit listed before the response to its creation %s',
  async (end) => {
    const { server, members, flush, pending } = openPage()
    const creation = createPending<Habit>()
    server.createHabit.mockReturnValueOnce(creation.answer)
    const created = members.createHabit({ title: 'Run' })
    const { clientKey } = (server.createHabit.mock.calls as unknown as [{ clientKey: string }][])[0]![0]
    // After a lost response the habit does exist on the server, so the list returns it with the
    // `clientKey` of its creation. In the other case the server's list is still empty, and the
    // listed habit can only come from the pending creation.
    server.getHabits.mockImplementation(async () => (end === 'is lost' ? [{ ...run, clientKey } as Habit] : []))
    const [listed] = await members.getHabits()
    const checkedIn = members.checkInHabit(listed?.id ?? '', checkin, 'one value')
    if (end === 'is lost') creation.reject(lostResponse)
    else creation.resolve(run)
    expect(await created).toMatchObject(run)
    await checkedIn
    await vi.waitFor(async () => {
      await flush()
      expect(pending()).toBe(0)
    }, 3000)
    // Exactly one check-in is sent, under the server's id, whichever id the list had shown.
    expect(server.checkInHabit.mock.calls.map(([id]) => id)).toEqual(['run'])
  },
)

it('deletes a habit if the response to its last check-in is lost', async () => {
  const { server, members, flush, pending } = openPage()
  await members.getHabits()
  const first = createPending<never>()
  server.checkInHabit.mockReturnValueOnce(first.answer)
  const checkedIn = members.checkInHabit('run', checkin, 'one value')
  // The deletion is requested while the check-in is still unanswered.
  await members.deleteHabit('run')
  first.reject(lostResponse)
  await checkedIn
  await vi.waitFor(async () => {
    await flush()
    expect(pending()).toBe(0)
  }, 3000)
  expect(server.deleteHabit).toHaveBeenCalledOnce()
})
