/*
 * Checks the vertical position of the table toolbar in a view from 100 to 700; `left` is not
 * compared.
 */
import { expect, it } from 'vitest'
import { placeTableTools } from './bubblePositions'

it.each([
  ['above the table', { top: 300, bottom: 500 }, 400, 252],
  ['below the table if its top is out of view', { top: 50, bottom: 500 }, 400, 508],
  ['at the bottom if the table fills the view and the cell is near the top', { top: 50, bottom: 900 }, 200, 652],
  ['at the top if the table fills the view and the cell is near the bottom', { top: 50, bottom: 900 }, 600, 108],
])('the table toolbar is %s', (_, table, cell, top) => {
  const place = placeTableTools({ top: cell, bottom: cell + 30, left: 200, width: 100 }, table, view, 360)
  expect(place.top).toBe(top)
})

/**
 * Declared below its use, which works because the test callback runs after the module is
 * evaluated.
 */
const view = { top: 100, bottom: 700 }
