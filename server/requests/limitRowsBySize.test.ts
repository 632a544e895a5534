import { expect, it } from 'vitest'
import { limitRowsBySize } from './limitRowsBySize'

it('a list ends where its texts would hold up everybody, but never before its first row', () => {
  const row = (length: number) => ({ id: 'x', text: 'a'.repeat(length), count: 1 })
  expect(limitRowsBySize([row(6e6), row(6e6), row(6e6), row(1)])).toHaveLength(2)
  expect(limitRowsBySize([row(2e7), row(1)])).toHaveLength(1)
  expect(limitRowsBySize([])).toEqual([])
})
