import { expect, it } from 'vitest'
import { numberPassage } from './passageFootnotes'

const note = 'One[^1] and two[^2].\n\n[^1]: first\n\n[^2]: second'

it.each([
  ['its own notes go on from the last', 'a[^1], b[^3]\n\n[^1]: x\n[^3]: y', 'a[^4], b[^3]\n\n[^4]: x\n[^3]: y'],
  ['a sentence without its notes means those that are there', 'a[^1]', 'a[^1]'],
  ['code stays as it is', 'a[^1] `[^1]`\n\n> [^1]: x', 'a[^3] `[^1]`\n\n> [^3]: x'],
])('a passage that comes into a Markdown note: %s', (_, passage, expected) => {
  expect(numberPassage(passage, () => note)).toBe(expected)
})

it('a note for a reference that lacks one keeps its number', () => {
  expect(numberPassage('[^1]: x', () => 'a[^1]')).toBe('[^1]: x')
  expect(numberPassage('b[^1]\n\n[^1]: x', () => 'a[^1]')).toBe('b[^2]\n\n[^2]: x')
})
