/*
 * Checks that a conflict copy's title loses the copy suffixes at its end, but none followed by
 * other words, and gets exactly one new suffix.
 */
import { expect, it } from 'vitest'
import { conflictCopyTitle } from './copyId'

it.each([
  ['Plan', 'Plan'],
  ['Plan (conflict copy 2026-12-31 12:17)', 'Plan'],
  ['Plan (conflict copy 2026-12-31 12:17)（冲突副本 2026-12-31 12:22）', 'Plan'],
  ['Plan (conflict copy 2026-12-31 12:17) for Ann', 'Plan (conflict copy 2026-12-31 12:17) for Ann'],
])('names the conflict copy of "%s" after "%s", with one time', (title, original) => {
  // Months count from 0, so this is 2027-01-02 03:04.
  const copyTitle = conflictCopyTitle(title, new Date(2027, 0, 2, 3, 4))
  expect(copyTitle.startsWith(original)).toBe(true)
  expect(copyTitle.slice(original.length)).toMatch(/^ ?[(（][^()（）]+2027-01-02 03:04[)）]$/)
})
