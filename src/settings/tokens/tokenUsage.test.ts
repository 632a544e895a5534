/*
 * Pins down the rounding and the limits of the usage helpers.
 */
import { expect, it } from 'vitest'
import { computeUsageTrend, createUsageBars, formatCompactCount } from './tokenUsage'

// 975 against 1000 is -2.5% and must become -3%, as halves round away from zero.
it.each([
  [0, 0, 'flat', '—'],
  [5, 0, 'up', '+∞'],
  [1001, 1000, 'flat', '0%'],
  [99, 100, 'down', '-1%'],
  [3, 2, 'up', '+50%'],
  [975, 1000, 'down', '-3%'],
])('compares %i calls with %i before', (total, before, kind, label) => {
  expect(computeUsageTrend(total, before)).toMatchObject({ kind, label })
})

it.each([
  [999, '999'],
  [10_000, '10k'],
  [12_345, '12.3k'],
  [1_500_000, '1.5M'],
])('writes %i as %s', (count, text) => {
  expect(formatCompactCount(count)).toBe(text)
})

it.each([
  [7, [0, 1, 2, 3, 4, 5, 6]],
  [30, [0, 5, 10, 15, 20, 25, 29]],
  [90, [0, 10, 20, 30, 40, 50, 60, 70, 80, 89]],
])('names some of %i days', (days, named) => {
  // The counts rise by one per day, so the last bar is the highest and must fill the plot height
  // of 108.
  const bars = createUsageBars(Array.from({ length: days }, (_, index) => ({ day: '2026-01-01', count: index })))
  expect(bars.flatMap(({ isLabelled }, index) => (isLabelled ? index : []))).toEqual(named)
  expect(bars.at(-1)?.height).toBe(108)
})
