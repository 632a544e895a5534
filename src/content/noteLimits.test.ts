/*
 * Checks the length limit for saving with texts just below and above it.
 */
import { expect, it } from 'vitest'
import { fitsNote, maxNoteText } from './noteLimits'

it('ignores embedded images, and accepts notes above the limit that do not grow', () => {
  const picture = `![](data:image/png;base64,${'A'.repeat(100)})`
  const words = (count: number) => 'a'.repeat(count)
  // The `![](` and `)` around the image data still count as 5 characters, so text and picture
  // together reach the limit exactly.
  const longest = words(maxNoteText - 5)
  expect(fitsNote(longest + picture)).toBe(true)
  expect(fitsNote(words(maxNoteText + 1))).toBe(false)
  expect(fitsNote(words(maxNoteText + 9), words(maxNoteText + 9))).toBe(true)
  expect(fitsNote(words(maxNoteText + 9), words(maxNoteText + 8) + picture)).toBe(true)
  expect(fitsNote(words(maxNoteText + 9) + picture, words(maxNoteText + 8) + picture)).toBe(false)
})
