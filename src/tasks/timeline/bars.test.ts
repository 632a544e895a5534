/*
 * Checks moving and drawing of timeline bars with fixed dates. The moves cross 30 March 2025, when
 * European clocks change, so a length computed from hours instead of calendar days could come out
 * wrong. The clipping cases use seven columns, 2 to 8 March.
 */
import { expect, it } from 'vitest'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { ganttBarSpan, shiftTaskDates } from './bars'

const task = (startDate: string | null, dueDate: string | null) => ({ startDate, dueDate, dueAt: null })

it('keeps duration and time of day of a moved task', () => {
  expect(shiftTaskDates(task('2025-03-28T09:30', '2025-03-31'), '2025-03-29')).toEqual({
    startDate: '2025-03-29T09:30',
    dueDate: '2025-04-01',
  })
  expect(shiftTaskDates(task(null, '2025-03-31'), '2025-04-02')).toEqual({
    startDate: '2025-04-02',
    dueDate: '2025-04-02',
  })
  expect(shiftTaskDates(task('2025-03-28', null), '2025-03-28')).toBeNull()
  const timed = { ...task('2025-03-30', '2025-03-31'), dueAt: '2025-03-31T18:00' }
  expect(shiftTaskDates(timed, '2025-03-31')).toMatchObject({ dueDate: '2025-04-01', dueAt: '2025-04-01T18:00' })
})

it('clips bars at the edges of the visible period', () => {
  const days = Array.from({ length: 7 }, (_, index) => addDaysToDateKey('2025-03-02', index))
  const span = (start: string, end: string) => ganttBarSpan(task(start, end), days)
  expect(span('2025-02-20', '2025-03-04')).toEqual({ left: 0, width: 3, clippedStart: true, clippedEnd: false })
  expect(span('2025-03-05', '2025-03-20')).toEqual({ left: 3, width: 4, clippedStart: false, clippedEnd: true })
  // An end before the start still gives a visible bar: left is 4 and right is 2, so 2 - 4 + 1 = -1
  // is raised to 1.
  expect(span('2025-03-06', '2025-03-04')?.width).toBe(1)
  expect(span('2025-03-09', '2025-03-10')).toBeNull()
})
