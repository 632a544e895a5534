/*
 * Checks which footnote numbers of an inserted passage change and which stay, with the note
 * supplied by a callback.
 */
import { expect, it } from 'vitest'
import { renumberPassage } from './passageFootnotes'

/**
 * The note takes 1 and 2, so a clashing 1 becomes 3, or 4 where the passage has its own 3.
 */
const note = 'One[^1] and two[^2].\n\n[^1]: first\n\n[^2]: second'

it.each([
  ['conflicting numbers', 'a[^1], b[^3]\n\n[^1]: x\n[^3]: y', 'a[^4], b[^3]\n\n[^4]: x\n[^3]: y'],
  ['references without a definition', 'a[^1]', 'a[^1]'],
  ['references in code', 'a[^1] `[^1]`\n\n> [^1]: x', 'a[^3] `[^1]`\n\n> [^3]: x'],
])('renumbers footnotes of inserted Markdown: %s', (_, passage, expected) => {
  expect(renumberPassage(passage, () => note)).toBe(expected)
})

it('keeps the number of a definition if the note only has its reference', () => {
  expect(renumberPassage('[^1]: x', () => 'a[^1]')).toBe('[^1]: x')
  expect(renumberPassage('b[^1]\n\n[^1]: x', () => 'a[^1]')).toBe('b[^2]\n\n[^2]: x')
})
