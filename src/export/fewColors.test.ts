/*
 * Checks that `indexColors` keeps area colours exact, rounds a lone shade to one of eight steps
 * for each channel, and gives up on noise with too many colours.
 */
import { expect, it } from 'vitest'
import { indexColors } from './fewColors'

const [white, paper, ink] = [0xffffffff, 0xfffbfaf9, 0xff2f2924]

it('keeps the colours of areas, rounds those between, and leaves photos alone', () => {
  const area = (color: number) => Array.from({ length: 300 }, () => color)
  // Its channels 132, 137 and 143 all round to step 4 of 7, which is 146 or 0x92.
  const edge = 0xff8f8984
  const { numbers, palette } = indexColors(Uint32Array.from([...area(white), ...area(paper), ...area(ink), edge])) ?? {}
  const shown = (at: number) => [...(palette ?? []).slice((numbers?.[at] ?? 0) * 3).slice(0, 3)]
  expect([0, 300, 600, 900].map(shown)).toEqual([
    [0xff, 0xff, 0xff],
    [0xf9, 0xfa, 0xfb],
    [0x24, 0x29, 0x2f],
    [0x92, 0x92, 0x92],
  ])
  const photo = Uint32Array.from({ length: 5000 }, (_, index) => (0xff000000 | (index * 7919)) >>> 0)
  expect(indexColors(photo)).toBeNull()
})
