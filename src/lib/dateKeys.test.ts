/*
 * Tests date keys where calendars are awkward: days that don't exist, months of unequal length,
 * and both ends of the years 0 to 9999.
 */
import { expect, it } from 'vitest'
import {
  addDaysToDateKey,
  addMonthsToDateKey,
  dateKeyFromToday,
  getMonthDays,
  isSupportedDay,
  parseLocalDateKey,
} from './dateKeys'

it('knows which days exist', () => {
  expect(parseLocalDateKey('2024-02-29').getHours()).toBe(12)
  // These have the right shape, but `Date` rolls them over: 29 February 2023 becomes 1 March and
  // no longer matches the key.
  for (const key of ['2023-02-29', '2024-04-31', '2024-00-10']) {
    expect(() => parseLocalDateKey(key)).toThrow(`Invalid calendar date: ${key}`)
  }
  // These already fail the pattern, hence the other message.
  for (const key of ['2024-5-1', '20240501', '2024-05-01 ']) {
    expect(() => parseLocalDateKey(key)).toThrow(`Invalid local date key: ${key}`)
  }
})

it.each([
  ['2024-01-31', 1, '2024-02-29'],
  ['2024-03-31', -1, '2024-02-29'],
  ['2024-12-15', 1, '2025-01-15'],
  ['2024-01-15', -13, '2022-12-15'],
])('%s and %i months give %s', (key, months, result) => {
  expect(addMonthsToDateKey(key, months)).toBe(result)
})

it('counts days from midnight to midnight', () => {
  expect(dateKeyFromToday(0, new Date(2024, 4, 1, 0, 30))).toBe('2024-05-01')
  expect(dateKeyFromToday(-1, new Date(2024, 2, 1, 23, 30))).toBe('2024-02-29')
  expect(addDaysToDateKey('2024-03-30', 2)).toBe('2024-04-01')
})

it('neither leaves the years of its keys nor takes a day from beyond them', () => {
  expect(addDaysToDateKey('9999-12-30', 40)).toBe('9999-12-31')
  expect(addMonthsToDateKey('9999-12-15', 1)).toBe('9999-12-31')
  expect(addDaysToDateKey('0000-01-03', -40)).toBe('0000-01-01')
  // The grid starts on 29 November, so only 33 of its 42 days exist. The other 9 are clamped to 31
  // December, and the set drops the repeats.
  const cells = getMonthDays('9999-12-31')
  expect([cells[0], cells.at(-1), new Set(cells).size]).toEqual(['9999-11-29', '9999-12-31', cells.length])
  expect(['0999-12-31', '1000-01-01', '9999-12-31', '10000-01-01'].map(isSupportedDay)).toEqual([
    false,
    true,
    true,
    false,
  ])
})

it('shows a month in six weeks from Monday on', () => {
  const cells = getMonthDays('2024-09-17')
  // 1 September 2024 is a Sunday, so the grid reaches back six days to its Monday.
  expect([cells.length, cells[0], cells[41]]).toEqual([42, '2024-08-26', '2024-10-06'])
})
