/*
 * Covers the accepted forms, with and without seconds, and text rejected for its shape or for
 * values out of range.
 */
import { expect, test } from 'vitest'
import { parseDateTimeParts } from './dateTimeParts'

test('reads a wall-clock literal', () => {
  const parts = { year: 2024, month: 2, day: 29, hour: 14, minute: 30, second: 0 }
  expect(parseDateTimeParts(' 2024-02-29T14:30 ')).toEqual(parts)
  expect(parseDateTimeParts('2024-02-29T14:30:09')).toEqual({ ...parts, second: 9 })
  // `Date.UTC` would read the year 50 as 1950, so low years need their own check.
  expect(parseDateTimeParts('0050-01-01T00:00')?.year).toBe(50)
})

test.each([
  '2023-02-29T10:00',
  '2024-04-31T10:00',
  '2024-13-01T10:00',
  '2024-01-01T24:00',
  '2024-01-01T10:60',
  '2024-01-01T10:00:60',
  '2024-01-01 10:00',
  '2024-1-01T10:00',
  '2024-01-01T10:00Z',
])('%s names no moment', (text) => expect(parseDateTimeParts(text)).toBeNull())
