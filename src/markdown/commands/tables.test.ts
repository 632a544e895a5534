/*
 * Checks where `placeInTable` puts an insertion, with the caret written into the text as `¦`
 * before and after. Inline content has to end up inside a cell, while a block goes to the end of
 * the table's last row. A caret in text outside a table comes back unchanged in both sets.
 */
import { Text } from '@codemirror/state'
import { expect, it } from 'vitest'
import { placeInTable } from './tables'

/** `¦` is the position. */
it.each([
  ['| a | b |\n| - | - |\n| c¦ | d |\n\nend', '| a | b |\n| - | - |\n| c¦ | d |\n\nend'],
  ['| a | b |\n| - | - |\n| c | d |¦\n\nend', '| a | b |\n| - | - |\n| c | d¦ |\n\nend'],
  ['| a | b |¦\n| - | - |', '| a | b¦ |\n| - | - |'],
  ['> ¦| a |\n> | - |', '> |¦ a |\n> | - |'],
  ['a | b\n- | -\nc | d¦', 'a | b\n- | -\nc | d¦'],
  ['this | that¦\n\n| a |\n| - |', 'this | that¦\n\n| a |\n| - |'],
])('places an inline picture in %j', (marked, expected) => {
  expect(place(marked, false)).toBe(expected)
})

it.each([
  ['| a | b |\n| - | - |\n| c¦ | d |\n| e | f |\nend', '| a | b |\n| - | - |\n| c | d |\n| e | f |¦\nend'],
  ['| a¦ |\n| - |', '| a |\n| - |¦'],
  ['text¦\n\n| a |\n| - |', 'text¦\n\n| a |\n| - |'],
])('places a video in %j', (marked, expected) => {
  expect(place(marked, true)).toBe(expected)
})

/**
 * Only one mark is removed, so its index in the marked text is also the position in the plain
 * text: 3 for `| a¦ |`.
 */
function place(marked: string, isBlock: boolean): string {
  const text = marked.replace('¦', '')
  const position = marked.indexOf('¦')
  const { from } = placeInTable(Text.of(text.split('\n')), { from: position, to: position }, isBlock)
  return `${text.slice(0, from)}¦${text.slice(from)}`
}
