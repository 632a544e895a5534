/*
 * Checks the top position that placeTableTools gives the table tools, for tables that fit the view
 * or reach beyond it.
 */
import { expect, it } from 'vitest'
import { placeTableTools } from './bubblePlaces'

it.each([
  ['over the table', { top: 300, bottom: 500 }, 400, 252],
  ['under it when its head is out of view', { top: 50, bottom: 500 }, 400, 508],
  ['at the far edge when the table fills the view', { top: 50, bottom: 900 }, 200, 652],
  ['and at the other one for a cell below', { top: 50, bottom: 900 }, 600, 108],
])('the tools of a table stand %s', (_, table, cell, top) => {
  // 252 is 48 above the table's top at 300, and 508 is 8 below its bottom at 500. 652 and 108 keep
  // the same distances from the view's edges, 700 and 100.
  const place = placeTableTools({ top: cell, bottom: cell + 30, left: 200, width: 100 }, table, view, 360)
  expect(place.top).toBe(top)
})

const view = { top: 100, bottom: 700 }
