/*
 * Checks cutPageSlices with slices of at most 1400 pixels, both by the height of each slice and by
 * their sum, which must equal the page.
 */
import { expect, it } from 'vitest'
import { cutPageSlices } from './pageSlices'

const bottoms = [300, 900, 1300, 1450, 2100, 2700, 3000]
const lines = Array.from({ length: 150 }, (_, index) => ({ top: index * 20 + 2, bottom: index * 20 + 18 }))

// In the first case, the first slice could reach 1400 but ends at 1300, the last block bottom
// before it. The second then reaches 2700, exactly a block's bottom.
it.each([
  ['where blocks end', 3000, bottoms, [], [1300, 1400, 300]],
  ['at full height without blocks', 3000, [], [], [1400, 1400, 200]],
  ['not at all', 1400, [], [], [1400]],
  [
    'between two lines',
    3000,
    [],
    lines.map(({ top, bottom }) => ({ top: top + 5, bottom: bottom + 5 })),
    [1387, 1400, 213],
  ],
  ['through what is taller than a page', 3000, [], [{ top: 100, bottom: 2900 }], [1400, 1400, 200]],
])('cuts a page %s', (_, height, blockBottoms, textLines, heights) => {
  const slices = cutPageSlices(height, 1400, blockBottoms, textLines)
  expect(slices.map(({ height }) => height)).toEqual(heights)
  expect(slices.reduce((sum, slice) => sum + slice.height, 0)).toBe(height)
})
