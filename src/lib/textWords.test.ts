/*
 * Checks findWordEnd against strings that carry the position and expected result as markers.
 */
import { expect, it } from 'vitest'
import { findWordEnd } from './textWords'

/** `|` is the position, `^` the end of its word. */
it.each([
  'Ali|ce^ met Bob',
  'Alice|^ met',
  'Aunt| Ida',
  'met |Alice',
  'the aun|t’s^ house',
  '“qu|ote^”',
  'Käs|eküche^',
  'snake|_case^-name',
  '我的笔|^记本',
  '文件abc|def^文件',
  'end|^',
])('finds the end of a word: %s', (marked) => {
  const text = marked.replace(/[|^]/g, '')
  const position = marked.replace('^', '').indexOf('|')
  // Each marker is located with the other removed, so both indexes fit the bare text: 'Ali|ce^ met
  // Bob' gives 3 and 5.
  const end = marked.includes('^') ? marked.replace('|', '').indexOf('^') : position
  expect(findWordEnd(text, position)).toBe(end)
})
