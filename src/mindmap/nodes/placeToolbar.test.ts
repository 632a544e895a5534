/*
 * Checks on a canvas of 1000 by 600 that the toolbar stays inside the margin and off every node,
 * and that a crowded canvas gives `null`.
 */
import { expect, it } from 'vitest'
import type { Box } from '../layout/bounds'
import { placeToolbar } from './placeToolbar'

const canvas = { width: 1000, height: 600 }
const bar = { width: 320, height: 36 }
const box = (x: number, y: number, width = 120): Box => ({ x, y, width, height: 36 })
const column = (x: number) => Array.from({ length: 12 }, (_, index) => box(x, index * 48))

it.each<[string, Box, Box[]]>([
  ['alone', box(400, 200), []],
  ['at the edge of the canvas', box(900, 570), []],
  ['among its siblings', box(400, 192), column(400)],
  ['between two levels', box(400, 192), [...column(400), ...column(900)]],
  ['far outside', box(-2000, 900), column(400)],
])('covers no node: %s', (_, node, others) => {
  // The fallback lies inside the margin of 8, so an unexpected `null` fails the next check.
  const { x, y } = placeToolbar(node, [node, ...others], bar, canvas) ?? { x: 0, y: 0 }
  expect([x >= 8, y >= 8, x + bar.width <= 992, y + bar.height <= 592]).toEqual([true, true, true, true])
  const covered = [node, ...others].filter(
    (other) => other.x < x + 320 && other.x + other.width > x && other.y < y + 36 && other.y + other.height > y,
  )
  expect(covered).toEqual([])
})

it('returns null without enough space', () => {
  // The columns leave gaps 80 wide and 12 high, too small for a bar of 320 by 36.
  const full = [0, 200, 400, 600, 800].flatMap(column)
  expect(placeToolbar(box(400, 192), full, bar, canvas)).toBeNull()
})
