/*
 * Queues requests of three clients against a 60 MB budget, then frees memory step by step and
 * checks who is admitted after each release.
 */
import { expect, it, vi } from 'vitest'
import { createMemoryBudget, type MemoryReservation } from './memoryBudget'

const megabyte = 2 ** 20

it('admits requests within the budget, those of the least busy client first, and frees memory once all work has ended', async () => {
  const budget = createMemoryBudget(60 * megabyte)
  const admitted: string[] = []
  const reservations: Record<string, MemoryReservation> = {}
  function request(name: string, megabytes: number): void {
    void budget.reserve(name.charAt(0), megabytes * megabyte).then((reservation) => {
      admitted.push(name)
      reservations[name] = reservation
    })
  }
  request('a1', 30)
  request('a2', 30)
  request('a3', 30)
  request('b', 30)
  request('c', 1)
  const areAdmitted = (...names: string[]) => vi.waitFor(() => expect(admitted).toEqual(names))
  // a3 would bring its client to 90 MB, over the 64 MB limit. b fits its client but not the total.
  await areAdmitted('a1', 'a2')
  // The client has disconnected, but two jobs are still running.
  let [end, endLast] = [() => {}, () => {}]
  reservations.a1?.holdUntil(
    new Promise<void>((resolve) => {
      end = resolve
    }),
  )
  reservations.a1?.holdUntil(
    new Promise<void>((resolve) => {
      endLast = resolve
    }),
  )
  // Has no effect yet, as both jobs hold the reservation.
  reservations.a1?.release()
  end()
  reservations.a2?.release()
  // c's 1 MB waits too: 30 + 30 + 1 exceeds 60.
  await areAdmitted('a1', 'a2', 'b')
  endLast()
  await areAdmitted('a1', 'a2', 'b', 'a3')
  reservations.b?.release()
  await areAdmitted('a1', 'a2', 'b', 'a3', 'c')
})
