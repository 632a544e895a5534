/*
 * Sends paste events with chosen clipboard contents to a complete Markdown editor and compares the
 * resulting text. One group covers the numbers of footnotes, the other cells copied from a
 * spreadsheet, which arrive as plain text and HTML together.
 */
import { expect, it, onTestFinished } from 'vitest'
import { createLocalTextSource, createMarkdownView } from './createView'

// CodeMirror measures text with this method, which DOM implementations without layout may lack.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList

const own = 'One[^1]\n\n[^1]: mine\n\n```\ncode\n```\n\nend'

function paste(text: string, flavours: Record<string, string>, anchor = text.length, head = anchor): string {
  const view = createMarkdownView({
    parent: document.body,
    source: createLocalTextSource(text),
    editable: true,
    isDark: false,
    placeholder: '',
    extensions: [],
  })
  onTestFinished(() => view.destroy())
  view.dispatch({ selection: { anchor, head } })
  const event = new Event('paste', { bubbles: true, cancelable: true })
  // A type that wasn't given yields an empty string, as in a real clipboard.
  const clipboardData = { files: [], types: Object.keys(flavours), getData: (type: string) => flavours[type] ?? '' }
  view.contentDOM.dispatchEvent(Object.assign(event, { clipboardData }))
  return view.state.doc.toString()
}

// The pasted `[^1]` becomes `[^2]` only while the note keeps its own `[^1]`. It stays when the
// whole text is replaced, and in code, where it is literal text.
it.each([
  ['behind the text', own.length, own.length, `${own}a[^2]\n\n[^2]: x`],
  ['in place of it', 0, own.length, 'a[^1]\n\n[^1]: x'],
  ['into code', own.indexOf('code'), own.indexOf('code') + 4, own.replace('code', 'a[^1]\n\n[^1]: x')],
])('footnotes pasted %s', (_, anchor, head, expected) => {
  expect(paste(own, { 'text/plain': 'a[^1]\n\n[^1]: x' }, anchor, head)).toBe(expected)
})

// A single cell loses the line break that ends its row. Two rows aren't a single cell, so they
// keep their breaks, including the last.
it.each([
  ['a cell keeps its powers', '40 km2\r\n', '<td>40 km<sup>2</sup></td>', 'See 40 km²'],
  ['one cell stands in the sentence', '1,234.50\r\n', '<td>1,234.50</td>', 'See 1,234.50'],
  [
    'a cell of two lines has them without its marks',
    '"the ""old""\nlines"\r\n',
    '<td>the</td>',
    'See the "old"\nlines',
  ],
  ['a column keeps its lines', '1\r\n2\r\n', '<td>1</td></tr><tr><td>2</td>', 'See 1\n2\n'],
])('of a spreadsheet %s', (_, text, cells, expected) => {
  const html = `<html><head><style>td {}</style></head><body><table><tr>${cells}</tr></table></body></html>`
  expect(paste('See ', { 'text/plain': text, 'text/html': html })).toBe(expected)
})
