/*
 * Checks `indexColors` and `isGraphic` with synthetic pixels: flat areas, thin alternating letters
 * and noise without equal neighbours.
 */
import { expect, it } from 'vitest'
import { indexColors, isGraphic } from './compressImage'

/**
 * The lowest byte is red, as `indexColors` reads it: 0xfffbfaf9 gives f9, fa, fb.
 */
const [white, paper, ink, greyInk] = [0xffffffff, 0xfffbfaf9, 0xff2f2924, 0xff80726b]
const area = (color: number, size = 300) => Array.from({ length: size }, () => color)
const photo = Uint32Array.from({ length: 5000 }, (_, index) => (0xff000000 | (index * 7919)) >>> 0)

it('keeps colours of areas and thin letters, and approximates shades between them', () => {
  const letters = Array.from({ length: 200 }, () => [greyInk, white]).flat()
  // Five away from `greyInk` in each channel, within the tolerance of 24, so pixel 1300 gets the
  // colour of pixel 900.
  const edge = greyInk + 0x050505
  const { paletteIndexes, palette } =
    indexColors(Uint32Array.from([...area(white), ...area(paper), ...area(ink), ...letters, edge])) ?? {}
  const shown = (at: number) => [...(palette ?? []).slice((paletteIndexes?.[at] ?? 0) * 3).slice(0, 3)]
  expect([0, 300, 600, 900, 1300].map(shown)).toEqual([
    [0xff, 0xff, 0xff],
    [0xf9, 0xfa, 0xfb],
    [0x24, 0x29, 0x2f],
    [0x6b, 0x72, 0x80],
    [0x6b, 0x72, 0x80],
  ])
})

it('distinguishes photos from drawings, and never reduces photos to a palette', () => {
  const bytes = (colors: readonly number[]) => new Uint8ClampedArray(Uint32Array.from(colors).buffer)
  // `photo` has no equal neighbours. With 9000 white pixels before it, 8999 of 14000 equal the one
  // before, above the required 8400.
  expect([isGraphic(bytes([...photo])), isGraphic(bytes([...area(white, 9000), ...photo]))]).toEqual([false, true])
  expect(indexColors(photo)).toBeNull()
})
