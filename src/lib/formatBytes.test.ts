/*
 * Checks the texts of sizes for invalid input, for the style options and for archives.
 */
import { expect, it } from 'vitest'
import { formatArchiveSize, formatBytes } from './formatBytes'

it('writes sizes as each place wants them', () => {
  expect([0, -1, Number.NaN, null].map((bytes) => formatBytes(bytes))).toEqual(['0 B', '0 B', '0 B', '0 B'])
  const preview = { decimals: 2, wholeFrom: 10 }
  expect([1023, 1536, 10 * 1024].map((bytes) => formatBytes(bytes, preview))).toEqual(['1023 B', '1.50 KB', '10 KB'])
  const word = { wholeFrom: 100, largestUnit: 'GB' } as const
  // 2 ** 42 bytes are 4 TB, but dividing stops at GB, which leaves 4096.
  expect([102_400, 50 * 2 ** 20, 2 ** 42].map((bytes) => formatBytes(bytes, word))).toEqual([
    '100 KB',
    '50.0 MB',
    '4096 GB',
  ])
  // One byte below 1 GB still counts in MB, where rounding gives 1024.0.
  expect([1536, 2 ** 30 - 1, 3 * 2 ** 30].map(formatArchiveSize)).toEqual(['1.5 KB', '1024.0 MB', '3.00 GB'])
})
