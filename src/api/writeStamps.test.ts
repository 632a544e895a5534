/*
 * Tests that write stamps keep increasing and keep their device id, with a fake clock and real
 * local storage.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { nextWriteStamp } from './writeStamps'

beforeEach(() => {
  localStorage.clear()
  vi.useFakeTimers()
})

const numberOf = (stamp: string) => Number(stamp.split(' ')[1])

it('increases, even if the clock is set back or another window overwrites the stored stamp', () => {
  vi.setSystemTime(2_000_000)
  const stamps = [nextWriteStamp()]
  const read = { ...localStorage }
  vi.setSystemTime(1_000_000)
  stamps.push(nextWriteStamp(), nextWriteStamp())
  // Restores the older stored stamp, as another window might. The numbers are 2000000, 2000001,
  // 2000002 and, thanks to the stamp in memory, 2000003.
  Object.assign(localStorage, read)
  stamps.push(nextWriteStamp())
  const numbers = stamps.map(numberOf)
  // Equal only if the numbers were already ascending and without duplicates.
  expect(numbers).toEqual([...new Set(numbers)].sort((one, other) => one - other))
  expect(new Set(stamps.map((stamp) => stamp.split(' ')[0])).size).toBe(1)
})
