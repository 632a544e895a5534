/*
 * Checks the size and position of a scrollbar thumb against numbers worked out by hand.
 */
import { expect, it } from 'vitest'
import { computeScrollbarThumb } from './OverlayScrollbar'

// In the first case, 400 of 1000 px are visible, so the thumb takes 160 of 400 and can move by
// 240. Scrolled 300 of 600, it sits at 120.
it.each([
  [
    'in the middle',
    { scrollTop: 300, scrollHeight: 1000, clientHeight: 400 },
    { thumbHeight: 160, thumbTop: 120, maxThumbTop: 240 },
  ],
  [
    'at the end of a very long list',
    { scrollTop: 1e6, scrollHeight: 1e6, clientHeight: 400 },
    { thumbHeight: 36, thumbTop: 364 },
  ],
  [
    'within a track that is lower than its minimum height',
    { scrollTop: 0, scrollHeight: 900, clientHeight: 20 },
    { thumbHeight: 20, maxThumbTop: 0 },
  ],
  [
    'nowhere if everything is visible',
    { scrollTop: 0, scrollHeight: 401, clientHeight: 400 },
    { visible: false, maxScrollTop: 1 },
  ],
  ['nowhere in a hidden list', { scrollTop: 0, scrollHeight: 900, clientHeight: 0 }, { visible: false }],
])('places the thumb %s', (_, scrolled, expected) => {
  expect(computeScrollbarThumb(scrolled)).toMatchObject(expected)
})
