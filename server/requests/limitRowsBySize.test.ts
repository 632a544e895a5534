/*
 * Checks where a list of rows is cut once its texts exceed 16,777,216 characters in total.
 */
import { expect, it } from 'vitest'
import { limitRowsBySize } from './limitRowsBySize'

it('truncates a list whose texts are too long, but never to nothing', () => {
  const row = (length: number) => ({ id: 'x', text: 'a'.repeat(length), count: 1 })
  // Two rows hold 12,000,002 characters with their ids, the third would make 18,000,003. The tiny
  // fourth row is dropped as well, since the list ends at the first row that doesn't fit.
  expect(limitRowsBySize([row(6e6), row(6e6), row(6e6), row(1)])).toHaveLength(2)
  expect(limitRowsBySize([row(2e7), row(1)])).toHaveLength(1)
  expect(limitRowsBySize([])).toEqual([])
})
