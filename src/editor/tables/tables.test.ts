/*
 * Runs table resizing and keyboard selection in real editors, and checks the count limits of the
 * dialog and the phone number search as plain functions. The table cases share one table of three
 * by three single letters, so that a letter names a cell both for placing the caret and in the
 * expected texts.
 */
import { columnResizingPluginKey } from '@tiptap/pm/tables'
import { expect, it } from 'vitest'
import { doc, openEditor, p, press, select } from '../testEditor'
import { findPhoneInCell } from './phoneInCell'
import { clampTableCount } from './TableResizeDialog'
import { losesText, readTableSize, resizeTable } from './tableSize'

/**
 * Each character becomes a cell: 'abc' makes a row of three.
 */
const cell = (type: string) => (text: string) => ({ type, content: [p(text)] })
const row = (type: string, texts: string) => ({ type: 'tableRow', content: [...texts].map(cell(type)) })
const table = { type: 'table', content: [row('tableHeader', 'abc'), row('tableCell', 'def'), row('tableCell', 'ghi')] }

// With the caret in "e", growing from 3 by 3 to 4 by 5 puts one row below the second and two
// columns after the second, so "def" becomes "de  f". An empty cell is drawn as a space, and
// spaces at the end of a row are cut off.
it.each([
  ['grows after the selected cell', 'e', 4, 5, ['ab  c', 'de  f', '', 'gh  i']],
  ['loses rows at its end, regardless of the selection', 'b', 1, 3, ['abc']],
  ['loses columns in the same way', 'd', 3, 1, ['a', 'd', 'g']],
  ['changes both at once', 'd', 2, 4, ['a bc', 'd ef']],
])('a table %s', (_name, at, rows, cols, texts) => {
  const { editor } = openEditor(doc(table, p('xyz')))
  select(editor, at)
  const change = resizeTable(editor.state, { rows, cols })
  if (change) editor.view.dispatch(change)
  expect(readTableSize(editor.state)).toEqual({ rows, cols })
  const drawn = editor.state.doc.firstChild?.children.map((line) =>
    line.children.map(({ textContent }) => textContent || ' ').join(''),
  )
  expect(drawn?.map((line) => line.trimEnd())).toEqual(texts)
  editor.commands.undo()
  expect(editor.state.doc.firstChild?.textContent).toBe('abcdefghi')
})

// The second row holds "d" and two cells with a space. Dropping that row loses "d", dropping the
// third column loses "c", and a larger size loses nothing.
it('reports whether a smaller table would lose text', () => {
  const { editor } = openEditor(doc({ type: 'table', content: [row('tableHeader', 'abc'), row('tableCell', 'd  ')] }))
  select(editor, 'a')
  const sizes = [
    { rows: 2, cols: 3 },
    { rows: 1, cols: 3 },
    { rows: 2, cols: 2 },
    { rows: 5, cols: 5 },
  ]
  expect(sizes.map((size) => losesText(editor.state, size))).toEqual([false, true, true, false])
})

it('columns can be resized in a note that was read-only when opened', () => {
  const { editor } = openEditor(doc(table), false)
  expect(columnResizingPluginKey.get(editor.state)).toBeDefined()
})

// The three results follow one, two and three presses in the same editor, so the selection grows
// by a row each time. From "i", the last cell, it stays empty.
it.each([
  ['above', 'ArrowRight', ['abc', 'abc|def', 'abc|def|ghi']],
  ['below', 'ArrowLeft', ['ghi', 'def|ghi', 'abc|def|ghi']],
  ['i', 'ArrowRight', ['', '', '']],
])('selecting from "%s" with Shift+%s covers whole rows, and never leaves a cell', (from, key, selected) => {
  const { editor } = openEditor(doc(p('above'), table, p('below')))
  select(editor, from)
  // The caret was placed after "below"; it has to be at the start of that paragraph for the left
  // arrow to reach the table.
  if (from === 'below') editor.commands.setTextSelection(editor.state.selection.from - from.length)
  const texts = selected.map(() => {
    press(editor, key, { shiftKey: true })
    const { selection, doc: text } = editor.state
    const rows: string[] = []
    text.nodesBetween(selection.from, selection.to, (node) => {
      if (node.type.name === 'tableRow') rows.push(node.textContent)
    })
    return selection.empty ? '' : rows.join('|')
  })
  expect(texts).toEqual(selected)
})

// The limit is 50, or the count at opening if that is higher: 80 becomes 50 when opened with 3,
// but 60 stays when opened with 60.
it.each([
  ['0', 3, 1],
  ['80', 3, 50],
  ['', 3, 1],
  ['60', 60, 60],
  ['61', 60, 60],
])('the input %j in a dialog opened with %i results in %i', (text, opened, count) => {
  expect(clampTableCount(text, 50, opened)).toBe(count)
})

// The prefix 86 may follow "+" or "00". Fifteen digits in a row don't match, although the first
// eleven would alone.
it.each([
  ['Tel. +86-13800138000', '13800138000'],
  ['008613800138000', '13800138000'],
  ['138001380001234', null],
  ['138-0013-8000', null],
])('%j contains the phone number %s', (text, phone) => {
  expect(findPhoneInCell(text)).toBe(phone)
})
